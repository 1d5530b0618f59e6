// FastLanes bit-packing: 1,024 unsigned numbers of 8, 16, 32 or 64 bits in as few bits each as the largest needs.
//
// A chunk's numbers are not packed one behind the other, but so that one vector instruction unpacks neighbours. Seen
// from the packed side they form rows of 128 bytes, as many rows as a number has bits; all numbers of a row have the
// same place in their packed words, whatever the width of either.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/base/error.h"

namespace tamber {

inline constexpr size_t kPackedValues = 1024;

// Bytes that a chunk takes at so many bits a number.
constexpr size_t packed_size(size_t width) { return kPackedValues / 8 * width; }

// Packs the lowest `width` bits of each number, from 1 to `bits`, which is what a number has in `values`. `values`
// holds a whole chunk and `packed` has room for one; neither need be aligned, and they must not overlap. Arguments that
// don't fit are an error, and then nothing is written.
Result<> pack_chunk(size_t bits, size_t width, std::span<const uint8_t> values, std::span<uint8_t> packed);

// The way back: the numbers' other bits are zero.
Result<> unpack_chunk(size_t bits, size_t width, std::span<const uint8_t> packed, std::span<uint8_t> values);

}  // namespace tamber
