// Page layouts of format 2.1. Numbers are little-endian.
//
// Mini-block pages hold narrow values in small chunks; a read decodes whole chunks. Buffers: the chunk table, the
// chunks, the dictionary (optional), and for lists the row index.
// - The chunk table has 16 bits for each chunk: 4 bits for the logarithm of its number of values (not used for the last
//   chunk, which has the rest), and 12 bits for its size in units of 8 bytes, minus one.
// - A chunk begins with 16-bit numbers: how many levels it has, then the sizes of its repetition levels, its definition
//   levels (if the page has these), and each part of its values. Then follow these parts, each padded to 8 bytes.
// - The row index has two 64-bit numbers for each chunk: how many rows end in it, and how many of its last entries are
//   the beginning of a row that ends in a later chunk.
//
// Full-zip pages hold wide values, which are read one by one. Each value follows its control word (both levels), and
// text also its length. Text and lists have a second buffer with the position of each row.
//
// Pages without any value hold only levels.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tamber::v2_1 {

constexpr size_t kPartAlignment = 8;
constexpr uint8_t kPartPadding = 0xFE;
constexpr size_t kMaxChunkBytes = 16 << 10;  // limit of the writer; readers accept twice as much
constexpr size_t kWide = 256;                // values from this size on get full-zip pages

constexpr size_t padded(size_t size) { return (size + kPartAlignment - 1) / kPartAlignment * kPartAlignment; }

// The size of a control word in bytes: the repetition level in the upper bits, the definition level in the lower ones.
constexpr size_t control_word_size(unsigned bits_rep, unsigned bits_def) {
  unsigned bits = bits_rep + bits_def;
  return bits == 0 ? 0 : bits <= 8 ? 1 : bits <= 16 ? 2 : 4;
}

}  // namespace tamber::v2_1
