// Automatic cleanup of old versions after commits, as the table's settings configure it.
#pragma once

#include <chrono>

#include "tamber/dataset/dataset.h"

namespace tamber {

// Keys of the settings: clean up after every so many versions, and remove those that are older than this.
inline constexpr std::string_view kCleanupInterval = "tamber.auto_cleanup.interval";
inline constexpr std::string_view kCleanupOlderThan = "tamber.auto_cleanup.older_than";

// Whether a cleanup is due after this version, just published. Returns the age above which versions are removed, or
// nullopt. kCleanup if the settings can't be parsed.
Result<std::optional<std::chrono::nanoseconds>> cleanup_due(const Manifest& published);

// Called after each commit: cleans up if that is due. Keeps the version `before` the published one, because others are
// still reading it. Errors are only logged.
void clean_up_after_commit(const Dataset& before, const Manifest& published);

}  // namespace tamber
