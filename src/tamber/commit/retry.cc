#include "tamber/commit/retry.h"

#include <fmt/format.h>

#include "platform/base/log.h"
#include "platform/base/random.h"

namespace tamber {

Result<Dataset> latest_unless_dropped(const Dataset& dataset) {
  auto latest = dataset.latest();
  // The same manifest: it was in its place just now. Saves a request.
  if (latest && latest->manifest() == dataset.manifest()) return latest;
  TRY(dataset.check_not_dropped());  // after the look, during which another table may have taken its place
  return latest;
}

Result<Dataset> await_next_version(const Dataset& newest, std::chrono::steady_clock::duration attempt) {
  using Clock = std::chrono::steady_clock;
  const auto patience = std::min<Clock::duration>(attempt * 3 / 2, std::chrono::seconds(1));
  const auto last = Clock::now() + patience;
  Dataset known = newest;
  bool waited = false;
  while (Clock::now() < last) {
    auto next = known.place()->versions.next(known.location());
    if (!next) {  // not there, or can't be read; then the write itself will say so
      waited = true;
      TRY(pause(patience / 48));
      continue;
    }
    if (!waited) {  // it may have been published long ago, and its writer be far ahead
      known = TRY(latest_unless_dropped(known));
      continue;
    }
    // Side by side: with one more round trip this writer would often be late again.
    const auto found = Clock::now();
    Task<> check(jobs(), [&] { return known.check_not_dropped(); });
    auto loaded = Dataset::load(known.place(), *next);
    TRY(check.wait());
    if (!loaded) return latest_unless_dropped(known);
    // In a longer time, another table may have taken this one's place after the check.
    if (Clock::now() - found > std::chrono::milliseconds(100)) TRY(known.check_not_dropped());
    return loaded;
  }
  return known;
}

bool was_cleaned_up(const Dataset& dataset, const Error& error) {
  if (!error.is(kNotFound)) return false;
  auto there = dataset.store()->exists(dataset.location().path);
  return there && !*there;
}

Stop WriteRetry::next_limit() const {
  return limits_.time && attempts_ > 0 ? Stop::within(*limits_.time - elapsed()) : Stop::current();
}

std::unexpected<Error> WriteRetry::out_of_time() const {
  return fail(kTooMuchWriteContention,
              fmt::format("Attempted {} times, but failed on retry_timeout of {:.3f} seconds.", conflicts_ + 1,
                          std::chrono::duration<float>(*limits_.time).count()));
}

Result<> WriteRetry::wait_after(const Error& failure) {
  uint32_t slots = 3 - std::min(taken_, 2u);
  if (attempts_++ == 0)
    slot_ = std::clamp<std::chrono::nanoseconds>(elapsed(), std::chrono::milliseconds(1), std::chrono::seconds(1));
  if (failure.is(kVersionTaken)) {
    ++taken_;
  } else {
    bool late = limits_.time && attempts_ > 1 && failure.is(kTimedOut) && elapsed() >= *limits_.time;
    if (late) return out_of_time();
    if (!failure.is(kRetryableCommitConflict) || (!limits_.conflicts && !limits_.time)) return std::unexpected(failure);
    if (conflicts_ == limits_.conflicts) {
      log_warning(log_target::kRetry, "The last of {} conflicts: {}", conflicts_ + 1, failure.display());
      if (limits_.time) return fail(kTooMuchWriteContention, fmt::format("Attempted {} retries.", conflicts_));
      return fail(kCommitConflict, failure.subject(),
                  fmt::format("Failed to commit the transaction after {} retries.", conflicts_));
    }
    if (limits_.time && elapsed() > *limits_.time) return out_of_time();
    // Growing pauses would let long losers starve where the next version is their signal. But dozens of writers at a
    // time would give up with short ones.
    uint32_t steady = conflicts_ < 15 ? 4 : 16;
    slots = order_ == WriteOrder::NextVersion ? steady : 4u << std::min(conflicts_, 3u);
    ++conflicts_;
  }
  if (order_ == WriteOrder::Queue) slot_ = std::chrono::milliseconds(1);
  CancellationScope limit(next_limit());
  auto waited = pause(random_below(slots) * slot_);
  if (!waited && limits_.time && elapsed() >= *limits_.time) return out_of_time();
  return waited;
}

}  // namespace tamber
