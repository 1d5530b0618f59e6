// A hash map from strings to numbers.
#pragma once

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace tamber {

// Open addressing, made for repeated lookups of the same words: each touches two places in memory.
class StringMap {
 public:
  static constexpr uint32_t kNew = UINT32_MAX;

  StringMap() : slots_(1024) {}

  // Returns the hash for find(), and prefetches its slot. Call it some words ahead to hide the memory latency.
  uint32_t prepare(std::string_view text) const {
    auto hash = static_cast<uint32_t>(std::hash<std::string_view>()(text));
    __builtin_prefetch(&slots_[hash & (slots_.size() - 1)]);
    return hash;
  }
  uint32_t& operator[](std::string_view text) { return find(text, prepare(text)); }
  // The number of a text; inserts it as kNew if it is missing. The reference is valid until the next call.
  uint32_t& find(std::string_view text, uint32_t hash) {
    size_t mask = slots_.size() - 1, i = hash & mask;
    for (; slots_[i].used; i = (i + 1) & mask)
      if (slots_[i].hash == hash && text_of(slots_[i]) == text) return slots_[i].number;
    if (2 * ++size_ > slots_.size()) {
      grow();
      mask = slots_.size() - 1;
      for (i = hash & mask; slots_[i].used;) i = (i + 1) & mask;
    }
    slots_[i] = {texts_.size(), static_cast<uint32_t>(text.size()), hash, kNew, true};
    texts_ += text;
    return slots_[i].number;
  }

  // Calls visit(text, number) for each entry, in no order.
  template <class Visit>
  void for_each(Visit&& visit) const {
    for (const auto& slot : slots_)
      if (slot.used) visit(text_of(slot), slot.number);
  }
  size_t size() const { return size_; }
  size_t memory() const { return slots_.size() * sizeof(Slot) + texts_.size(); }

 private:
  struct Slot {
    uint64_t offset;  // position of the text in `texts_`
    uint32_t length;
    uint32_t hash;
    uint32_t number;
    bool used = false;
  };

  std::string_view text_of(const Slot& slot) const { return {texts_.data() + slot.offset, slot.length}; }
  void grow() {
    std::vector<Slot> larger(2 * slots_.size());
    for (const auto& slot : slots_) {
      if (!slot.used) continue;
      size_t i = slot.hash & (larger.size() - 1);
      while (larger[i].used) i = (i + 1) & (larger.size() - 1);
      larger[i] = slot;
    }
    slots_ = std::move(larger);
  }

  std::vector<Slot> slots_;  // a power of two, at most half full
  size_t size_ = 0;
  std::string texts_;
};

}  // namespace tamber
