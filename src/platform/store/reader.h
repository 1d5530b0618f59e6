// Reading one object.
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

// An open object of known size. Any number of threads may read at once. ObjectStore::open makes them.
class Reader {
 public:
  Reader(StorePath path, uint64_t size, uint64_t block_size)
      : path_(std::move(path)), size_(size), block_size_(block_size) {}
  virtual ~Reader() = default;

  const StorePath& path() const { return path_; }
  uint64_t size() const { return size_; }
  // What a single request should ask for at least.
  uint64_t block_size() const { return block_size_; }

  // Exactly these bytes, or an error. Their address equals their offset in the object modulo 64, so whatever the file
  // format aligned is aligned in memory.
  Result<Buffer> read(ByteRange range) const;
  Result<Buffer> read_all() const { return read({0, size_}); }

  // Fills memory of the caller's.
  virtual Result<> read_into(uint64_t offset, std::span<uint8_t> into) const = 0;

  // Takes what needs no waiting, because it lies in the system's page cache; returns how many bytes, from the start,
  // that was. Safe on compute threads.
  virtual size_t read_cached(uint64_t offset, std::span<uint8_t> into) const = 0;

  // The whole object, when the reader has it in memory.
  virtual const Buffer* resident() const { return nullptr; }

  // An error unless the range lies inside the object: sizes that come from a file are not to be trusted, and memory is
  // reserved only for what is there.
  Result<> check(ByteRange range) const;

 private:
  StorePath path_;
  uint64_t size_;
  uint64_t block_size_;
};

using ReaderPtr = std::shared_ptr<const Reader>;

// An object whose bytes are at hand.
ReaderPtr reader_of(StorePath path, Buffer bytes, uint64_t block_size);

}  // namespace tamber::platform
