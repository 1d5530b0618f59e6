// Roaring bitmaps: compressed sets of 32-bit integers, stored in the portable Roaring format. Own code, because the
// packaged library writes out of bounds for runs that reach the end of a container.
#pragma once

#include <algorithm>
#include <bit>
#include <span>
#include <vector>

#include "platform/arrow/buffer.h"
#include "tamber-core/error.h"

namespace tamber {

// A set of uint32_t, small whether it is sparse or dense. A value; const operations are thread-safe.
class RoaringBitmap {
 public:
  RoaringBitmap() = default;
  explicit RoaringBitmap(std::span<const uint32_t> values) { insert(values); }
  RoaringBitmap(std::initializer_list<uint32_t> values) : RoaringBitmap(std::span(values.begin(), values.size())) {}

  void insert(uint32_t value);
  void insert(std::span<const uint32_t> values);  // any order, duplicates allowed; sorted input is faster
  void insert_range(uint64_t begin, uint64_t end);
  void remove(uint32_t value);

  bool contains(uint32_t value) const;
  bool contains_range(uint64_t begin, uint64_t end) const;
  uint64_t size() const;
  bool empty() const { return containers_.empty(); }
  uint64_t rank(uint32_t value) const;  // number of members <= value
  bool intersects(const RoaringBitmap& other) const;

  RoaringBitmap& operator|=(const RoaringBitmap& other);
  RoaringBitmap& operator&=(const RoaringBitmap& other);
  RoaringBitmap& operator-=(const RoaringBitmap& other);
  bool operator==(const RoaringBitmap&) const = default;

  // Calls visit(member) for the members in [begin, end), ascending.
  template <class Visit>
  void for_each(uint64_t begin, uint64_t end, Visit&& visit) const;
  std::vector<uint32_t> to_vector() const;  // ascending

  // Writes the portable format, without run containers.
  size_t serialized_size() const;
  void serialize(MutableBuffer& into) const;
  // Reads a set from the start of `bytes`, with or without run containers. Validates everything; the error message says
  // what is wrong.
  static Result<RoaringBitmap> deserialize(std::span<const uint8_t> bytes) { return read(bytes); }
  // The same, and advances `bytes` past the set.
  static Result<RoaringBitmap> read(std::span<const uint8_t>& bytes);

 private:
  // The members with the same upper 16 bits. Up to kMaxValues members are a sorted array of lower halves, more are a
  // bitmap of 65536 bits. `data` has the same layout as in files.
  struct Container {
    static constexpr size_t kMaxValues = 4096;
    uint16_t key;
    uint32_t count;
    std::vector<uint16_t> data;

    bool is_bits() const { return count > kMaxValues; }
    bool contains(uint16_t value) const {
      return is_bits() ? data[value / 16] >> value % 16 & 1 : std::ranges::binary_search(data, value);
    }
    bool operator==(const Container&) const = default;
  };
  struct Bits;

  std::vector<Container>::iterator find(uint16_t key);
  std::vector<Container>::const_iterator find(uint16_t key) const;
  // Merges the containers of both sets by key. combine(left, right) changes the left container, which may be empty
  // before and after.
  template <class Combine>
  void combine(const RoaringBitmap& other, bool keep_left, bool keep_right, Combine&& combine);

  std::vector<Container> containers_;  // sorted by key, none empty
};

template <class Visit>
void RoaringBitmap::for_each(uint64_t begin, uint64_t end, Visit&& visit) const {
  for (const auto& container : containers_) {
    uint64_t base = uint64_t(container.key) << 16;
    if (base + 65536 <= begin) continue;
    if (base >= end) return;
    uint64_t first = begin > base ? begin - base : 0, last = std::min<uint64_t>(end - base, 65536);
    if (!container.is_bits()) {
      for (auto value = std::lower_bound(container.data.begin(), container.data.end(), first);
           value != container.data.end() && *value < last; ++value)
        visit(static_cast<uint32_t>(base + *value));
      continue;
    }
    for (uint64_t word = first / 16; word * 16 < last; ++word)
      for (unsigned bits = container.data[word]; bits; bits &= bits - 1) {
        uint64_t value = word * 16 + std::countr_zero(bits);
        if (value >= first && value < last) visit(static_cast<uint32_t>(base + value));
      }
  }
}

// Splits off the first `size` bytes, for readers of stored sets. Fails if there are fewer.
Result<std::span<const uint8_t>> take_first(std::span<const uint8_t>& bytes, size_t size);

inline size_t memory_size(const RoaringBitmap& bitmap) { return sizeof bitmap + bitmap.serialized_size(); }

}  // namespace tamber
