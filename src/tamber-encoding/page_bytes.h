// The bytes that decoding one batch needs.
#pragma once

#include <map>

#include "tamber-io/scheduler.h"

namespace tamber {

// Buffers of compressed pages, unpacked once for the batches of one read. Any thread may use it.
class UnpackedPages {
 public:
  Result<Buffer> get(uint64_t offset, const std::function<Result<Buffer>()>& unpack);

 private:
  static constexpr size_t kMostPages = 16;
  std::mutex mutex_;
  std::map<uint64_t, Buffer> pages_;  // by their place in the file; reads go forward, so the lowest leaves first
};

// Lets decoding be written as if all bytes were there: get() gives them when the page cache has them, and otherwise
// notes what is missing. The decoder then gives up, somebody who may wait calls fetch(), and decoding starts again,
// with what was missing at hand. Columns that need one read after the other, as text does, simply go round once more.
class PageBytes {
 public:
  PageBytes(FileScheduler file, uint64_t priority, std::shared_ptr<UnpackedPages> unpacked)
      : file_(std::move(file)), priority_(priority), unpacked_(std::move(unpacked)) {}

  // One buffer for each range; nothing when some must be waited for.
  std::optional<std::vector<Buffer>> get(std::span<const ByteRange> ranges);
  // The ranges one after the other as one buffer: without a copy when there is but one.
  std::optional<Buffer> get_joined(std::span<const ByteRange> ranges);

  bool complete() const { return missing_.empty(); }
  Result<> fetch();

  UnpackedPages& unpacked() { return *unpacked_; }

 private:
  FileScheduler file_;
  uint64_t priority_;
  std::shared_ptr<UnpackedPages> unpacked_;
  // What was asked for together, by its first and last byte and number of ranges: no two buffers share these.
  using Key = std::tuple<uint64_t, uint64_t, size_t>;
  std::map<Key, std::vector<Buffer>> fetched_;
  std::map<Key, std::vector<ByteRange>> missing_;
};

}  // namespace tamber
