/*
 * Writes batches as an Arrow IPC stream to an unnamed temporary file and reads them back. Writing
 * appends at the size counted so far, and reading starts at 0 once the stream has been ended; both
 * pass explicit offsets, so they don't disturb each other through a shared file position. The
 * descriptor closes when the last owner, the SpillFile or a stream from read(), is gone, and the
 * disk space goes with it.
 */
#include "platform/engine/spill.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "platform/base/environment.h"

namespace tamber::platform {

struct SpillFile::File {
  int fd;
  std::string directory;
  uint64_t size = 0;

  ~File() { ::close(fd); }
  // Reads errno, so call it before anything else can change it.
  std::unexpected<Error> failure(std::string_view what) const {
    return fail(kSystem, directory, fmt::format("{} a temporary file: {}", what, std::strerror(errno)));
  }
};

SpillFile::SpillFile(std::shared_ptr<File> file, ArrowSchemaPtr schema)
    : file_(std::move(file)), writer_(std::move(schema)) {}
SpillFile::SpillFile(SpillFile&&) noexcept = default;
SpillFile::~SpillFile() = default;

Result<SpillFile> SpillFile::create(const std::string& wanted, ArrowSchemaPtr schema) {
  std::string directory = wanted.empty() ? temporary_directory() : wanted;
  int fd = ::open(directory.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
  if (fd < 0) {
    // Not every file system supports O_TMPFILE.
    std::string name = directory + "/.tamber-spill-XXXXXX";
    // mkostemp() writes the real name into `name`, which unlink() then removes while the
    // descriptor keeps the file alive.
    fd = ::mkostemp(name.data(), O_CLOEXEC);
    if (fd >= 0) ::unlink(name.c_str());
  }
  // Not the number of a standard stream that the program has closed: what it prints would end up here.
  if (fd >= 0 && fd <= STDERR_FILENO) ::close(std::exchange(fd, ::fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1)));
  if (fd < 0) return fail(kSystem, directory, fmt::format("creating a temporary file: {}", std::strerror(errno)));
  return SpillFile(std::make_shared<File>(fd, std::move(directory)), std::move(schema));
}

Result<> SpillFile::append(const Buffer& bytes) {
  for (size_t done = 0; done < bytes.size();) {
    // A write may be partial; the loop goes on after the bytes that got through.
    ssize_t wrote = ::pwrite(file_->fd, bytes.data() + done, bytes.size() - done, file_->size);
    if (wrote < 0 && errno == EINTR) continue;
    if (wrote <= 0) return file_->failure("writing");
    done += wrote;
    file_->size += wrote;
  }
  return {};
}

Result<> SpillFile::write(const RecordBatch& batch) { return append(TRY(writer_.write(batch))); }

Result<BatchStreamPtr> SpillFile::read() {
  // The first call ends the stream. Batches written later would stand behind its end.
  if (!finished_) TRY(append(TRY(writer_.finish())));
  finished_ = true;
  // Each stream has a position of its own. At the end of the file it gets a shorter buffer, or an
  // empty one.
  return read_ipc_stream(
      [file = file_, position = uint64_t(0)](size_t size) mutable -> Result<Buffer> {
        MutableBuffer bytes(size);
        size_t done = 0;
        while (done < size) {
          ssize_t got = ::pread(file->fd, bytes.data() + done, size - done, position);
          if (got < 0 && errno == EINTR) continue;
          if (got < 0) return file->failure("reading");
          if (got == 0) break;
          done += got;
          position += got;
        }
        bytes.resize(done);
        return std::move(bytes).freeze();
      },
      {.check_text = false});
}

}  // namespace tamber::platform
