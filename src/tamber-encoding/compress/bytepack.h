// Numbers at the narrowest width of whole bytes that holds the largest of them: 0, 1, 2, 4 or 8.
#pragma once

#include <cstring>

#include "platform/arrow/buffer.h"
#include "tamber-encoding/damaged.h"

namespace tamber {

// Nothing is stored of numbers that are all 0.
constexpr size_t narrowest_width(uint64_t largest) {
  if (largest == 0) return 0;
  return largest <= UINT8_MAX ? 1 : largest <= UINT16_MAX ? 2 : largest <= UINT32_MAX ? 4 : 8;
}

// The width of so many numbers that take so many bytes.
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
