// A steady clock that goes on while the machine is asleep, when others may write to a bucket. std::chrono::steady_clock
// stands still then.
#pragma once

#include <time.h>

#include <chrono>

namespace tamber::platform {

struct BootClock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<BootClock>;
  static constexpr bool is_steady = true;

  static time_point now() {
    timespec time{};
    if (::clock_gettime(CLOCK_BOOTTIME, &time) != 0) ::clock_gettime(CLOCK_MONOTONIC, &time);  // some sandboxes lack it
    return time_point(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec));
  }
};

}  // namespace tamber::platform
