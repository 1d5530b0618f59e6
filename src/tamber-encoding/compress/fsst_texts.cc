/*
 * Replaces texts by FSST codes before they are laid out, and unpacks them when read. Since codes
 * keep the form of text, append_ends() can find them in a chunk, and only unpacking is added.
 */
#include "fsst/fsst.h"
#include "tamber-encoding/compress/kinds.h"

namespace tamber {
namespace {

// Codes are stored like text.
class FsstReader : public ValueReader {
 public:
  explicit FsstReader(SymbolTable table) : table_(table) {}

  Result<> read_chunk(std::span<const std::span<const uint8_t>> parts, size_t count, RowRange wanted,
                      ValueBuilder& to) const override {
    if (parts.size() != 1) return damaged("a chunk of texts in several buffers");
    // The shift is 0, unlike for plain text, as these ends are positions in the codes and not in
    // `to.bytes`.
    auto codes = TRY(append_ends(TRY(ChunkOffsets::in(parts[0], count)), wanted, parts[0], 0, to));
    return unpack(codes, wanted.size(), to);
  }

  Result<> read_text(std::span<const uint8_t> text, ValueBuilder& to) const override {
    to.values.append_value(static_cast<uint32_t>(text.size()));
    return unpack(text, 1, to);
  }

 private:
  // The offsets that were just appended are still those of the codes.
  Result<> unpack(std::span<const uint8_t> codes, size_t texts, ValueBuilder& to) const {
    // Taken after the ends were appended, because appending may move the buffer. The span covers
    // just the last `texts` ends.
    auto* end = reinterpret_cast<uint32_t*>(to.values.data() + to.values.size());
    TRY(table_.unpack(codes, {end - texts, end}, to.bytes));
    return to.check_size();
  }

  SymbolTable table_;
};

}  // namespace

Result<encodings::Fsst> pack_with_symbols(Texts& texts) {
  CompressedStrings packed = TRY(compress_strings(texts.places(), texts.bytes.bytes()));
  // Both buffers are replaced together, so that the offsets fit the codes; `count` stays the same.
  texts.bytes = std::move(packed.bytes);
  texts.offsets = Buffer::adopt(std::move(packed.offsets));
  encodings::Fsst description;
  description.set_symbol_table(std::move(packed.table));
  return description;
}

Result<ValueReaderPtr> open_fsst(const encodings::Fsst& fsst, const TypePtr& type) {
  if (!has_text(*type)) return damaged("it has texts for type " + type->display());
  const std::string& table = fsst.symbol_table();
  return std::make_unique<FsstReader>(
      TRY(SymbolTable::parse({reinterpret_cast<const uint8_t*>(table.data()), table.size()})));
}

}  // namespace tamber
