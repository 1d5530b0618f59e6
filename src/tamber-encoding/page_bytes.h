// Reads the bytes that decoding one batch needs: from the page cache without blocking, the rest in one go.
#pragma once

#include <atomic>
#include <deque>
#include <map>

#include "platform/arrow/array.h"
#include "platform/runtime/once.h"
#include "tamber-io/scheduler.h"

namespace tamber {

// A small cache for parts of pages that are expensive to decode and needed by several batches: decompressed buffers and
// dictionaries. Keeps the latest three of each column, since reads go forwards. Any thread may use it.
template <class T>
class PageParts {
 public:
  struct Part : Once<T> {
    std::atomic<uint64_t> rows = 0;  // rows that needed this part so far; only dictionaries count them
  };
  using Slot = std::shared_ptr<Part>;

  // `part` is the key within the column: the address of the part's description, which must outlive this object.
  Slot slot(uint32_t column, const void* part) {
    std::lock_guard lock(mutex_);
    auto& slots = columns_[column];
    for (auto& [key, slot] : slots)
      if (key == part) return slot;
    if (slots.size() == kMost) slots.pop_front();
    return slots.emplace_back(part, std::make_shared<Part>()).second;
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

// Lets decoders be written as if all bytes were in memory. get() returns bytes that the page cache has, and notes those
// that are missing. The decoder then returns null, the caller waits in fetch(), and decoding is repeated with the bytes
// in memory. Columns whose reads depend on each other, such as text (offsets first), are repeated once more. Used by
// one thread.
class PageBytes {
 public:
  PageBytes(FileScheduler file, uint64_t priority, SharedParts& shared)
      : file_(std::move(file)), priority_(priority), shared_(shared) {}

  // One buffer for each range; nullopt if bytes are missing.
  std::optional<std::vector<Buffer>> get(std::span<const ByteRange> ranges);
  // The ranges concatenated into one buffer; nullopt if bytes are missing.
  std::optional<Buffer> get_joined(std::span<const ByteRange> ranges);
  // The same for decoders that only pass the buffer on: it may be filled later, in complete(). Neighbouring ranges of
  // different columns are then read together.
  std::optional<Buffer> join_later(std::vector<ByteRange> ranges);

  // Fills the buffers of join_later(). Returns false if bytes are missing: call fetch() and decode again.
  bool complete();
  // Reads all missing bytes; blocks.
  Result<> fetch();

  SharedParts& shared() { return shared_; }
  uint64_t file_size() const { return file_.size(); }
  // Reading so many bytes takes about as long as reading one.
  uint64_t block_size() const { return file_.reader()->block_size(); }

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
