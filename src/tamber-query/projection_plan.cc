#include "tamber-query/projection_plan.h"

#include <set>
#include <unordered_set>

#include "tamber-query/planner.h"

namespace tamber {
namespace {

constexpr std::string_view kBlobKey = "tamber-encoding:blob";

ProjectionPlan split(const Schema& schema) {
  auto blobs = schema.of_class(StorageClass::Blob);
  ProjectionPlan plan;
  plan.physical_schema = replace_blob_columns(std::make_shared<const Schema>(schema.of_class(StorageClass::Default)));
  if (!blobs.fields.empty()) plan.sibling_schema = std::make_shared<const Schema>(std::move(blobs));
  return plan;
}

}  // namespace

ProjectionPlan ProjectionPlan::stored(const Schema& schema) { return split(schema); }

Result<ProjectionPlan> ProjectionPlan::computed(const Schema& schema, std::vector<OutputColumn> columns) {
  std::unordered_set<std::string_view> names;
  std::set<ColumnPath> seen;
  std::vector<ColumnPath> read;
  for (const auto& column : columns) {
    if (!names.insert(column.name).second) return fail(kIo, "Duplicate column name: " + column.name);
    for (auto& path : referenced_columns(*column.expression))
      if (seen.insert(path).second) read.push_back(std::move(path));
  }
  auto plan = split(TRY(schema.project(read)));
  plan.output = std::move(columns);
  return plan;
}

Result<ProjectionPlan> ProjectionPlan::parse(const Schema& schema,
                                             std::span<const std::pair<std::string, std::string>> columns) {
  Planner planner(schema.to_arrow());
  std::unordered_set<std::string_view> names;
  std::vector<OutputColumn> output;
  for (const auto& [name, text] : columns) {
    if (!names.insert(name).second) return fail(kIo, "Duplicate column name: " + name);
    auto expression = TRY(planner.parse_expression(text, TrailingText::Ignore));
    output.push_back({name, std::move(expression)});
  }
  return computed(schema, std::move(output));
}

Result<std::vector<NamedExpression>> ProjectionPlan::bind() const {
  Planner planner(physical_schema->to_arrow());
  std::vector<NamedExpression> columns;
  if (output)
    for (const auto& [name, expression] : *output) columns.push_back({TRY(planner.bind(expression)), name});
  else
    for (const auto& field : physical_schema->fields)
      columns.push_back({TRY(planner.bind(column(field.name))), field.name});
  return columns;
}

Result<ArrowSchemaPtr> ProjectionPlan::output_schema() const {
  std::vector<ArrowFieldPtr> fields;
  for (const auto& [expression, name] : TRY(bind()))
    fields.push_back(field(name, expression->type(), expression->nullable()));
  return platform::schema(std::move(fields));
}

Result<RecordBatch> ProjectionPlan::project(const RecordBatch& batch) const {
  if (!output) return batch;
  auto columns = TRY(bind());
  return platform::project(batch, columns, projected_schema(*batch.schema, columns));
}

SchemaPtr replace_blob_columns(const SchemaPtr& schema) {
  auto is_blob = [](const Field& field) {
    return field.type_id() == TypeId::LargeBinary && field.metadata.contains(kBlobKey) &&
           field.storage_class == StorageClass::Default;
  };
  if (std::ranges::none_of(schema->fields, is_blob)) return schema;
  auto copy = std::make_shared<Schema>(*schema);
  for (Field& field : copy->fields) {
    if (!is_blob(field)) continue;
    Field description = blob_description_field();
    description.name = field.name;
    description.id = field.id;
    description.nullable = field.nullable;
    field = std::move(description);
  }
  return copy;
}

}  // namespace tamber
