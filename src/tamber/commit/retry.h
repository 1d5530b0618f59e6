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
// In what order. On local disks writers queue (turn.h). In buckets, pauses between two attempts are drawn by lot. They
// stay short however often a number was lost, so that a writer who had to wait has the same chance as one who has just
// come. After conflicts they grow, since of those who change the same rows only one can succeed at a time.
#pragma once

#include "platform/runtime/stop.h"
#include "tamber/commit/turn.h"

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
  WriteRetry(const RetryLimits& limits, bool queues) : limits_(limits), queues_(queues) {}
  Stop next_limit() const;  // what the next attempt goes by
  // Waits until it is time for another attempt, or returns what the write fails with.
  Result<> wait_after(const Error& failure);

 private:
  std::chrono::nanoseconds elapsed() const { return std::chrono::steady_clock::now() - begun_; }
  std::unexpected<Error> out_of_time() const;

  const RetryLimits limits_;
  const bool queues_;
  const std::chrono::steady_clock::time_point begun_ = std::chrono::steady_clock::now();
  std::chrono::nanoseconds slot_ = {};  // as long as the first attempt took
  uint32_t attempts_ = 0, conflicts_ = 0;
};

// Runs an attempt until it succeeds, or fails with anything but kVersionTaken and kRetryableCommitConflict. Gives up
// with kCommitConflict, or with kTooMuchWriteContention where there is a limit in time. `queues`: whether attempts wait
// for their turn.
template <class Attempt>
std::invoke_result_t<Attempt&> retry_write(const RetryLimits& limits, bool queues, Attempt&& attempt) {
  WriteRetry retry(limits, queues);
  for (;;) {
    auto made = [&] {
      CancellationScope limit(retry.next_limit());
      return attempt();
    }();
    if (made) return made;
    TRY(retry.wait_after(made.error()));
  }
}

// The same for a write to a version of a table: it is run again on the newest one, which `dataset` is then. A short one
// is then run within its turn, so that it meets no further conflict.
template <class Write>
std::invoke_result_t<Write&, const Dataset&> write_to_newest(Dataset& dataset, const RetryLimits& limits,
                                                             Write&& write) {
  constexpr std::chrono::milliseconds kShort{100};
  std::optional<std::chrono::steady_clock::duration> took;  // the attempt before
  return retry_write(limits, !dataset.store()->traits().remote, [&]() -> std::invoke_result_t<Write&, const Dataset&> {
    WriterTurn turn(dataset);
    if (took && *took < kShort) turn.begin();
    auto begun = std::chrono::steady_clock::now();
    if (took) {
      TRY(dataset.check_not_dropped());
      dataset = TRY(dataset.latest());
    }
    auto made = write(std::as_const(dataset));
    took = std::chrono::steady_clock::now() - begun;
    if (!made && was_cleaned_up(dataset, made.error()))
      return std::unexpected(made.error().as(kRetryableCommitConflict));
    return made;
  });
}

}  // namespace tamber
