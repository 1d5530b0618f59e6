// Cleanup (garbage collection, vacuum): removes old versions, and files that no version refers to.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

struct CleanupOptions {
  // Versions older than this are removed. A negative age reaches into the future.
  std::chrono::seconds older_than = std::chrono::days(7);
  // Also removes unreferenced files that are younger than a week. Unsafe while anybody writes: they may belong to a
  // write that is not committed yet.
  bool delete_unverified = false;
  // Whether to fail, before anything is removed, if an old version is tagged. Otherwise tagged versions are kept.
  bool error_if_tagged_old_versions = true;
  // Also removes old detached versions. Nothing else ever removes them: only their creators know whether they are still
  // needed.
  bool delete_detached = false;
  // How long to wait for running commits to finish. New commits wait meanwhile.
  std::chrono::milliseconds patience = std::chrono::seconds(5);
};

struct RemovalStats {
  uint64_t bytes_removed = 0;
  uint64_t old_versions = 0;
};

// Keeps this version and all newer ones, tagged versions and, by default, detached ones. Safe beside writers, other
// cleanups and readers of the versions that are kept. If the process is killed at any moment, all versions that are
// left are complete. kCleanup if an old version is tagged (see the options).
Result<RemovalStats> cleanup_old_versions(const Dataset& dataset, const CleanupOptions& options = {});

// Counts the versions up to this one, and those of them that are older than `older_than`. Reads only a few manifests
// (binary search), because timestamps ascend.
struct VersionCount {
  uint64_t all = 0, old = 0;
};
Result<VersionCount> count_versions(const Dataset& dataset, std::chrono::seconds older_than);

}  // namespace tamber
