// Removing old versions, and every file that nothing needs any longer.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

struct CleanupOptions {
  // What a version's age must exceed. A negative age reaches into the future.
  std::chrono::seconds older_than = std::chrono::days(7);
  // Also removes files that no version names and that are younger than a week. They may be those of a write that still
  // runs, here or elsewhere, which would be lost.
  bool delete_unverified = false;
  // Whether a tag on a version that would go makes all fail; else the version just stays.
  bool error_if_tagged_old_versions = true;
  // Also removes old detached versions, which nothing else ever does: only who knows their numbers can say whether they
  // are still needed.
  bool delete_detached = false;
  // How long other writers may be kept from publishing until those that are about to have done so.
  std::chrono::milliseconds patience = std::chrono::seconds(5);
};

struct RemovalStats {
  uint64_t bytes_removed = 0;
  uint64_t old_versions = 0;
};

// Versions from this one on stay, and so do tagged ones and, unless asked for, detached ones. Other writers, readers of
// what stays, and other cleanups may go on meanwhile; killed at any moment, this leaves every version whole that it
// leaves. kCleanup, with nothing removed: see the options.
Result<RemovalStats> cleanup_old_versions(const Dataset& dataset, const CleanupOptions& options = {});

// How many versions there are up to this one, and how many of them would go. Looks at names and at few versions, since
// they were made one after the other.
struct VersionCount {
  uint64_t all = 0, old = 0;
};
Result<VersionCount> count_versions(const Dataset& dataset, std::chrono::seconds older_than);

}  // namespace tamber
