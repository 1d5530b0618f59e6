#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// The rows of all inputs, one after the other (UNION ALL). There is at least one, and their columns have equal types;
// names and the like are those of the first.
PlanNodePtr unite_rows(std::vector<PlanNodePtr> inputs);

}  // namespace tamber::platform
