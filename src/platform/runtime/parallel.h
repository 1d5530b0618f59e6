// Loops over all cores.
#pragma once

#include <cstddef>
#include <functional>

#include "platform/base/error.h"

namespace tamber::platform {

// Calls body(begin, end) for parts of [0, count) on the compute pool, several at a time, each part at least `grain`
// long but for the last. Returns the first failure seen, which may be that the work is to stop; parts that have not
// begun by then are skipped. May be nested.
Result<> parallel_for(size_t count, size_t grain, const std::function<Result<>(size_t begin, size_t end)>& body);

}  // namespace tamber::platform
