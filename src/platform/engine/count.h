#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// COUNT(*): one row with the number of the input's rows, as an Int64 column "count_rows".
PlanNodePtr count_rows(PlanNodePtr input);

}  // namespace tamber::platform
