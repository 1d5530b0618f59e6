#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"

namespace tamber::platform {

struct NamedExpression {
  BoundExpressionPtr expression;  // over the input's columns
  std::string name;
};

// Computes columns from those of the input. A plain column keeps its field's metadata, and the schema its own. Nothing
// is added to the plan when the result would be the input itself.
PlanNodePtr project(PlanNodePtr input, std::vector<NamedExpression> columns);

// The same for one batch: the schema that comes out, and the batch under it.
ArrowSchemaPtr projected_schema(const ArrowSchema& input, std::span<const NamedExpression> columns);
Result<RecordBatch> project(const RecordBatch& batch, std::span<const NamedExpression> columns,
                            const ArrowSchemaPtr& schema);

}  // namespace tamber::platform
