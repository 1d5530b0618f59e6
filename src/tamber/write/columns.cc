#include "tamber/write/columns.h"

#include <fmt/format.h>

#include "platform/engine/project.h"
#include "platform/runtime/task.h"
#include "tamber-core/projection.h"
#include "tamber-query/planner.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"
#include "tamber/write/updater.h"

namespace tamber {
namespace {

Result<> check_new_names(const Schema& schema, const std::vector<ArrowFieldPtr>& fields) {
  for (const Field& old : schema.fields)
    for (const auto& field : fields)
      if (field->name == old.name)
        return fail(kInvalidInput, fmt::format("Column {} already exists in the dataset", old.name));
  for (size_t i = 0; i < fields.size(); ++i)
    for (size_t j = 0; j < i; ++j)
      if (fields[i]->name == fields[j]->name)
        return fail(kInvalidInput, fmt::format("Column {} is added twice", fields[i]->name));
  return {};
}

// The schema with the new fields behind the old ones. Ids of columns that were dropped are still in data files and must
// not come back.
Result<SchemaPtr> with_fields(const Dataset& dataset, const std::vector<ArrowFieldPtr>& fields) {
  Schema merged = TRY(dataset.schema()->merge(ArrowSchema{fields}));
  merged.assign_missing_ids(dataset.manifest()->max_field_id());
  TRY(validate_columns(merged));
  return std::make_shared<const Schema>(std::move(merged));
}

// Each fragment with one more data file, which holds the new columns.
Result<std::vector<Fragment>> compute_columns(const Dataset& dataset, const std::vector<NamedExpression>& expressions,
                                              const ArrowSchemaPtr& output, const std::vector<std::string>& inputs) {
  std::vector<Fragment> fragments;
  SchemaPtr written;
  for (const FileFragment& fragment : dataset.fragments()) {
    // Without a row there are no values for a file, and without the file no reading of columns that can't be null.
    if (TRY(fragment.count_rows()) == 0) continue;
    Updater updater = TRY(Updater::open(fragment, {.columns = inputs, .write_schema = written}));
    while (auto batch = TRY(updater.next())) {
      RecordBatch values{output, batch->num_rows, {}};
      for (const auto& [expression, name] : expressions)
        values.columns.push_back(TRY(TRY(expression->evaluate(*batch)).expand(batch->num_rows)));
      TRY(updater.update(values));
    }
    fragments.push_back(TRY(updater.finish()));
    written = updater.write_schema();
  }
  return fragments;
}

Result<Dataset> commit_schema(const Dataset& dataset, Schema schema) {
  TRY(validate_columns(schema));
  op::Project operation{std::make_shared<const Schema>(std::move(schema))};
  return commit(dataset, {.read_version = dataset.version(), .operation = std::move(operation)});
}

}  // namespace

Result<Dataset> add_columns(const Dataset& dataset, std::span<const std::pair<std::string, std::string>> columns) {
  Planner planner(dataset.schema()->to_arrow());
  std::vector<ExpressionPtr> parsed;
  // Without a file, columns of nulls cost nothing; others could not read a table of version 0.x then.
  bool only_nulls = TRY(dataset.manifest()->data_format.file_version()) != FileVersion::Legacy;
  for (const auto& [name, text] : columns) {
    parsed.push_back(TRY(planner.parse_expression(text, TrailingText::Refuse)));
    const Expression& value = *parsed.back();
    only_nulls = only_nulls && value.kind == Expression::Kind::Cast &&
                 value.args[0]->kind == Expression::Kind::Literal && value.args[0]->value->is_null(0);
  }
  std::vector<ArrowFieldPtr> fields;
  op::Merge operation;
  if (only_nulls) {
    for (size_t i = 0; i < columns.size(); ++i) fields.push_back(field(columns[i].first, parsed[i]->type));
    TRY(check_new_names(*dataset.schema(), fields));
    operation.fragments = *dataset.manifest()->fragments;
  } else {
    // Only what the expressions read is read.
    std::vector<std::string> inputs;
    for (auto& expression : parsed) {
      expression = TRY(planner.optimize(expression));
      for (auto& path : referenced_columns(*expression)) inputs.push_back(path[0]);
    }
    std::ranges::sort(inputs);
    inputs.erase(std::unique(inputs.begin(), inputs.end()), inputs.end());
    ArrowSchemaPtr read = TRY(dataset.schema()->project(inputs)).to_arrow();
    std::vector<NamedExpression> expressions;
    for (size_t i = 0; i < columns.size(); ++i) {
      auto bound = TRY(bind_expression(parsed[i], *read));
      fields.push_back(field(columns[i].first, bound->type(), bound->nullable()));
      expressions.push_back({std::move(bound), columns[i].first});
    }
    TRY(check_new_names(*dataset.schema(), fields));
    operation.fragments = TRY(compute_columns(dataset, expressions, schema(fields), inputs));
  }
  operation.schema = TRY(with_fields(dataset, fields));
  return commit(dataset, {.read_version = dataset.version(), .operation = std::move(operation)});
}

Result<Dataset> alter_columns(const Dataset& dataset, std::span<const ColumnChange> changes) {
  Schema changed = *dataset.schema();
  for (const ColumnChange& change : changes) {
    const Field* field = dataset.schema()->field(change.path);
    if (!field) return fail(kInvalidInput, fmt::format("Column \"{}\" does not exist in the dataset", change.path));
    if (field->storage_class != StorageClass::Default)
      return fail(kNotSupported,
                  fmt::format("Column \"{}\" is not a default storage column and cannot yet be altered", change.path));
    if (change.nullable == false && field->nullable)
      return fail(kInvalidInput,
                  fmt::format("Column \"{}\" is already nullable and thus cannot be made non-nullable", change.path));
    Field& target = *changed.field(field->id);
    if (change.new_name) target.name = *change.new_name;
    if (change.nullable) target.nullable = *change.nullable;
  }
  return commit_schema(dataset, std::move(changed));
}

Result<Dataset> drop_columns(const Dataset& dataset, std::span<const std::string> paths) {
  const Schema& schema = *dataset.schema();
  for (const std::string& path : paths) {
    const Field* field = schema.field(path);
    if (!field) return fail(kInvalidInput, fmt::format("Column {} does not exist in the dataset", path));
    if (field->storage_class != StorageClass::Default)
      return fail(kNotSupported,
                  fmt::format("Column \"{}\" is not a default storage column and cannot yet be dropped", path));
    // The whole list would go, for one member of its items.
    auto parents = schema.path_to(path);
    for (size_t i = 0; i + 1 < parents.size(); ++i)
      if (parents[i]->type_id() != TypeId::Struct)
        return fail(kNotSupported, fmt::format("\"{}\" lies inside a list and cannot be dropped alone", path));
  }
  Schema left = schema.exclude(TRY(schema.project(paths)));
  if (left.fields.empty()) return fail(kInvalidInput, "Cannot drop all columns from a dataset");
  return commit_schema(dataset, std::move(left));
}

}  // namespace tamber
