/*
 * Keeps a pointer per thread to the Stop that applies now, and tests it for cancellation before
 * the deadline. Scopes save the previous pointer and restore it, so they must end on their own
 * thread, in reverse order.
 */
#include "platform/runtime/stop.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace tamber::platform {
namespace {

thread_local const Stop* current_stop = nullptr;

using Clock = std::chrono::steady_clock;

Clock::time_point from_now(std::chrono::nanoseconds time) {
  auto now = Clock::now();
  // Compares with the time that is left, because now + time could overflow.
  return time < Clock::time_point::max() - now ? now + time : Clock::time_point::max();
}

}  // namespace

const Stop& Stop::current() {
  static const Stop& never = *new Stop;  // never destroyed: threads may still run at exit
  return current_stop ? *current_stop : never;
}

Stop Stop::within(std::chrono::nanoseconds time) {
  // A nested limit can shorten the deadline but not extend it: 60 s within 10 s stays 10 s.
  return {current().asked, std::min(current().deadline, from_now(time))};
}

Result<> Stop::check() const {
  if (asked.stop_requested()) return fail(kCancelled, "nobody waits for this any longer");
  if (deadline != Clock::time_point::max() && Clock::now() >= deadline)
    return fail(kTimedOut, "this took longer than it may");
  return {};
}

CancellationScope::CancellationScope(Stop stop)
    : stop_(std::move(stop)), before_(std::exchange(current_stop, &stop_)) {}
CancellationScope::~CancellationScope() { current_stop = before_; }

Result<> pause(std::chrono::nanoseconds time) {
  const Stop& stop = Stop::current();
  std::mutex mutex;
  std::condition_variable_any wake;
  std::unique_lock lock(mutex);
  // The predicate stays false, so spurious wakeups don't end the sleep early.
  wake.wait_until(lock, stop.asked, std::min(stop.deadline, from_now(time)), [] { return false; });
  return stop.check();
}

}  // namespace tamber::platform
