#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"

namespace tamber::platform {

struct NamedExpression {
  BoundExpressionPtr expression;  // over the input's columns
  std::string name;
};

// Projection: computes columns from those of the input. A plain column keeps its field's metadata, and the schema its
// own. Returns the input if nothing would change.
PlanNodePtr project(PlanNodePtr input, std::vector<NamedExpression> columns);

// The same for one batch: the resulting schema, and the batch under it.
ArrowSchemaPtr projected_schema(const ArrowSchema& input, std::span<const NamedExpression> columns);
Result<RecordBatch> project(const RecordBatch& batch, std::span<const NamedExpression> columns,
                            const ArrowSchemaPtr& schema);

}  // namespace tamber::platform
