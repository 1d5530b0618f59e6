// The retry policy for concurrent writers (optimistic concurrency control). All writes that are repeated use it.
//
// How often. If another writer publishes the next version first, and there is no conflict, only the commit is tried
// again with the next version number. That has no limit. After a conflict the whole write is run again on the newest
// version, as often as its RetryLimits say.
//
// How long. By default there is no timeout. With one, the first run may still take longer, but later ones are stopped.
//
// In what order. On local disks writers queue (turn.h). In buckets they back off for a random time (jitter), but the
// longer a writer has lost, the less it waits, so that all get their share. After conflicts the pauses grow instead
// (exponential backoff), because only one of the conflicting writers can succeed at a time.
#pragma once

#include "platform/runtime/stop.h"
#include "tamber/commit/turn.h"

namespace tamber {

struct RetryLimits {
  // How often a write is run again after conflicts. With 0 and no timeout, the caller gets the conflict itself.
  uint32_t conflicts = 20;
  std::optional<std::chrono::nanoseconds> time = {};
};

// Another writer has published the next version first. Only handled in commit().
inline constexpr ErrorKind kVersionTaken{"VersionTaken", "Version {message} was published by another writer",
                                         ErrorDomain::Library};

// The newest version of this table. kDatasetNotFound if it was dropped, also if another one has taken its place.
Result<Dataset> latest_unless_dropped(const Dataset& dataset);

// Whether a file is missing because others cleaned up the version that was read.
bool was_cleaned_up(const Dataset& dataset, const Error& error);

// The state of one write. Used by one thread at a time.
class WriteRetry {
 public:
  WriteRetry(const RetryLimits& limits, bool queues) : limits_(limits), queues_(queues) {}
  Stop next_limit() const;  // the deadline of the next attempt
  // Waits before the next attempt, or returns the error of the whole write.
  Result<> wait_after(const Error& failure);

 private:
  std::chrono::nanoseconds elapsed() const { return std::chrono::steady_clock::now() - begun_; }
  std::unexpected<Error> out_of_time() const;

  const RetryLimits limits_;
  const bool queues_;
  const std::chrono::steady_clock::time_point begun_ = std::chrono::steady_clock::now();
  std::chrono::nanoseconds slot_ = {};  // the unit of pauses: the duration of the first attempt
  uint32_t attempts_ = 0, taken_ = 0, conflicts_ = 0;
};

// Calls `attempt` until it succeeds or fails with another error than kVersionTaken and kRetryableCommitConflict. Gives
// up with kCommitConflict, or with kTooMuchWriteContention if there is a timeout. `queues`: whether attempts use
// WriterTurn.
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

// Runs a write to a table, first on the given version, and after each conflict on the newest one, which `dataset` is
// then. If it is short, it is repeated within its turn, so that there is no further conflict. What counts as short
// grows with each conflict, up to the second that others wait.
template <class Write>
std::invoke_result_t<Write&, const Dataset&> write_to_newest(Dataset& dataset, const RetryLimits& limits,
                                                             Write&& write) {
  std::chrono::milliseconds longest_turn{0};                // a longer attempt is not repeated within a turn
  std::optional<std::chrono::steady_clock::duration> took;  // the attempt before; unset in the first one
  return retry_write(limits, !dataset.store()->traits().remote, [&]() -> std::invoke_result_t<Write&, const Dataset&> {
    WriterTurn turn(dataset);
    if (took && *took < longest_turn) turn.begin();
    longest_turn = std::min(longest_turn + std::chrono::milliseconds(100), std::chrono::milliseconds(1000));
    auto begun = std::chrono::steady_clock::now();
    if (took) dataset = TRY(latest_unless_dropped(dataset));
    auto made = write(std::as_const(dataset));
    took = std::chrono::steady_clock::now() - begun;
    if (!made && was_cleaned_up(dataset, made.error()))
      return std::unexpected(made.error().as(kRetryableCommitConflict));
    return made;
  });
}

}  // namespace tamber
