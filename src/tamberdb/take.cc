// Point reads: rows by id, by position or at random.
#include "tamber/read/take.h"

#include <unordered_set>

#include "platform/base/random.h"
#include "platform/engine/project.h"
#include "tamber-core/projection.h"
#include "tamberdb/error.h"
#include "tamberdb/table.h"

namespace tamber::db {
namespace {

// Reads chosen rows and shapes them into the requested output columns. Requests by row id come
// straight here, while positions and random draws are first turned into row ids. The output is a
// list of named expressions, plain columns first and computed ones after. Only the columns those
// expressions refer to are read, and the expressions are then applied to the rows read.
Result<RecordBatch> take(const Dataset& dataset, std::span<const uint64_t> ids, const TakeOptions& options) {
  const Schema& table = *dataset.schema();
  std::vector<std::pair<std::string, ExpressionPtr>> output;
  auto add = [&](const std::string& name, ExpressionPtr expression) -> Result<> {
    // Plain and computed columns share one set of output names, so a computed column cannot take
    // the name of a selected one.
    if (std::ranges::count(output, name, &std::pair<std::string, ExpressionPtr>::first))
      return fail(kInvalidInput, "Duplicate column name: " + name);
    output.emplace_back(name, std::move(expression));
    return {};
  };
  if (options.columns)
    for (const std::string& path : *options.columns) TRY(add(path, column_path(table.exact_path(path))));
  else
    for (const Field& field : table.fields) TRY(add(field.name, column(field.name)));
  Planner planner(table.to_arrow());
  for (const auto& [name, sql] : options.computed_columns)
    TRY(add(name, TRY(planner.optimize(TRY(planner.parse_expression(sql, TrailingText::Ignore))))));

  // Each column is read once however many expressions use it: selecting a and computing a + b
  // reads a and b.
  std::vector<ColumnPath> read;
  for (const auto& [name, expression] : output)
    for (ColumnPath& path : referenced_columns(*expression))
      if (!std::ranges::count(read, path)) read.push_back(std::move(path));
  if (options.with_row_address) output.emplace_back(kRowAddress, column(std::string(kRowAddress)));
  RecordBatch rows = TRY(take_rows_by_id(dataset, ids, TRY(table.project(read)), options.with_row_address));
  std::vector<NamedExpression> columns;
  for (auto& [name, expression] : output) columns.push_back({TRY(bind_expression(expression, *rows.schema)), name});
  return project(rows, columns, projected_schema(*rows.schema, columns));
}

}  // namespace

Result<RecordBatch> Table::take_rows(const std::vector<uint64_t>& row_ids, const TakeOptions& options) {
  return reported([&]() -> Result<RecordBatch> { return take(TRY(current()), row_ids, options); });
}

Result<RecordBatch> Table::take_offsets(const std::vector<uint64_t>& offsets, const TakeOptions& options) {
  // A position only has meaning within one version, so it is resolved against the same dataset
  // that the rows are read from.
  auto rows = [&](const Dataset& dataset) -> Result<RecordBatch> {
    return take(dataset, TRY(row_ids_at(dataset, offsets)), options);
  };
  return reported([&] { return read(rows); });
}

Result<RecordBatch> Table::sample(uint64_t count, const TakeOptions& options) {
  auto drawn_rows = [&](const Dataset& dataset) -> Result<RecordBatch> {
    uint64_t rows = TRY(dataset.count_rows());
    // Floyd's algorithm: a uniform sample without duplicates.
    std::unordered_set<uint64_t> drawn;
    // With 10 rows and a count of 3, last runs over 7, 8 and 9. If the draw for 8 repeats an
    // earlier one, 8 itself goes in, which no earlier step could have drawn. A count above the
    // number of rows starts at 0 and takes them all.
    for (uint64_t last = rows - std::min(count, rows); last < rows; ++last)
      if (!drawn.insert(random_below(last + 1)).second) drawn.insert(last);
    std::vector<uint64_t> offsets(drawn.begin(), drawn.end());
    // The set iterates in no particular order.
    std::ranges::sort(offsets);
    return take(dataset, TRY(row_ids_at(dataset, offsets)), options);
  };
  return reported([&] { return read(drawn_rows); });
}

}  // namespace tamber::db
