// Cancellation and deadlines, for whatever waits.
#pragma once

#include <chrono>
#include <stop_token>

#include "platform/base/error.h"

namespace tamber::platform {

inline constexpr ErrorKind kTimedOut{"TimedOut", "Timed out: {message}", ErrorDomain::System};

// When the work that a thread does should end early. No function takes one: dropping a Task asks its work to stop, and
// all that this work began, and whatever waits for a network looks here. Any thread may call it.
struct Stop {
  std::stop_token asked = {};
  std::chrono::steady_clock::time_point deadline = std::chrono::steady_clock::time_point::max();

  static const Stop& current();                       // of the work that this thread does
  static Stop within(std::chrono::nanoseconds time);  // the same, but no longer than so long from now
  Result<> check() const;                             // kCancelled or kTimedOut when it has come to that
};

// What the thread does in this scope, and what that begins, goes by another Stop.
class CancellationScope {
 public:
  explicit CancellationScope(Stop stop);
  CancellationScope(const CancellationScope&) = delete;
  ~CancellationScope();

 private:
  Stop stop_;
  const Stop* before_;
};

// Waits so long, or until the work is to stop, which is an error. For pauses between attempts.
Result<> pause(std::chrono::nanoseconds time);

}  // namespace tamber::platform
