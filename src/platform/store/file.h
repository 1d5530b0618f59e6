// Local files and file descriptors, for code that doesn't go through a store.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "platform/base/error.h"
#include "platform/store/path.h"

namespace tamber::platform {

// Converts errno (`code`) of a failed system call to an error; `tried` says what was attempted.
Error file_error(const StorePath& path, std::string_view tried, int code,
                 std::source_location where = std::source_location::current());

// Differs after a file was changed, or replaced by another one of its name. nullopt if there is none.
std::optional<uint64_t> file_stamp(const StorePath& path);

// RAII owner of a file descriptor.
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

// A file open for reading. Thread-safe. Stays readable after it is removed.
class ReadableFile {
 public:
  static Result<ReadableFile> open(const StorePath& path);

  const StorePath& path() const { return path_; }
  // The size when the file was opened.
  uint64_t size() const { return size_; }
  uint64_t stamp() const { return stamp_; }  // file_stamp() at that time

  // Fills `into` with the bytes from `offset` on, or fails.
  Result<> read(uint64_t offset, std::span<uint8_t> into) const;

  // Non-blocking: reads only what is in the page cache (RWF_NOWAIT), and returns how many bytes, from the start, it
  // got. Never fails: errors show up in read().
  size_t read_cached(uint64_t offset, std::span<uint8_t> into) const;

 private:
  ReadableFile(StorePath path, Descriptor file, uint64_t size, uint64_t stamp)
      : path_(std::move(path)), file_(std::move(file)), size_(size), stamp_(stamp) {}

  StorePath path_;
  Descriptor file_;
  uint64_t size_;
  uint64_t stamp_;
};

// A new directory (".tmp" + 6 characters) that only this user can open. The destructor removes it with its contents.
class TemporaryDirectory {
 public:
  // Creates it in `parent`, or in the system's temporary directory if that is empty.
  static Result<TemporaryDirectory> create(std::string parent = {});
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
