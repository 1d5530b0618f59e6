#include "tamber/write/update.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "platform/engine/project.h"
#include "platform/engine/run.h"
#include "tamber-core/projection.h"
#include "tamber-encoding/format.h"
#include "tamber-query/literal.h"
#include "tamber-query/planner.h"
#include "tamber/commit/commit.h"
#include "tamber/read/scanner.h"
#include "tamber/write/delete.h"
#include "tamber/write/fragments.h"

namespace tamber {
namespace {

// The new value of a column: the expression, cast to the column's type.
Result<ExpressionPtr> new_value(const Planner& planner, const Schema& schema, const std::string& name,
                                const std::string& text) {
  const Field* field = schema.field(name);
  if (!field)
    return fail(kInvalidInput, fmt::format("Column '{}' does not exist in dataset schema: {}", name, schema.display()));
  if (name.contains('.'))
    return fail(kNotSupported, fmt::format("Nested column references are not yet supported. Referenced: {}", name));
  ExpressionPtr value = TRY(planner.parse_expression(text, TrailingText::Refuse));
  TypePtr type = field->type();
  if (value->kind == Expression::Kind::Literal && type->id == TypeId::FixedSizeList &&
      is_nested(value->value->type->id)) {
    // A literal vector of the wrong length is an error. An ordinary cast would make it null.
    auto vector = cast(value->value, type);
    if (!vector)
      return fail(kArrowError, fmt::format("Cast error: Failed to cast {} to {} during planning",
                                           value->value->type->display(), type->display()));
    return literal(*std::move(vector));
  }
  value = keep_digits(std::move(value), text, type);
  if (*TRY(planner.bind(value))->type() != *type) {
    Expression cast{.kind = Expression::Kind::Cast, .args = {std::move(value)}, .type = type};
    value = std::make_shared<const Expression>(std::move(cast));
  }
  return planner.optimize(value);
}

// Collects the row addresses (the last column) of the rows that pass through, and drops that column.
class CapturingStream final : public BatchStream {
 public:
  CapturingStream(BatchStreamPtr input, RowsToDelete& rows) : input_(std::move(input)), rows_(rows) {
    auto fields = input_->schema()->fields;
    fields.pop_back();
    schema_ = platform::schema(std::move(fields), input_->schema()->metadata);
  }
  const ArrowSchemaPtr& schema() const override { return schema_; }
  Result<std::optional<RecordBatch>> next() override {
    auto batch = TRY(input_->next());
    if (!batch) return std::nullopt;
    rows_.add(batch->columns.back()->as<uint64_t>());
    batch->columns.pop_back();
    batch->schema = schema_;
    return batch;
  }

 private:
  BatchStreamPtr input_;
  ArrowSchemaPtr schema_;
  RowsToDelete& rows_;
};

// Fragments whose rows can go into the same new files. All of them, unless some lack a column that can't be null there.
struct FragmentGroup {
  std::vector<int32_t> missing;  // see missing_columns()
  FragmentList fragments;        // null: all
};
Result<std::vector<FragmentGroup>> group_fragments(const Dataset& dataset) {
  const FileFormat& format = *TRY(dataset.file_format());
  if (format.can_omit_columns && std::ranges::all_of(dataset.schema()->fields, format.can_hold_nulls))
    return std::vector<FragmentGroup>(1);
  std::map<std::vector<int32_t>, std::vector<Fragment>> by_missing;
  for (const Fragment& fragment : *dataset.manifest()->fragments)
    by_missing[TRY(missing_columns(dataset, fragment))].push_back(fragment);
  std::vector<FragmentGroup> groups;
  if (by_missing.empty()) groups.emplace_back();  // planning checks the condition, also if there are no rows
  for (auto& [missing, fragments] : by_missing)
    groups.push_back({missing, std::make_shared<const std::vector<Fragment>>(std::move(fragments))});
  return groups;
}

}  // namespace

Result<UpdatedRows> update_rows(const Dataset& dataset, std::optional<std::string_view> condition,
                                std::span<const std::pair<std::string, std::string>> values, const ChangeRows& change) {
  const Schema& schema = *dataset.schema();
  if (!schema.of_class(StorageClass::Blob).fields.empty())
    return fail(kNotSupported, "Updating datasets containing non-default storage columns");
  Planner planner(schema.to_arrow());
  Scanner scanner{dataset};
  scanner.with_row_address = true;
  if (condition) scanner.filter = TRY(planner.parse_filter(*condition, TrailingText::Refuse));
  std::map<std::string, ExpressionPtr> changed;
  for (const auto& [name, text] : values) changed[name] = TRY(new_value(planner, schema, name, text));
  if (changed.empty()) return fail(kInvalidInput, "No updates provided");

  FileVersion version = TRY(dataset.manifest()->data_format.file_version());
  NewFiles files(dataset.place());
  op::Update update;
  RowsToDelete rows_to_delete;
  Schema written = schema;
  for (const auto& [missing, fragments] : TRY(group_fragments(dataset))) {
    // All values are computed from the old row.
    scanner.fragments = fragments;
    PlanNodePtr plan = TRY(scanner.plan());
    std::vector<NamedExpression> columns;
    for (const auto& field : plan->schema()->fields) {
      auto value = changed.find(field->name);
      columns.push_back(
          {TRY(bind_expression(value == changed.end() ? column(field->name) : value->second, *plan->schema())),
           field->name});
    }
    BatchStreamPtr rows =
        std::make_unique<CapturingStream>(TRY(run_plan(*project(std::move(plan), std::move(columns)))), rows_to_delete);
    if (change) rows = TRY(change(std::move(rows)));
    Schema stored = written;
    std::erase_if(stored.fields, [&](const Field& field) {
      return std::ranges::count(missing, field.id) > 0 && !changed.contains(field.name);
    });
    auto new_fragments = TRY(write_fragments(*dataset.store(), dataset.base(), stored, *rows, version, {}, &stored));
    files.add(new_fragments);
    update.new_fragments.insert(update.new_fragments.end(), new_fragments.begin(), new_fragments.end());
    // Version 0.x: the next files continue the dictionaries of these.
    for (Field& field : written.fields)
      if (const Field* last = stored.field(field.name)) field = *last;
  }
  auto deleted = TRY(rows_to_delete.remove_from(dataset, files));
  update.updated_fragments = std::move(deleted.left);
  update.removed_fragment_ids = std::move(deleted.emptied);
  Transaction transaction{.read_version = dataset.version(), .operation = std::move(update)};
  CommitOptions options{.affected_rows = std::move(deleted.rows), .storage_version = version};
  return UpdatedRows{TRY(files.keep_if_committed(commit(dataset, std::move(transaction), options))), deleted.num_rows};
}

}  // namespace tamber
