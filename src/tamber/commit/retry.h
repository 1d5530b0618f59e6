// Optimistic concurrency control: how writers of one table get through beside each other. Every write that has to be
// repeated is repeated here.
//
// How often. Who finds a version's number taken, by a change that goes together with his own, publishes under the next
// one until he succeeds: that never counts. When others changed the same rows or columns, the whole write is run again
// on the newest version, as often as its RetryLimits say.
//
// How long. Without a limit in time a write takes as long as it needs. With one, the first run may still take longer,
// but none begins or goes on after it.
//
// In what order. Pauses between two attempts are drawn by lot, and stay short however many there were, so that a writer
// who had to wait has the same chance as one who has just come.
#pragma once

#include "platform/runtime/stop.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

struct RetryLimits {
  // How often a write is run again after conflicts. With 0 and no limit in time, the caller gets the conflict itself.
  uint32_t conflicts = 20;
  std::optional<std::chrono::nanoseconds> time = {};
};

// Another change took the number of the version that was to be published. Only commit() meets this.
inline constexpr ErrorKind kVersionTaken{"VersionTaken", "Version {message} was published by another writer",
                                         ErrorDomain::Library};

// Whether something is missing because others cleaned up the version that was read.
bool was_cleaned_up(const Dataset& dataset, const Error& error);

// Decides about one write. One thread at a time.
class WriteRetry {
 public:
  explicit WriteRetry(const RetryLimits& limits) : limits_(limits) {}
  Stop next_limit() const;  // what the next attempt goes by
  // Waits until it is time for another attempt, or returns what the write fails with.
  Result<> wait_after(const Error& failure);

 private:
  std::chrono::nanoseconds elapsed() const { return std::chrono::steady_clock::now() - begun_; }
  std::unexpected<Error> out_of_time() const;

  const RetryLimits limits_;
  const std::chrono::steady_clock::time_point begun_ = std::chrono::steady_clock::now();
  std::chrono::nanoseconds slot_ = {};  // as long as the first attempt took
  uint32_t attempts_ = 0, conflicts_ = 0;
};

// Runs an attempt until it succeeds, or fails with anything but kVersionTaken and kRetryableCommitConflict. Gives up
// with kCommitConflict, or with kTooMuchWriteContention where there is a limit in time.
template <class Attempt>
std::invoke_result_t<Attempt&> retry_write(const RetryLimits& limits, Attempt&& attempt) {
  WriteRetry retry(limits);
  for (;;) {
    auto made = [&] {
      UnderStop limit(retry.next_limit());
      return attempt();
    }();
    if (made) return made;
    TRY(retry.wait_after(made.error()));
  }
}

// The same for a write to a version of a table: it is run again on the newest one, which `dataset` is then.
template <class Write>
std::invoke_result_t<Write&, const Dataset&> write_to_newest(Dataset& dataset, const RetryLimits& limits,
                                                             Write&& write) {
  bool again = false;
  return retry_write(limits, [&]() -> std::invoke_result_t<Write&, const Dataset&> {
    if (std::exchange(again, true)) {
      TRY(dataset.check_not_dropped());
      dataset = TRY(dataset.latest());
    }
    auto made = write(std::as_const(dataset));
    if (!made && was_cleaned_up(dataset, made.error()))
      return std::unexpected(made.error().as(kRetryableCommitConflict));
    return made;
  });
}

}  // namespace tamber
