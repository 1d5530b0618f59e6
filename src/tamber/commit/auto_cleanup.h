// Old versions that leave by themselves, as a table's settings ask for it.
#pragma once

#include <chrono>

#include "tamber/dataset/dataset.h"

namespace tamber {

// A setting's keys: every how many versions to clean up, and how old versions must be to go.
inline constexpr std::string_view kCleanupInterval = "tamber.auto_cleanup.interval";
inline constexpr std::string_view kCleanupOlderThan = "tamber.auto_cleanup.older_than";

// The age from which versions go when this one, just published, is the one that cleans up; else nothing. kCleanup for
// settings that can't be read.
Result<std::optional<std::chrono::nanoseconds>> cleanup_due(const Manifest& published);

// After each commit: does what the settings of the new version ask for. The version `before` it stays, since others
// still read that. A failure is logged and changes nothing.
void clean_up_after_commit(const Dataset& before, const Manifest& published);

}  // namespace tamber
