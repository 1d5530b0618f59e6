#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// UNION ALL: the rows of all inputs, one after the other. There is at least one input, and column types are equal;
// names, nullability and metadata are those of the first.
PlanNodePtr union_all(std::vector<PlanNodePtr> inputs);

}  // namespace tamber::platform
