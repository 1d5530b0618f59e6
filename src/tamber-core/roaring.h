// Compressed sets of 32-bit numbers.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "platform/arrow/buffer.h"
#include "tamber-core/error.h"

struct roaring_bitmap_s;

namespace tamber {

// A set of unsigned 32-bit numbers, small whether they are sparse, dense or in runs. A value; constant operations may
// run on many threads at once.
class RoaringBitmap {
 public:
  RoaringBitmap() = default;
  explicit RoaringBitmap(std::span<const uint32_t> values) { insert(values); }
  RoaringBitmap(std::initializer_list<uint32_t> values) : RoaringBitmap(std::span(values.begin(), values.size())) {}
  RoaringBitmap(const RoaringBitmap& other);
  RoaringBitmap(RoaringBitmap&& other) noexcept : bits_(std::exchange(other.bits_, nullptr)) {}
  RoaringBitmap& operator=(RoaringBitmap other) noexcept {
    std::swap(bits_, other.bits_);
    return *this;
  }
  ~RoaringBitmap();

  void insert(uint32_t value);
  void insert(std::span<const uint32_t> values);  // any order, repeats allowed; sorted ones are faster
  void insert_range(uint64_t begin, uint64_t end);
  void remove(uint32_t value);

  bool contains(uint32_t value) const;
  bool contains_range(uint64_t begin, uint64_t end) const;
  uint64_t size() const;
  bool empty() const;
  uint64_t rank(uint32_t value) const;  // how many members are not above the value
  bool intersects(const RoaringBitmap& other) const;

  RoaringBitmap& operator|=(const RoaringBitmap& other);
  RoaringBitmap& operator&=(const RoaringBitmap& other);
  RoaringBitmap& operator-=(const RoaringBitmap& other);
  bool operator==(const RoaringBitmap& other) const;
  // Everything that is not in this set.
  RoaringBitmap complement() const;

  // The members in [begin, end), ascending.
  void for_each(uint64_t begin, uint64_t end, const std::function<void(uint32_t)>& visit) const;
  std::vector<uint32_t> to_vector() const;  // ascending

  // The portable format, without run containers.
  size_t serialized_size() const;
  void serialize(MutableBuffer& into) const;
  // Reads a set from the start of the bytes, with or without run containers. Everything is checked first.
  static Result<RoaringBitmap> deserialize(std::span<const uint8_t> bytes);

 private:
  roaring_bitmap_s* own();
  const roaring_bitmap_s* get() const;

  roaring_bitmap_s* bits_ = nullptr;  // null: empty
};

inline size_t memory_size(const RoaringBitmap& bitmap) { return sizeof bitmap + bitmap.serialized_size(); }

}  // namespace tamber
