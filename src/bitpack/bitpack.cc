#include "bitpack/bitpack.h"

#include <fmt/format.h>

#include <cstring>

namespace tamber {
namespace {

constexpr size_t kRowBytes = 128;

// The byte position of a row in the unpacked chunk. Eight rows are a group; the order of the groups is defined by the
// format.
size_t row_position(size_t bits, size_t row) {
  constexpr size_t kGroups[] = {0, 4, 2, 6, 1, 5, 3, 7};
  return (kGroups[row / 8] * 16 + row % 8 * 128) * bits / 8;
}

// A quarter of a row in a SIMD register, for values of any width.
using Vector [[gnu::vector_size(32)]] = uint64_t;
constexpr size_t kVectors = kRowBytes / sizeof(Vector);

Vector load(const uint8_t* row, size_t i) {
  Vector vector;
  std::memcpy(&vector, row + i * sizeof vector, sizeof vector);
  return vector;
}
void store(uint8_t* row, size_t i, Vector vector) { std::memcpy(row + i * sizeof vector, &vector, sizeof vector); }

// A mask of the lowest `count` bits of each value, for values of `bits` bits.
uint64_t lowest(size_t bits, size_t count) {
  uint64_t ones = count == 0 ? 0 : ~uint64_t(0) >> (64 - count);
  return bits == 64 ? ones : ones * (~uint64_t(0) / ((uint64_t(1) << bits) - 1));
}

Result<> check(size_t bits, size_t width, size_t values, size_t packed) {
  if (bits != 8 && bits != 16 && bits != 32 && bits != 64)
    return fail(kInternal, fmt::format("Numbers of {} bits cannot be packed", bits));
  if (width == 0 || width > bits) return fail(kInternal, fmt::format("Unsupported width: {}", width));
  if (values < kPackedValues * bits / 8 || packed < packed_size(width))
    return fail(kInternal,
                fmt::format("A chunk of {} bits a number does not fit into {} and {} bytes", width, values, packed));
  return {};
}

}  // namespace

Result<> pack_chunk(size_t bits, size_t width, std::span<const uint8_t> values, std::span<uint8_t> packed) {
  TRY(check(bits, width, values.size(), packed.size()));
  uint8_t* to = packed.data();
  uint64_t mask = lowest(bits, width);
  Vector words[kVectors] = {};
  size_t used = 0;  // bits used in each word
  for (size_t row = 0; row < bits; ++row) {
    const uint8_t* from = values.data() + row_position(bits, row);
    // The bits that don't fit into the current word begin the next one.
    uint64_t fits = lowest(bits, std::min(width, bits - used));
#pragma GCC unroll 4
    for (size_t i = 0; i < kVectors; ++i) words[i] |= (load(from, i) & fits) << used;
    used += width;
    if (used < bits) continue;
    used -= bits;
    uint64_t rest = mask & ~fits;
    size_t stored = used ? width - used : 0;
#pragma GCC unroll 4
    for (size_t i = 0; i < kVectors; ++i) {
      store(to, i, words[i]);
      words[i] = (load(from, i) & rest) >> stored;
    }
    to += kRowBytes;
  }
  return {};
}

Result<> unpack_chunk(size_t bits, size_t width, std::span<const uint8_t> packed, std::span<uint8_t> values) {
  TRY(check(bits, width, values.size(), packed.size()));
  const uint8_t* from = packed.data();
  uint64_t mask = lowest(bits, width);
  size_t used = 0;
  for (size_t row = 0; row < bits; ++row) {
    uint8_t* to = values.data() + row_position(bits, row);
    if (used + width <= bits) {
#pragma GCC unroll 4
      for (size_t i = 0; i < kVectors; ++i) store(to, i, load(from, i) >> used & mask);
    } else {
      size_t here = bits - used;
      uint64_t low = lowest(bits, here), high = mask & ~low;
#pragma GCC unroll 4
      for (size_t i = 0; i < kVectors; ++i)
        store(to, i, (load(from, i) >> used & low) | (load(from + kRowBytes, i) << here & high));
    }
    used += width;
    if (used >= bits) {
      used -= bits;
      from += kRowBytes;
    }
  }
  return {};
}

}  // namespace tamber
