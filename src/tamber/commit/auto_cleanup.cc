#include "tamber/commit/auto_cleanup.h"

#include <fmt/format.h>

#include "platform/base/log.h"
#include "tamber-core/duration.h"
#include "tamber-core/number.h"
#include "tamber/commit/cleanup.h"

namespace tamber {
namespace {

Result<std::optional<RemovalStats>> clean_up(const Dataset& before, const Manifest& published) {
  auto age = TRY(cleanup_due(published));
  if (!age) return std::nullopt;
  CleanupOptions options{.older_than = std::chrono::ceil<std::chrono::seconds>(*age),
                         .error_if_tagged_old_versions = false,
                         .patience = std::chrono::milliseconds(200)};
  auto versions = TRY(count_versions(before, options.older_than));
  // A cleanup reads every manifest. If there are many, it waits until enough of them can be removed, so that the
  // amortised cost for a write is a few manifests.
  bool worthwhile = versions.old * 10 >= versions.all || versions.all < 1000;
  if (versions.old == 0 || !worthwhile) return RemovalStats();
  return TRY(cleanup_old_versions(before, options));
}

}  // namespace

Result<std::optional<std::chrono::nanoseconds>> cleanup_due(const Manifest& published) {
  auto older_than = published.config.find(kCleanupOlderThan);
  auto interval = published.config.find(kCleanupInterval);
  if (older_than == published.config.end() || interval == published.config.end()) return std::nullopt;
  auto age = parse_duration(older_than->second);
  if (!age)
    return fail(kCleanup, fmt::format("Error encountered while parsing {} as duration: {}", kCleanupOlderThan,
                                      age.error().message()));
  auto every = parse_number<uint64_t>(interval->second);
  if (!every)
    return fail(kCleanup, fmt::format("Error encountered while parsing {} as u64: {}", kCleanupInterval,
                                      every.error().message()));
  if (*every == 0 || published.version % *every != 0) return std::nullopt;
  return *age;
}

void clean_up_after_commit(const Dataset& before, const Manifest& published) {
  auto done = clean_up(before, published);
  if (!done)
    log(LogLevel::Error, log_target::kCommitRepairs, "Error encountered during auto_cleanup_hook: {}",
        done.error().display());
  else if (*done)
    log(LogLevel::Info, log_target::kCommitRepairs,
        "Auto cleanup triggered: RemovalStats {{ bytes_removed: {}, old_versions: {} }}", (*done)->bytes_removed,
        (*done)->old_versions);
}

}  // namespace tamber
