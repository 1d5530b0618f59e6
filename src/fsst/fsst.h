// FSST (fast static symbol table) string compression for the strings of a page.
//
// A compressed string is a sequence of one-byte codes. Each code stands for a symbol of one to eight bytes; code 255 is
// an escape before a literal byte. So each string can be decompressed alone (random access), almost as fast as it is
// copied.
#pragma once

#include <array>

#include "platform/arrow/buffer.h"
#include "tamber-core/error.h"

namespace tamber {

// Decompresses strings. Immutable; any thread may use it. Damaged input fails with kCorruptFile, without a subject.
class SymbolTable {
 public:
  static constexpr size_t kStoredSize = 2312;
  static Result<SymbolTable> parse(std::span<const uint8_t> stored);

  // Decompresses consecutive strings and appends them to `to`. `ends` has the end of each string in `codes`, ascending;
  // it is overwritten with the ends in `to`.
  Result<> unpack(std::span<const uint8_t> codes, std::span<uint32_t> ends, MutableBuffer& to) const;

 private:
  SymbolTable() = default;

  // Checks eight codes at once: none is an escape or undefined.
  bool all_have_symbols(uint64_t codes) const;

  bool packed_ = false;  // false: strings are stored uncompressed
  std::array<uint64_t, 256> symbols_ = {};
  std::array<uint8_t, 256> lengths_ = {};
  uint64_t half_ = 0, to_highest_ = 0;  // constants for all_have_symbols()
};

// Compressed strings. String i lies between offsets i and i + 1.
struct CompressedStrings {
  std::string table;  // the symbol table in its stored form
  Buffer bytes;
  std::vector<uint32_t> offsets;
};
// Trains a symbol table on a sample of the strings, and compresses them with it. The result may be twice as large as
// the input; more than 2 GiB of input is an error.
Result<CompressedStrings> compress_strings(std::span<const uint32_t> offsets, std::span<const uint8_t> bytes);

}  // namespace tamber
