#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"

namespace tamber::platform {

// Binds a predicate. Fails with kPlanError if the expression is not a condition.
Result<BoundExpressionPtr> bind_condition(const ExpressionPtr& condition, const ArrowSchema& schema);

// Filter: keeps the rows for which a predicate over the input's columns is true, in their order.
Result<PlanNodePtr> filter_rows(PlanNodePtr input, const ExpressionPtr& condition);

}  // namespace tamber::platform
