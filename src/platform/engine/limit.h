#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// Leaves out the first `skip` rows and ends after `fetch` more. Its input is not pulled any further than that.
PlanNodePtr limit_rows(PlanNodePtr input, uint64_t skip, std::optional<uint64_t> fetch);

}  // namespace tamber::platform
