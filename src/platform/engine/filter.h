#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"

namespace tamber::platform {

// Keeps the rows for which a condition over the input's columns is true, in their order. `columns` are the positions of
// the input's columns that are wanted behind the filter, all when not given: those that only the condition reads are
// not worth copying. Fails with kPlanError when the expression is no condition.
Result<PlanNodePtr> filter_rows(PlanNodePtr input, BoundExpressionPtr condition,
                                std::optional<std::vector<size_t>> columns = {});

}  // namespace tamber::platform
