#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"

namespace tamber::platform {

// Fails with kPlanError when the expression is no condition over these columns.
Result<BoundExpressionPtr> bind_condition(const ExpressionPtr& condition, const ArrowSchema& schema);

// Keeps the rows for which a condition over the input's columns is true, in their order.
Result<PlanNodePtr> filter_rows(PlanNodePtr input, const ExpressionPtr& condition);

}  // namespace tamber::platform
