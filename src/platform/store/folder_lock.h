// Folders of the local file system that processes share: locks on them, and whether they changed.
#pragma once

#include <chrono>
#include <optional>

#include "platform/store/file.h"

namespace tamber::platform {

// Many may share a folder, or one has it alone. A lock goes with its object, and with a process that is killed.
class FolderLock {
 public:
  // Waits for whoever has the folder alone; but not for good, since that may be a process that was halted: kTimedOut.
  // Locks nothing where the file system knows no such locks.
  static Result<FolderLock> share(const StorePath& folder);
  // Nobody new gets a share while this waits. kTimedOut when those who have one keep it for longer than `patience`.
  // Nothing where the file system knows no such locks.
  static Result<std::optional<FolderLock>> alone(const StorePath& folder, std::chrono::milliseconds patience);

  // Removes a file from the folder as it was when it was locked, whatever has its name now.
  Result<> remove(std::string_view name) const;
  // What was removed stays removed after a power cut.
  Result<> sync() const;

 private:
  FolderLock(StorePath path, Descriptor folder) : path_(std::move(path)), folder_(std::move(folder)) {}

  StorePath path_;
  Descriptor folder_;
};

// Has a local folder for itself, apart from FolderLocks, as long as this is kept. For courtesy alone: nothing when
// others don't let go of it until `last`, and at once where there is no such folder or no such lock. Asks sixteen
// times, so those who wait get it in no certain order.
std::optional<Descriptor> take_turn(const StorePath& folder, std::chrono::steady_clock::time_point last);

// When a name last came into a local folder or left it, in nanoseconds as its file system counts. Nothing when the
// folder isn't there, or its file system's times are too coarse or too old to tell.
std::optional<int64_t> last_change(const StorePath& folder);

}  // namespace tamber::platform
