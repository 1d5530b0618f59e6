// Bitmaps in Arrow's bit order (least significant first): validity, booleans and selections.
#pragma once

#include <algorithm>
#include <bit>

#include "platform/arrow/buffer.h"

namespace tamber::platform {

// Immutable view of bits that may start in the middle of a byte.
class Bitmap {
 public:
  Bitmap() = default;
  // The buffer must hold offset + length bits.
  Bitmap(Buffer bits, size_t offset, size_t length) : bits_(std::move(bits)), offset_(offset), length_(length) {}

  size_t length() const { return length_; }
  // Whether there are bits at all. An absent validity bitmap means that every row is valid.
  bool present() const { return bits_.data() != nullptr; }

  bool operator[](size_t i) const {
    size_t at = offset_ + i;
    return bits_.data()[at >> 3] >> (at & 7) & 1;
  }

  // The 64 bits from i on; zeros past the end.
  uint64_t word(size_t i) const {
    if (i >= length_) return 0;
    size_t at = offset_ + i, byte = at >> 3, shift = at & 7;
    size_t available = bits_.size() - byte;
    uint64_t low = 0;
    if (available > 8) [[likely]] {
      std::memcpy(&low, bits_.data() + byte, 8);
      low >>= shift;
      if (shift) low |= uint64_t(bits_.data()[byte + 8]) << (64 - shift);
    } else {
      std::memcpy(&low, bits_.data() + byte, available);
      low >>= shift;
    }
    size_t left = length_ - i;
    return left < 64 ? low & ((uint64_t(1) << left) - 1) : low;
  }

  size_t count() const {
    size_t sum = 0;
    for (size_t i = 0; i < length_; i += 64) sum += std::popcount(word(i));
    return sum;
  }
  bool all() const { return count() == length_; }

  Bitmap slice(size_t offset, size_t length) const { return Bitmap(bits_, offset_ + offset, length); }

  // As Arrow stores them: from the first bit of a buffer, with zeros behind the last. Copies only if necessary.
  Buffer to_buffer() const;

  const Buffer& buffer() const { return bits_; }
  size_t offset() const { return offset_; }

  // Calls visit(i) for every set bit, ascending.
  template <class Visit>
  void for_each_set(Visit&& visit) const {
    for (size_t base = 0; base < length_; base += 64)
      for (uint64_t bits = word(base); bits; bits &= bits - 1) visit(base + std::countr_zero(bits));
  }

 private:
  Buffer bits_;
  size_t offset_ = 0;
  size_t length_ = 0;
};

// Builds a Bitmap.
class BitmapBuilder {
 public:
  BitmapBuilder() = default;
  explicit BitmapBuilder(size_t capacity) { bytes_.reserve((capacity + 7) / 8 + 8); }

  void append(bool bit) {
    if (length_ % 8 == 0) bytes_.pad(1);
    if (bit) bytes_.data()[length_ / 8] |= uint8_t(1 << length_ % 8);
    ++length_;
  }
  // The lowest `count` bits, at most 64.
  void append_word(uint64_t bits, size_t count);
  void append(size_t count, bool bit);
  void append(const Bitmap& bits);

  size_t length() const { return length_; }
  Bitmap finish() &&;

 private:
  MutableBuffer bytes_;
  size_t length_ = 0;
};

// Bitwise AND. An absent bitmap counts as all set; the result is absent if both are.
Bitmap bitmap_and(const Bitmap& left, const Bitmap& right);
// Combines two present bitmaps of equal length word by word: combine(uint64_t, uint64_t) -> uint64_t.
template <class Combine>
Bitmap combine_bits(const Bitmap& left, const Bitmap& right, Combine&& combine) {
  BitmapBuilder result(left.length());
  for (size_t i = 0; i < left.length(); i += 64)
    result.append_word(combine(left.word(i), right.word(i)), std::min<size_t>(64, left.length() - i));
  return std::move(result).finish();
}

}  // namespace tamber::platform
