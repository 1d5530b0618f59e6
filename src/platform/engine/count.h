#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// One row with the number of the input's rows: Int64, "count_rows".
PlanNodePtr count_rows(PlanNodePtr input);

}  // namespace tamber::platform
