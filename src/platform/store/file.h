// Local files, for those who read them directly.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "platform/base/error.h"
#include "platform/store/path.h"

namespace tamber::platform {

// A system call that failed on a file, as an error: what was tried, and `code`, its errno.
Error file_error(const StorePath& path, std::string_view tried, int code,
                 std::source_location where = std::source_location::current());

// An open file descriptor; closed by its owner's end.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int fd) : fd_(fd) {}
  Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~Descriptor();

  int get() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }

 private:
  int fd_ = -1;
};

// A file open for reading, from any number of threads at once. Stays readable when it is removed meanwhile.
class ReadableFile {
 public:
  static Result<ReadableFile> open(const StorePath& path);

  const StorePath& path() const { return path_; }
  // As it was when the file was opened.
  uint64_t size() const { return size_; }

  // Fills `into` with the bytes from `offset` on, or fails.
  Result<> read(uint64_t offset, std::span<uint8_t> into) const;

  // The same without ever waiting for the device: takes what the system has in memory and returns how many bytes, from
  // the start, that was. Never fails; what is wrong shows in read().
  size_t read_cached(uint64_t offset, std::span<uint8_t> into) const;

 private:
  ReadableFile(StorePath path, Descriptor file, uint64_t size)
      : path_(std::move(path)), file_(std::move(file)), size_(size) {}

  StorePath path_;
  Descriptor file_;
  uint64_t size_;
};

// A new directory ".tmp" + 6 characters in the system's place for temporary files; removed with all it holds when this
// object goes.
class TemporaryDirectory {
 public:
  static Result<TemporaryDirectory> create();
  TemporaryDirectory(TemporaryDirectory&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  TemporaryDirectory& operator=(TemporaryDirectory&& other) noexcept {
    std::swap(path_, other.path_);
    return *this;
  }
  ~TemporaryDirectory();

  const StorePath& path() const { return path_; }

 private:
  explicit TemporaryDirectory(StorePath path) : path_(std::move(path)) {}

  StorePath path_;
};

}  // namespace tamber::platform
