#include "platform/store/folder_lock.h"

#include <errno.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include "platform/runtime/stop.h"

namespace tamber::platform {
namespace {

using Clock = std::chrono::steady_clock;

enum class Taken { Yes, Busy, NoLocksHere };

Result<LockableFolder> open_folder(const StorePath& path) {
  LockableFolder folder(::open(file_name(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!folder) return std::unexpected(file_error(path, "opening the directory", errno));
  return folder;
}

Result<Taken> take(const Descriptor& folder, int kind, Clock::time_point last) {
  while (::flock(folder.get(), kind | LOCK_NB) != 0) {
    if (errno == EINTR) continue;
    if (errno != EWOULDBLOCK) return Taken::NoLocksHere;
    if (Clock::now() >= last) return Taken::Busy;
    TRY(pause(std::chrono::milliseconds(1)));
  }
  return Taken::Yes;
}

std::unexpected<Error> still_held(const StorePath& path) {
  return fail(kTimedOut, "others don't let go of " + file_name(path));
}

}  // namespace

LockableFolder::~LockableFolder() {
  if (*this) ::flock(get(), LOCK_UN);
}

// Writer-preferring lock: readers briefly take the parent's lock, so a waiting writer can keep new readers out.

Result<FolderLock> FolderLock::lock_shared(const StorePath& path) {
  auto last = Clock::now() + std::chrono::seconds(10);
  LockableFolder gate = TRY(open_folder(path.parent())), folder = TRY(open_folder(path));
  for (const Descriptor* one : {&gate, &folder})
    if (TRY(take(*one, LOCK_SH, last)) == Taken::Busy) return still_held(path);
  return FolderLock(path, std::move(folder));
}

Result<std::optional<FolderLock>> FolderLock::lock_exclusive(const StorePath& path, std::chrono::milliseconds timeout) {
  auto last = Clock::now() + timeout;
  LockableFolder gate = TRY(open_folder(path.parent())), folder = TRY(open_folder(path));
  for (const Descriptor* one : {&gate, &folder}) {
    Taken taken = TRY(take(*one, LOCK_EX, last));
    if (taken == Taken::NoLocksHere) return std::nullopt;
    if (taken == Taken::Busy) return still_held(path);
  }
  return FolderLock(path, std::move(folder));
}

Result<> FolderLock::remove(std::string_view name) const {
  if (::unlinkat(folder_.get(), std::string(name).c_str(), 0) == 0) return {};
  return std::unexpected(file_error(path_.child(name), "removing", errno));
}

Result<> FolderLock::sync() const {
  // Some file systems don't support fsync of directories.
  if (::fsync(folder_.get()) == 0 || errno == EINVAL) return {};
  return std::unexpected(file_error(path_, "syncing the directory", errno));
}

std::chrono::nanoseconds FolderLock::unchanged_for() const {
  // The file system's clock may be that of another machine. So set the access time: then ctime is the time now.
  // Programs that restore files can set mtime, but not ctime.
  constexpr timespec only_access[] = {{.tv_sec = 0, .tv_nsec = UTIME_NOW}, {.tv_sec = 0, .tv_nsec = UTIME_OMIT}};
  struct stat before, now;
  if (!last_change(path_) || ::fstat(folder_.get(), &before) != 0 || ::futimens(folder_.get(), only_access) != 0 ||
      ::fstat(folder_.get(), &now) != 0)
    return {};
  std::chrono::nanoseconds time = std::chrono::seconds(now.st_ctim.tv_sec - before.st_ctim.tv_sec) +
                                  std::chrono::nanoseconds(now.st_ctim.tv_nsec - before.st_ctim.tv_nsec);
  return std::max(time, std::chrono::nanoseconds(0));  // the clock may have been set back
}

std::optional<LockableFolder> take_turn(const StorePath& path, Clock::time_point last) {
  auto folder = open_folder(path);
  if (!folder) return std::nullopt;
  for (const auto time = (last - Clock::now()) / 16;;) {
    if (::flock(folder->get(), LOCK_EX | LOCK_NB) == 0) return *std::move(folder);
    bool busy = errno == EWOULDBLOCK || errno == EINTR;
    if (!busy || Clock::now() >= last || !pause(time)) return std::nullopt;
  }
}

std::optional<int64_t> last_change(const StorePath& folder) {
  // Only local file systems: others may return cached times that are a minute old.
  constexpr unsigned kXfs = 0x58465342, kZfs = 0x2fc12fc1;
  constexpr unsigned reliable[] = {EXT4_SUPER_MAGIC,     kXfs, kZfs, BTRFS_SUPER_MAGIC, F2FS_SUPER_MAGIC, TMPFS_MAGIC,
                                   OVERLAYFS_SUPER_MAGIC};
  struct statfs system;
  struct stat info;
  if (::statfs(file_name(folder).c_str(), &system) != 0 || ::stat(file_name(folder).c_str(), &info) != 0 ||
      !std::ranges::count(reliable, static_cast<unsigned>(system.f_type)))
    return std::nullopt;
  // ext2, ext3 and small inodes of ext4 store whole seconds, too coarse to detect changes.
  if (info.st_mtim.tv_nsec == 0) return std::nullopt;
  return info.st_mtim.tv_sec * 1'000'000'000 + info.st_mtim.tv_nsec;
}

}  // namespace tamber::platform
