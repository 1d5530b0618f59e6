/*
 * Wraps the system calls for local files, turning errno into store errors with file_error().
 * ReadableFile::open() fixes size and stamp from the opened descriptor, and reads then go by
 * position, so threads can share one file. A caller can try read_cached() first and fetch what it
 * lacks with read(). Descriptor and TemporaryDirectory release what they own in their destructors.
 */
#include "platform/store/file.h"

#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "platform/base/environment.h"
#include "platform/base/hash.h"
#include "platform/store/client.h"

namespace tamber::platform {

Error file_error(const StorePath& path, std::string_view tried, int code, std::source_location where) {
  // Null for a number the C library does not know.
  const char* description = strerrordesc_np(code);
  std::string message = std::string(tried) + ": " + (description ? description : "unknown error");
  // ENOTDIR means that a parent in the path is a file, so nothing can exist below it.
  const ErrorKind& kind = code == ENOENT || code == ENOTDIR                  ? kObjectNotFound
                          : code == EEXIST                                   ? kObjectExists
                          : code == EACCES || code == EPERM || code == EROFS ? kPermissionDenied
                                                                             : kStoreError;
  return Error(kind, file_name(path), std::move(message), where);
}

static uint64_t stamp_of(const struct stat& info) {
  // The time of the last change (ctime): a backup may restore the time of the last write.
  uint64_t changed = static_cast<uint64_t>(info.st_ctim.tv_sec) * 1'000'000'000 + info.st_ctim.tv_nsec;
  // The inode number tells apart two files that were changed at the same moment.
  return Hasher().combine(changed, info.st_ino);
}

std::optional<uint64_t> file_stamp(const StorePath& path) {
  struct stat info;
  // Any failure of stat() gives nullopt, not only a missing file.
  if (::stat(file_name(path).c_str(), &info) != 0) return std::nullopt;
  return stamp_of(info);
}

Descriptor::~Descriptor() {
  // A descriptor that was moved from holds -1 and must not close anything.
  if (fd_ >= 0) ::close(fd_);
}

Result<ReadableFile> ReadableFile::open(const StorePath& path) {
  // O_NONBLOCK, because opening a named pipe would otherwise block until somebody writes to it.
  Descriptor file(::open(file_name(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (!file) return std::unexpected(file_error(path, "opening", errno));
  struct stat info;
  // Asks the descriptor, not the path: size and stamp then belong to the opened file even if
  // another one takes its name meanwhile.
  if (::fstat(file.get(), &info) != 0) return std::unexpected(file_error(path, "reading the size", errno));
  // Directories and pipes can be opened for reading as well, and are turned away here.
  if (!S_ISREG(info.st_mode)) return fail(kStoreError, file_name(path), "this is not a regular file");
  return ReadableFile(path, std::move(file), static_cast<uint64_t>(info.st_size), stamp_of(info));
}

Result<> ReadableFile::read(uint64_t offset, std::span<uint8_t> into) const {
  size_t done = 0;
  while (done < into.size()) {
    // pread() may return less than asked. If 60 of 100 bytes arrive, the next round asks for 40
    // from offset + 60. It does not move a shared file position, which lets threads read at once.
    ssize_t count = ::pread(file_.get(), into.data() + done, into.size() - done, static_cast<off_t>(offset + done));
    if (count > 0) {
      done += static_cast<size_t>(count);
    } else if (count == 0) {
      // The end of the file came first: the range reaches past it, or the file has shrunk since it
      // was opened.
      return fail(kStoreError, file_name(path_),
                  "failed to fill whole buffer. Expected " + std::to_string(into.size()) + " bytes, got " +
                      std::to_string(done));
    } else if (errno != EINTR) {
      return std::unexpected(file_error(path_, "reading", errno));
    }
  }
  return {};
}

size_t ReadableFile::read_cached(uint64_t offset, std::span<uint8_t> into) const {
  size_t done = 0;
  while (done < into.size()) {
    iovec rest{into.data() + done, into.size() - done};
    ssize_t count = ::preadv2(file_.get(), &rest, 1, static_cast<off_t>(offset + done), RWF_NOWAIT);
    // Stops at the end of the file, at data not in the cache, and at any error. What was read
    // before still counts.
    if (count <= 0) break;
    done += static_cast<size_t>(count);
  }
  return done;
}

Result<TemporaryDirectory> TemporaryDirectory::create(std::string parent) {
  if (parent.empty()) parent = temporary_directory();
  std::string name = parent + "/.tmpXXXXXX";
  // mkdtemp() replaces the six X in place, so `name` holds the real path afterwards.
  if (!::mkdtemp(name.data()))
    return fail(kSystem, parent, std::string("creating a temporary folder: ") + strerrordesc_np(errno));
  return TemporaryDirectory(TRY(path_of_file(name)));
}

TemporaryDirectory::~TemporaryDirectory() {
  // The root marks an object that was moved from. Without this check, its destructor would delete
  // the whole file system.
  if (path_.is_root()) return;
  // remove_all() allocates memory, and may be called because there is none.
  (void)catching([&] {
    // With an error code the call does not throw on file system errors; what cannot be deleted
    // stays behind.
    std::error_code ignored;
    std::filesystem::remove_all(file_name(path_), ignored);
    return Result<>();
  });
}

}  // namespace tamber::platform
