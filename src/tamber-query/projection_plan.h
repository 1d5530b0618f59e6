// Which columns a read returns, and how each is computed.
#pragma once

#include "platform/engine/project.h"
#include "tamber-core/schema.h"

namespace tamber {

struct OutputColumn {
  std::string name;
  ExpressionPtr expression;
};

// The columns to read from storage, and the expressions that make the output from them. An immutable value.
struct ProjectionPlan {
  // Read from the table's own files. Blobs come as descriptions of where they lie.
  SchemaPtr physical_schema;
  // Columns of other storage classes; null when there is none.
  SchemaPtr sibling_schema;
  // In output order; absent when the physical columns are the output.
  std::optional<std::vector<OutputColumn>> output;

  // The columns of a schema as they are stored.
  static ProjectionPlan stored(const Schema& schema);
  // Expressions over the columns of a schema.
  static Result<ProjectionPlan> computed(const Schema& schema, std::vector<OutputColumn> columns);
  // The same from pairs of output name and SQL text.
  static Result<ProjectionPlan> parse(const Schema& schema,
                                      std::span<const std::pair<std::string, std::string>> columns);

  // Bound to batches that have the physical columns in their order.
  Result<std::vector<NamedExpression>> bind() const;
  Result<ArrowSchemaPtr> output_schema() const;
  Result<RecordBatch> project(const RecordBatch& batch) const;
};

// The schema with a description (position, size) in place of every column that holds blobs.
SchemaPtr replace_blob_columns(const SchemaPtr& schema);

}  // namespace tamber
