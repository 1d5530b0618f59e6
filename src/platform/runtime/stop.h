// Cancellation and deadlines.
#pragma once

#include <chrono>
#include <stop_token>

#include "platform/base/error.h"

namespace tamber::platform {

inline constexpr ErrorKind kTimedOut{"TimedOut", "Timed out: {message}", ErrorDomain::System};

// The cancellation context of a thread: when its work should end early. It isn't passed as a parameter: long loops and
// everything that waits for a network check Stop::current(). Destroying a Task cancels its work, and all tasks that
// this work has started.
struct Stop {
  std::stop_token asked = {};
  std::chrono::steady_clock::time_point deadline = std::chrono::steady_clock::time_point::max();

  static const Stop& current();
  static Stop within(std::chrono::nanoseconds time);  // the current one, with a timeout
  Result<> check() const;                             // fails with kCancelled or kTimedOut
};

// Replaces the current Stop of this thread until the end of the scope. Tasks that are started in it inherit it.
class CancellationScope {
 public:
  explicit CancellationScope(Stop stop);
  CancellationScope(const CancellationScope&) = delete;
  ~CancellationScope();

 private:
  Stop stop_;
  const Stop* before_;
};

// Sleeps, for example between retries. Returns early, with an error, on cancellation or at the deadline.
Result<> pause(std::chrono::nanoseconds time);

}  // namespace tamber::platform
