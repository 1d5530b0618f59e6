#pragma once

#include "platform/runtime/stop.h"

namespace tamber::platform {

// For long loops that wait for nothing: looks at Stop::current() once for about every megabyte that they go through.
class StopPoll {
 public:
  Result<> after(size_t bytes) {
    constexpr size_t kStep = 1 << 20;
    if ((done_ += bytes) < kStep) [[likely]]
      return {};
    done_ = 0;
    return stop_.check();
  }

 private:
  const Stop& stop_ = Stop::current();
  size_t done_ = 0;
};

}  // namespace tamber::platform
