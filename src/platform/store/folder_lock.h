// Locks between processes (flock) on local folders, and a check whether a folder has changed.
#pragma once

#include <chrono>
#include <optional>

#include "platform/store/file.h"

namespace tamber::platform {

// A folder that may be locked. Unlocks it before closing it: a process that was forked meanwhile has a copy of the
// descriptor, which would keep the lock.
class LockableFolder : public Descriptor {
 public:
  using Descriptor::Descriptor;
  LockableFolder(LockableFolder&&) = default;
  LockableFolder& operator=(LockableFolder&&) = default;
  ~LockableFolder();
};

// Shared or exclusive lock on a folder. Released by the destructor, and by the system if the process is killed.
class FolderLock {
 public:
  // Shared lock. Waits for an exclusive lock to be released, but only for some seconds, since its process may be
  // suspended: kTimedOut. On file systems without locks it succeeds without locking.
  static Result<FolderLock> lock_shared(const StorePath& folder);
  // Exclusive lock. New shared locks wait while this one waits; kTimedOut if existing ones are held for longer than
  // `timeout`. nullopt on file systems without locks.
  static Result<std::optional<FolderLock>> lock_exclusive(const StorePath& folder, std::chrono::milliseconds timeout);

  // Removes a file from the locked folder, even if another folder has taken its name since.
  Result<> remove(std::string_view name) const;
  // Syncs the folder (fsync), so that removals survive a power failure.
  Result<> sync() const;
  // How long ago an entry was last added or removed, at least. 0 if that is not known.
  std::chrono::nanoseconds unchanged_for() const;

 private:
  FolderLock(StorePath path, LockableFolder folder) : path_(std::move(path)), folder_(std::move(folder)) {}

  StorePath path_;
  LockableFolder folder_;
};

// Advisory lock for taking turns, independent of FolderLock: exclusive while the descriptor is kept. nullopt when
// others hold it until `last`, and at once if the folder is missing or its file system has no locks. Polls sixteen
// times, so waiting processes get it in no particular order.
std::optional<LockableFolder> take_turn(const StorePath& folder, std::chrono::steady_clock::time_point last);

// Modification time of a folder in nanoseconds: changes when an entry is added or removed. nullopt if the folder is
// missing, or if the times of its file system are too coarse or too old to detect changes.
std::optional<int64_t> last_change(const StorePath& folder);

}  // namespace tamber::platform
