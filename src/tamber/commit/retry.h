// The retry policy for concurrent writers (optimistic concurrency control). All writes that are repeated use it.
//
// How often. If another writer publishes the next version first, and there is no conflict, only the commit is tried
// again with the next version number. That has no limit. After a conflict the whole write is run again on the newest
// version, as often as its RetryLimits say.
//
// How long. By default there is no timeout. With one, the first run may still take longer, but later ones are stopped.
//
// In what order. On local disks writers queue (turn.h). In buckets they back off for a random time (jitter), but the
// longer a writer has lost, the less it waits, so that all get their share. After a second conflict a writer also waits
// until another one has published a version, and begins at that moment. The other one begins its next write then too,
// so it would nearly always be first if this one began later. Where there is neither, as when a table is created, the
// pauses after conflicts grow (exponential backoff).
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

// Waits until others publish the next version, and returns it. If none comes within the time of one and a half
// attempts, nobody else writes: returns `newest`. For buckets.
Result<Dataset> await_next_version(const Dataset& newest, std::chrono::steady_clock::duration attempt);

// Whether a file is missing because others cleaned up the version that was read.
bool was_cleaned_up(const Dataset& dataset, const Error& error);

// What decides who writes next, besides random pauses.
enum class WriteOrder { Queue, NextVersion, None };

// The state of one write. Used by one thread at a time.
class WriteRetry {
 public:
  WriteRetry(const RetryLimits& limits, WriteOrder order) : limits_(limits), order_(order) {}
  Stop next_limit() const;  // the deadline of the next attempt
  // Waits before the next attempt, or returns the error of the whole write.
  Result<> wait_after(const Error& failure);

 private:
  std::chrono::nanoseconds elapsed() const { return std::chrono::steady_clock::now() - begun_; }
  std::unexpected<Error> out_of_time() const;

  const RetryLimits limits_;
  const WriteOrder order_;
  const std::chrono::steady_clock::time_point begun_ = std::chrono::steady_clock::now();
  std::chrono::nanoseconds slot_ = {};  // the unit of pauses: the duration of the first attempt
  uint32_t attempts_ = 0, taken_ = 0, conflicts_ = 0;
};

// Calls `attempt` until it succeeds or fails with another error than kVersionTaken and kRetryableCommitConflict. Gives
// up with kCommitConflict, or with kTooMuchWriteContention if there is a timeout. `order`: what the attempts use.
template <class Attempt>
std::invoke_result_t<Attempt&> retry_write(const RetryLimits& limits, WriteOrder order, Attempt&& attempt) {
  WriteRetry retry(limits, order);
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
  const WriteOrder order = dataset.store()->traits().remote ? WriteOrder::NextVersion : WriteOrder::Queue;
  std::chrono::milliseconds longest_turn{0};                // a longer attempt is not repeated within a turn
  std::optional<std::chrono::steady_clock::duration> took;  // the attempt before; unset in the first one
  uint32_t attempts = 0;
  return retry_write(limits, order, [&]() -> std::invoke_result_t<Write&, const Dataset&> {
    WriterTurn turn(dataset);
    if (took && *took < longest_turn) turn.begin();
    longest_turn = std::min(longest_turn + std::chrono::milliseconds(100), std::chrono::milliseconds(1000));
    auto begun = std::chrono::steady_clock::now();
    if (took) dataset = TRY(latest_unless_dropped(dataset));
    if (order == WriteOrder::NextVersion && ++attempts > 2) {
      dataset = TRY(await_next_version(dataset, *took));
      begun = std::chrono::steady_clock::now();
    }
    auto made = write(std::as_const(dataset));
    took = std::chrono::steady_clock::now() - begun;
    if (!made && was_cleaned_up(dataset, made.error()))
      return std::unexpected(made.error().as(kRetryableCommitConflict));
    return made;
  });
}

}  // namespace tamber
