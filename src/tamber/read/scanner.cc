#include "tamber/read/scanner.h"

#include <fmt/format.h>

#include <set>

#include "platform/base/environment.h"
#include "platform/engine/count.h"
#include "platform/engine/filter.h"
#include "platform/engine/limit.h"
#include "platform/engine/project.h"
#include "platform/engine/sort.h"
#include "tamber-core/projection.h"
#include "tamber-linalg/vector_column.h"
#include "tamber/read/scan.h"
#include "tamber/read/take.h"

namespace tamber {
namespace {

// Columns of values narrower than this are read before rows are sorted and counted off: to pick single values costs
// more than to read them all.
constexpr size_t kNarrow = 10;

std::vector<std::string> split(std::string_view path) {
  std::vector<std::string> parts;
  for (size_t dot; (dot = path.find('.')) != path.npos; path.remove_prefix(dot + 1))
    parts.emplace_back(path.substr(0, dot));
  parts.emplace_back(path);
  return parts;
}

bool contains(const std::vector<std::string>& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

std::string top_level(std::string_view path) { return std::string(path.substr(0, path.find('.'))); }

// No table stores these.
bool is_virtual(std::string_view name) { return name == kRowId || name == kRowAddress || name == kDistance; }

// The named columns as the table has them: a struct keeps the order of its members, whichever is named first.
Result<SchemaPtr> select_columns(const SchemaPtr& table, const std::vector<std::string>& paths) {
  Projection selected{table};
  for (const std::string& path : paths) selected.add(TRY(table->project({path})));
  return std::make_shared<const Schema>(selected.to_schema());
}

bool is_narrow(const Field& field) {
  TypePtr type = field.type();
  return type->id == TypeId::Boolean || byte_width(*type).value_or(SIZE_MAX) < kNarrow;
}

// The sum of the fragments' rows, where all are recorded.
std::optional<uint64_t> recorded_rows(const std::vector<Fragment>& fragments) {
  uint64_t sum = 0;
  for (const Fragment& fragment : fragments) {
    auto rows = fragment.live_rows();
    if (!rows) return std::nullopt;
    sum += *rows;
  }
  return sum;
}

// The query as the column's vectors are compared with it.
Result<ColumnQuery> column_query(const Schema& table, const NearestQuery& query) {
  if (query.count == 0) return fail(kInvalidInput, "k must be positive");
  size_t length = query.vector->length;
  if (length == 0) return fail(kInvalidInput, "Query vector must have non-zero length");
  auto vectors = TRY(vector_type(table, query.column));
  if (vectors.in_lists ? length % vectors.dimension != 0 : length != vectors.dimension)
    return fail(kInvalidInput, fmt::format("query dim({}) doesn't match the column {} vector dim({})", length,
                                           query.column, vectors.dimension));
  ArrayPtr vector = query.vector;
  if (*vector->type != *vectors.item) {
    if (!is_floating(vectors.item->id))
      return fail(kInvalidInput, fmt::format("Column {} has element type {} and the query vector is {}", query.column,
                                             vectors.item->display(), vector->type->display()));
    vector = TRY(cast(vector, vectors.item));
  }
  return ColumnQuery::make(query.distance, vectors.column, *vector);
}

}  // namespace

// What the filter comes to.
struct Scanner::Condition {
  ExpressionPtr expression;  // null: every row
  bool never = false;        // no row

  std::vector<std::string> columns() const {
    std::vector<std::string> paths;
    if (expression)
      for (auto& path : referenced_columns(*expression))
        if (!is_virtual(path)) paths.push_back(std::move(path));
    return paths;
  }
  bool reads(std::string_view column) const { return expression && contains(referenced_columns(*expression), column); }

