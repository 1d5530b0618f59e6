// FSST string compression: a static symbol table for the texts of a page.
//
// A packed text is a row of codes of one byte. Each stands for a symbol of one to eight bytes; code 255 comes before a
// byte that no symbol has. So every text can be unpacked alone, and nearly as fast as it is copied.
#pragma once

#include <array>

#include "platform/arrow/buffer.h"
#include "tamber-core/error.h"

namespace tamber {

// Unpacks texts. Immutable; any thread may use it. Damage is an error of kind kCorruptFile without a subject.
class SymbolTable {
 public:
  static constexpr size_t kStoredSize = 2312;
  static Result<SymbolTable> parse(std::span<const uint8_t> stored);

  // Appends texts whose codes follow each other. `ends` tells where the codes of each end, in ascending order, and
  // receives where its text ends in `to`.
  Result<> unpack(std::span<const uint8_t> codes, std::span<uint32_t> ends, MutableBuffer& to) const;

 private:
  SymbolTable() = default;

  // Of eight codes at once: none is an escape or unknown.
  bool all_have_symbols(uint64_t codes) const;

  bool packed_ = false;  // otherwise texts are as they were
  std::array<uint64_t, 256> symbols_ = {};
  std::array<uint8_t, 256> lengths_ = {};
  uint64_t half_ = 0, to_highest_ = 0;  // all_have_symbols() compares with them
};

// Text i lies between offsets i and i + 1.
struct PackedTexts {
  std::string table;  // as it is stored
  Buffer bytes;
  std::vector<uint32_t> offsets;
};
// Makes a symbol table from a sample of the texts, and packs them with it. They may become twice as long, so that more
// than 2 GiB are an error.
Result<PackedTexts> pack_texts(std::span<const uint32_t> offsets, std::span<const uint8_t> bytes);

}  // namespace tamber
