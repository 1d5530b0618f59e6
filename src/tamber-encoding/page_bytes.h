// The bytes that decoding one batch needs.
#pragma once

#include <deque>
#include <map>

#include "platform/arrow/array.h"
#include "platform/runtime/once.h"
#include "tamber-io/scheduler.h"

namespace tamber {

// What is costly to make of a page and of use to more than one batch: unpacked bytes and dictionaries. Of each column
// only the last ones are kept, since reads go forwards. Any thread may use it.
template <class T>
class PageParts {
 public:
  using Slot = std::shared_ptr<Once<T>>;

  // `part` tells the parts of a column apart: the address of its description, which must outlive this.
  Slot slot(uint32_t column, const void* part) {
    std::lock_guard lock(mutex_);
    auto& slots = columns_[column];
    for (auto& [key, slot] : slots)
      if (key == part) return slot;
    if (slots.size() == kMost) slots.pop_front();
    return slots.emplace_back(part, std::make_shared<Once<T>>()).second;
  }

 private:
  static constexpr size_t kMost = 3;
  std::mutex mutex_;
  std::map<uint32_t, std::deque<std::pair<const void*, Slot>>> columns_;
};

struct SharedParts {
  PageParts<Buffer> unpacked;
  PageParts<ArrayPtr> dictionaries;
};

// Lets decoding be written as if all bytes were there: get() gives them when the page cache has them, and otherwise
// notes what is missing. The decoder then gives up, somebody who may wait calls fetch(), and decoding starts again,
// with what was missing at hand. Columns that need one read after the other, as text does, simply go round once more.
class PageBytes {
 public:
  PageBytes(FileScheduler file, uint64_t priority, SharedParts& shared)
      : file_(std::move(file)), priority_(priority), shared_(shared) {}

  // One buffer for each range; nothing when some must be waited for.
  std::optional<std::vector<Buffer>> get(std::span<const ByteRange> ranges);
  // The ranges one after the other as one buffer.
  std::optional<Buffer> get_joined(std::span<const ByteRange> ranges);
  // The same for a decoder that need not look at the bytes: they may come only when it is complete. Neighbours in the
  // file are read together then, whatever columns they belong to.
  std::optional<Buffer> join_later(std::vector<ByteRange> ranges);

  // Brings what was left for later. Whether nothing is missing.
  bool complete();
  Result<> fetch();

  SharedParts& shared() { return shared_; }
  uint64_t file_size() const { return file_.size(); }

 private:
  FileScheduler file_;
  uint64_t priority_;
  SharedParts& shared_;
  std::map<std::vector<ByteRange>, std::vector<Buffer>> fetched_;
  std::vector<std::vector<ByteRange>> missing_;
  struct Later {
    std::vector<ByteRange> ranges;
    Buffer promised;
    uint8_t* to;  // its bytes
  };
  std::vector<Later> later_;
};

}  // namespace tamber
