// FastLanes bit-packing: stores 1,024 unsigned integers of 8, 16, 32 or 64 bits with as few bits each as the largest
// needs.
//
// The layout is interleaved, so that one SIMD instruction unpacks many values: the values form rows of 128 bytes, as
// many rows as a value has bits, and all values of a row have the same bit position in their packed words.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/base/error.h"

namespace tamber {

inline constexpr size_t kPackedValues = 1024;

// The size in bytes of a chunk packed with `width` bits per value.
constexpr size_t packed_size(size_t width) { return kPackedValues / 8 * width; }

// Packs the lowest `width` bits of each value. `bits` is the size of a value in `values`, and 1 <= width <= bits.
// `values` holds a whole chunk and `packed` has room for one; neither needs alignment, and they must not overlap. Fails
// for invalid arguments, and then writes nothing.
Result<> pack_chunk(size_t bits, size_t width, std::span<const uint8_t> values, std::span<uint8_t> packed);

// The inverse of pack_chunk(). The upper bits of the values are set to zero.
Result<> unpack_chunk(size_t bits, size_t width, std::span<const uint8_t> packed, std::span<uint8_t> values);

}  // namespace tamber