  // The rows of a table that this lets through.
  Result<PlanNodePtr> scan(const Dataset& dataset, ScanOptions options) const {
    if (expression) return scan_where(dataset, std::move(options), expression);
    PlanNodePtr all = scan_fragments(dataset, std::move(options));
    return never ? limit_rows(std::move(all), 0, 0) : all;
  }
};

Result<Scanner::Condition> Scanner::condition() const {
  if (std::holds_alternative<std::monostate>(filter)) return Condition{};
  auto fields = dataset.schema()->to_arrow()->fields;
  fields.push_back(row_id_field());
  fields.push_back(row_address_field());
  if (nearest && !filter_first) fields.push_back(distance_field());
  Planner planner(schema(std::move(fields)));
  const auto* given = std::get_if<ExpressionPtr>(&filter);
  ExpressionPtr parsed =
      given ? *given : TRY(planner.parse_filter(std::get<std::string>(filter), TrailingText::Ignore));
  ExpressionPtr simple = TRY(planner.optimize(parsed));
  if (simple->kind != Expression::Kind::Literal) return Condition{std::move(simple)};
  TypeId type = simple->value->type->id;
  if (type != TypeId::Boolean && type != TypeId::Null)
    return fail(kInvalidInput, "Filter predicate must return BOOLEAN values, got " + simple->value->type->display());
  return Condition{nullptr, simple->value->is_null(0) || !simple->value->bits[0]};
}

// The nearest rows of those that a condition keeps: how far, and where they are. All else is read for them alone.
Result<PlanNodePtr> Scanner::nearest_plan(const Condition& condition, bool with_id) const {
  const Schema& table = *dataset.schema();
  auto query = TRY(column_query(table, *nearest));
  auto vectors = std::make_shared<const Schema>(TRY(table.project({nearest->column})));
  ScanOptions scan{.projection = vectors,
                   .fragments = fragments,
                   .batch_size = batch_size.value_or(rows_of_batch(*vectors, dataset.store()->traits().remote)),
                   .with_row_id = with_id,
                   .with_row_address = true};
  PlanNodePtr plan = TRY(condition.scan(dataset, std::move(scan)));
  std::vector<NamedExpression> columns;
  columns.push_back({TRY(bind_expression(column_path(split(nearest->column)), *plan->schema())), nearest->column});
  for (size_t i = 1; i < plan->schema()->fields.size(); ++i) {
    const std::string& name = plan->schema()->fields[i]->name;
    columns.push_back({TRY(bind_expression(column(name), *plan->schema())), name});
  }
  // Rows that are skipped are found first.
  uint64_t count = nearest->count > UINT64_MAX - offset ? UINT64_MAX : nearest->count + offset;
  return nearest_rows(project(std::move(plan), std::move(columns)), 0, std::move(query), count, nearest->range);
}

Result<PlanNodePtr> Scanner::plan() const {
  const Schema& table = *dataset.schema();
  Condition condition = TRY(this->condition());

  // What comes out, and from which columns of the table.
  std::vector<std::string> output;
  if (columns)
    output = *columns;
  else
    for (const Field& field : table.fields) output.push_back(field.name);
  std::vector<std::string> stored;
  std::set<std::string_view> names;
  for (const std::string& path : output) {
    if (!names.insert(path).second) return fail(kIo, "Duplicate column name: " + path);
    if (table.field(path))
      stored.push_back(path);
    else if (!is_virtual(path) || (path == kDistance && !nearest))
      return fail(kSchemaError, fmt::format("Column {} does not exist", path));
  }
  for (const auto& [name, flag] :
       {std::pair(kDistance, nearest.has_value()), {kRowId, with_row_id}, {kRowAddress, with_row_address}})
    if (flag && !contains(output, name)) output.emplace_back(name);
  if (output.empty())
    return fail(kInvalidInput, "no columns were selected and with_row_id is false, there is nothing to scan");

  bool row_id = contains(output, kRowId), row_address = contains(output, kRowAddress);
  for (const Ordering& key : ordering) {
    row_id |= key.column == kRowId;
    row_address |= key.column == kRowAddress;
  }
  PlanNodePtr plan;
  std::vector<std::string> early, late;
  if (nearest) {
    // The search applies a filter of its own; another one looks at what it found.
    Condition before = filter_first ? std::exchange(condition, {}) : Condition();
    early = condition.columns();
    plan = TRY(nearest_plan(before, row_id || condition.reads(kRowId)));
  }

  // Sorting and limits come before what only the output needs: that is read for the rows that are left. Narrow columns
  // are not worth it, nor is it where a scan alone finds the rows.
  bool pick = plan || (condition.expression && (limit || !ordering.empty())) || (!ordering.empty() && limit);
  for (const Ordering& key : ordering) {
    if (is_virtual(key.column)) continue;
    if (!table.field(key.column)) return fail(kInvalidInput, fmt::format("Column {} does not exist", key.column));
    early.push_back(key.column);
  }
  std::set<std::string> first;
  for (const std::string& path : early) first.insert(top_level(path));
  for (const std::string& path : stored) {
    bool now = !pick || first.contains(top_level(path)) || (!plan && is_narrow(*table.field(top_level(path))));
    (now ? early : late).push_back(path);
  }
  SchemaPtr early_columns = TRY(select_columns(dataset.schema(), early));

  uint64_t skip = offset;
  std::optional<uint64_t> fetch = limit;
  if (condition.never) fetch = 0;
  if (plan) {
    plan = take_columns(dataset, std::move(plan), std::move(early_columns));
    if (condition.expression) plan = TRY(filter_rows(std::move(plan), condition.expression));
  } else {
    ScanOptions scan{.projection = std::move(early_columns),
                     .fragments = fragments ? fragments : dataset.manifest()->fragments,
                     .batch_size = batch_size,
                     .with_row_id = row_id,
                     .with_row_address = row_address || !late.empty()};
    if (scan.projection->fields.empty() && !scan.with_row_id) scan.with_row_address = true;
    if (!condition.expression && ordering.empty() && (skip > 0 || fetch)) {
      // Without a filter the rows wanted are known beforehand, and no others are read.
      if (auto rows = recorded_rows(*scan.fragments)) {
        uint64_t begin = std::min(skip, *rows);
        scan.rows = RowRange{begin, begin + std::min(fetch.value_or(UINT64_MAX), *rows - begin)};
        skip = 0;
        fetch.reset();
      }
    }
    plan = TRY(condition.scan(dataset, std::move(scan)));
  }
  if (!ordering.empty()) {
    std::vector<SortKey> keys;
    // Keys within structs become columns for as long as sorting takes.
    std::vector<NamedExpression> with_keys;
    for (const auto& field : plan->schema()->fields)
      with_keys.push_back({TRY(bind_expression(column(field->name), *plan->schema())), field->name});
    for (const Ordering& key : ordering) {
      auto bound = TRY(bind_expression(column_path(split(key.column)), *plan->schema()));
      size_t at = bound->column_index().value_or(with_keys.size());
      if (at == with_keys.size()) with_keys.push_back({std::move(bound), "sort key " + key.column});
      keys.push_back({at, key.descending, key.nulls_first});
    }
    std::optional<uint64_t> first_rows;
    if (fetch) first_rows = *fetch > UINT64_MAX - skip ? UINT64_MAX : *fetch + skip;
    plan = sort_plan(project(std::move(plan), std::move(with_keys)), std::move(keys), first_rows);
  }
  plan = limit_rows(std::move(plan), skip, fetch);
  if (!late.empty()) plan = take_columns(dataset, std::move(plan), TRY(select_columns(dataset.schema(), late)));

  std::vector<NamedExpression> result;
  for (const std::string& path : output)
    result.push_back({TRY(bind_expression(column_path(split(path)), *plan->schema())), path});
  return project(std::move(plan), std::move(result));
}

Result<BatchStreamPtr> Scanner::stream(const TaskContext& given) const {
  TaskContext context = given;
  if (!context.memory && !environment("TAMBER_BYPASS_SPILLING"))
    context.memory = std::make_shared<MemoryPool>(environment_number("TAMBER_MEM_POOL_SIZE", 100 << 20, 1));
  return TRY(plan())->execute(context);
}

Result<bool> Scanner::selects_all() const {
  Condition condition = TRY(this->condition());
  return !condition.expression && !condition.never;
}

Result<uint64_t> Scanner::count() const {
  Condition condition = TRY(this->condition());
  if (condition.never) return 0;
  const FragmentList& list = fragments ? fragments : dataset.manifest()->fragments;
  if (!condition.expression) {
    if (auto rows = recorded_rows(*list)) return *rows;
    if (!fragments) return dataset.count_rows();
  }
  // Rows have to be seen to be counted.
  ScanOptions scan{
      .projection = std::make_shared<const Schema>(), .fragments = list, .with_row_address = !condition.expression};
  PlanNodePtr plan = TRY(condition.scan(dataset, std::move(scan)));
  auto stream = TRY(count_rows(std::move(plan))->execute({}));
  auto row = TRY(stream->next());
  return static_cast<uint64_t>(row->column<int64_t>(0)[0]);
}

}  // namespace tamber
