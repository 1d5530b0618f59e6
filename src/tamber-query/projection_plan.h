// Projection: which columns a read loads from storage, and the expressions that compute its output.
#pragma once

#include "platform/engine/project.h"
#include "tamber-core/schema.h"

namespace tamber {

struct OutputColumn {
  std::string name;
  ExpressionPtr expression;
};

// The plan of one projection. An immutable value.
struct ProjectionPlan {
  // The columns to read from the table's own files. Blob columns are read as descriptions (position and size).
  SchemaPtr physical_schema;
  // The columns of other storage classes; null if there are none.
  SchemaPtr sibling_schema;
  // In output order; nullopt if the output is just the physical columns.
  std::optional<std::vector<OutputColumn>> output;

  // Returns the columns as they are stored.
  static ProjectionPlan stored(const Schema& schema);
  // Returns expressions over the columns of a schema.
  static Result<ProjectionPlan> computed(const Schema& schema, std::vector<OutputColumn> columns);
  // The same, with the expressions as pairs of output name and SQL text.
  static Result<ProjectionPlan> parse(const Schema& schema,
                                      std::span<const std::pair<std::string, std::string>> columns);

  // Binds the expressions to batches with the physical columns in their order.
  Result<std::vector<NamedExpression>> bind() const;
  Result<ArrowSchemaPtr> output_schema() const;
  Result<RecordBatch> project(const RecordBatch& batch) const;
};

// Replaces each blob column by its description (position and size).
SchemaPtr replace_blob_columns(const SchemaPtr& schema);

}  // namespace tamber
