// Byte packing: unsigned integers stored with 1, 2, 4 or 8 bytes each, whichever fits the largest.
#pragma once

#include <cstring>

#include "platform/arrow/buffer.h"
#include "tamber-encoding/damaged.h"

namespace tamber {

// 0 if all numbers are 0: then nothing is stored.
constexpr size_t narrowest_width(uint64_t largest) {
  if (largest == 0) return 0;
  return largest <= UINT8_MAX ? 1 : largest <= UINT16_MAX ? 2 : largest <= UINT32_MAX ? 4 : 8;
}

// The width of `numbers` integers that take `bytes` bytes.
inline Result<size_t> stored_width(size_t bytes, size_t numbers) {
  size_t width = numbers ? bytes / numbers : 0;
  if (width != 1 && width != 2 && width != 4 && width != 8) return damaged("Invalid size");
  return width;
}

inline void append_number(MutableBuffer& to, uint64_t number, size_t width) { to.append(&number, width); }

inline uint64_t number_at(const uint8_t* at, size_t width) {
  uint64_t number = 0;
  std::memcpy(&number, at, width);
  return number;
}

}  // namespace tamber
