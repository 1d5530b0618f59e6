// Parallel loops.
#pragma once

#include <cstddef>
#include <functional>

#include "platform/base/error.h"

namespace tamber::platform {

// Calls body(begin, end) for parts of [0, count), on this thread and on the compute pool. Parts have at least `grain`
// items, except the last one. Returns one of the errors, if there are any, and skips parts that haven't started by
// then; cancellation is an error, too. Loops can be nested.
Result<> parallel_for(size_t count, size_t grain, const std::function<Result<>(size_t begin, size_t end)>& body);

}  // namespace tamber::platform
