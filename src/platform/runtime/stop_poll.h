// Cancellation of long computations.
#pragma once

#include "platform/runtime/stop.h"

namespace tamber::platform {

// Checks Stop::current() once per megabyte of processed data, so that a loop can call it for each item.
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
