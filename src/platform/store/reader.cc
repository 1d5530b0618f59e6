#include "platform/store/reader.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "platform/store/client.h"

namespace tamber::platform {
namespace {

class RememberingReader final : public Reader {
 public:
  explicit RememberingReader(ReaderPtr reader)
      : Reader(reader->path(), reader->size(), reader->block_size()),
        reader_(std::move(reader)),
        blocks_((size() + kBlock - 1) / kBlock) {}

  Result<> read_into(uint64_t offset, std::span<uint8_t> into) const override {
    size_t known = read_cached(offset, into);
    if (known == into.size()) return {};
    if (has_forgotten()) return reader_->read_into(offset + known, into.subspan(known));
    uint64_t begin = offset + known, first = begin / kBlock * kBlock;
    uint64_t end = std::min(size(), (offset + into.size() + kBlock - 1) / kBlock * kBlock);
    Buffer bytes = TRY(reader_->read({first, end}));
    std::memcpy(into.data() + known, bytes.data() + (begin - first), into.size() - known);
    std::lock_guard lock(mutex_);
    if (blocks_.empty()) return {};
    auto blocks = std::span(blocks_).subspan(first / kBlock, (end - first + kBlock - 1) / kBlock);
    // Each slice keeps all of the bytes in memory.
    bool all_new = std::ranges::all_of(blocks, &Buffer::empty);
    for (uint64_t i = 0; i < blocks.size(); ++i) {
      Buffer block = bytes.slice(i * kBlock, std::min(kBlock, bytes.size() - i * kBlock));
      if (blocks[i].empty()) blocks[i] = all_new ? std::move(block) : Buffer::copy_of(block.bytes());
    }
    return {};
  }

  size_t read_cached(uint64_t offset, std::span<uint8_t> into) const override {
    size_t done = 0;
    while (done < into.size()) {
      uint64_t at = offset + done;
      std::unique_lock lock(mutex_);
      Buffer block = blocks_.empty() ? Buffer() : blocks_[at / kBlock];
      lock.unlock();
      if (block.empty()) break;
      size_t count = std::min<size_t>(into.size() - done, block.size() - at % kBlock);
      std::memcpy(into.data() + done, block.data() + at % kBlock, count);
      done += count;
    }
    return done;
  }

  void forget() const override {
    std::vector<Buffer> blocks;  // destroyed after the lock is released
    std::lock_guard lock(mutex_);
    blocks_.swap(blocks);
  }

 private:
  bool has_forgotten() const {
    std::lock_guard lock(mutex_);
    return blocks_.empty();
  }

  static constexpr uint64_t kBlock = 16 << 10;  // small, since a query may want single rows that lie far apart
  const ReaderPtr reader_;
  mutable std::mutex mutex_;
  mutable std::vector<Buffer> blocks_;  // empty: not read yet. None after forget().
};

}  // namespace

ReaderPtr remembering(ReaderPtr reader) { return std::make_shared<const RememberingReader>(std::move(reader)); }

Result<> Reader::check(ByteRange range) const {
  if (range.begin <= range.end && range.end <= size_) return {};
  return fail(kStoreError, path_.text(),
              "Invalid range " + std::to_string(range.begin) + ".." + std::to_string(range.end) +
                  " for object of size " + std::to_string(size_) + " bytes");
}

Result<Buffer> Reader::read(ByteRange range) const {
  TRY(check(range));
  if (auto* whole = resident()) return whole->slice(range.begin, range.size());
  MutableBuffer bytes(range.size(), range.begin % 64);
  TRY(read_into(range.begin, {bytes.data(), bytes.size()}));
  return std::move(bytes).freeze();
}

}  // namespace tamber::platform
