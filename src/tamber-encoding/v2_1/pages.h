// How pages of version 2.1 are laid out. Numbers are stored lowest byte first.
//
// Mini-block pages cut narrow values into chunks, each of which can be read alone: the buffers of a page are the table
// of chunks, the chunks, the dictionary if there is one, and for lists an index of rows.
// - The table has 16 bits for each chunk: the logarithm of its number of values (4 bits; the last chunk has the rest),
//   and its size in steps of 8 bytes, less one.
// - A chunk begins with 16-bit sizes: its levels, the bytes of its repetition and of its definition levels, if the page
//   has these, and the bytes that it has of each part of the values. Then follow these parts.
// - The index has two 64-bit numbers for each chunk: how many rows end in it, and how many of its last entries belong
// to
//   a row that goes on in the next one.
//
// Full-zip pages are for wide values, each with its levels in front: a control word with both, for text its length, and
// the value. Text and lists also have an index of where each row begins.
//
// Pages without any value have the levels alone.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tamber::v2_1 {

constexpr size_t kPartAlignment = 8;
constexpr uint8_t kPartPadding = 0xFE;
constexpr size_t kMaxChunkBytes = 16 << 10;  // as written; the table could tell of twice that
constexpr size_t kWide = 256;                // values from this size on are stored singly

constexpr size_t padded(size_t size) { return (size + kPartAlignment - 1) / kPartAlignment * kPartAlignment; }

// Repetition level above, definition level below.
constexpr size_t control_word_size(unsigned bits_rep, unsigned bits_def) {
  unsigned bits = bits_rep + bits_def;
  return bits == 0 ? 0 : bits <= 8 ? 1 : bits <= 16 ? 2 : 4;
}

}  // namespace tamber::v2_1
