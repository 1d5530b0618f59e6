// Random access to the bytes of one object.
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "platform/arrow/buffer.h"
#include "platform/store/path.h"

namespace tamber::platform {

// Bytes [begin, end) of an object.
struct ByteRange {
  uint64_t begin = 0;
  uint64_t end = 0;
  uint64_t size() const { return end > begin ? end - begin : 0; }
  auto operator<=>(const ByteRange&) const = default;
};

// An open object of known size. Thread-safe. Created by ObjectStore::open.
class Reader {
 public:
  Reader(StorePath path, uint64_t size, uint64_t block_size, uint64_t stamp = 0)
      : path_(std::move(path)), size_(size), block_size_(block_size), stamp_(stamp) {}
  virtual ~Reader() = default;

  const StorePath& path() const { return path_; }
  uint64_t size() const { return size_; }
  // Requests should not be smaller than this.
  uint64_t block_size() const { return block_size_; }
  // Of a local file: its file_stamp() when it was opened. Otherwise 0.
  uint64_t stamp() const { return stamp_; }

  // Reads exactly this range, or fails. The buffer's address equals the offset in the object modulo 64, so data that is
  // aligned in the file is aligned in memory.
  Result<Buffer> read(ByteRange range) const;
  Result<Buffer> read_all() const { return read({0, size_}); }

  // Fills the caller's memory: all of it, or an error.
  virtual Result<> read_into(uint64_t offset, std::span<uint8_t> into) const = 0;

  // Non-blocking read from the page cache. Returns how many bytes, from the start, it got. Safe on compute threads.
  virtual size_t read_cached(uint64_t offset, std::span<uint8_t> into) const = 0;

  // The whole object if it is in memory; otherwise null.
  virtual const Buffer* resident() const { return nullptr; }

  // From now on keeps nothing in memory that was read: see remembering().
  virtual void forget() const {}

  // Bounds check. Ranges that come from a file are untrusted, so check them before allocating memory.
  Result<> check(ByteRange range) const;

 private:
  StorePath path_;
  uint64_t size_;
  uint64_t block_size_;
  uint64_t stamp_;
};

using ReaderPtr = std::shared_ptr<const Reader>;

// A reader that keeps in memory what it has read, in blocks.
ReaderPtr remembering(ReaderPtr reader);

// A reader for bytes in memory.
ReaderPtr reader_of(StorePath path, Buffer bytes, uint64_t block_size);

}  // namespace tamber::platform
