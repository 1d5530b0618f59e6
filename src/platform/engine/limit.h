#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// LIMIT and OFFSET: skips `skip` rows and returns up to `fetch` more. Stops pulling its input as soon as it has enough.
PlanNodePtr limit_rows(PlanNodePtr input, uint64_t skip, std::optional<uint64_t> fetch);

}  // namespace tamber::platform
