#include "platform/arrow/bitmap.h"

namespace tamber::platform {

Buffer Bitmap::to_buffer() const {
  size_t size = (length_ + 7) / 8;
  if (offset_ % 8 == 0) {
    Buffer bits = bits_.slice(offset_ / 8, size);
    if (length_ % 8 == 0 || bits.data()[size - 1] >> length_ % 8 == 0) return bits;
  }
  MutableBuffer copy(size);
  for (size_t i = 0; i < length_; i += 64) {
    uint64_t bits = word(i);
    std::memcpy(copy.data() + i / 8, &bits, std::min<size_t>(8, size - i / 8));
  }
  return std::move(copy).freeze();
}

void BitmapBuilder::append_word(uint64_t bits, size_t count) {
  if (count == 0) return;
  if (count < 64) bits &= (uint64_t(1) << count) - 1;
  size_t byte = length_ / 8, shift = length_ % 8, size = (length_ + count + 7) / 8;
  bytes_.pad(size - bytes_.size());
  uint8_t* at = bytes_.data() + byte;
  if (shift) {
    *at |= uint8_t(bits << shift);
    bits >>= 8 - shift;
    ++at;
    ++byte;
  }
  std::memcpy(at, &bits, std::min<size_t>(8, size - byte));
  length_ += count;
}

void BitmapBuilder::append(size_t count, bool bit) {
  for (; count >= 64; count -= 64) append_word(bit ? ~uint64_t(0) : 0, 64);
  append_word(bit ? ~uint64_t(0) : 0, count);
}

void BitmapBuilder::append(const Bitmap& bits) {
  for (size_t i = 0; i < bits.length(); i += 64) append_word(bits.word(i), std::min<size_t>(64, bits.length() - i));
}

Bitmap BitmapBuilder::finish() && {
  size_t length = length_;
  length_ = 0;
  if (length == 0) bytes_.pad(1);  // present, though empty
  return Bitmap(std::move(bytes_).freeze(), 0, length);
}

Bitmap bitmap_and(const Bitmap& left, const Bitmap& right) {
  if (!left.present()) return right;
  if (!right.present()) return left;
  return combine_bits(left, right, [](uint64_t a, uint64_t b) { return a & b; });
}

}  // namespace tamber::platform
