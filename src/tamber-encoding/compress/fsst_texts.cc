#include "fsst/fsst.h"
#include "tamber-encoding/compress/kinds.h"

namespace tamber {
namespace {

// The codes of texts lie in pages as texts would.
class FsstReader : public ValueReader {
 public:
  explicit FsstReader(SymbolTable table) : table_(table) {}

  Result<> read_chunk(std::span<const std::span<const uint8_t>> parts, size_t count, RowRange wanted,
                      ValueBuilder& to) const override {
    if (parts.size() != 1) return damaged("a chunk of texts in several buffers");
    ChunkOffsets offsets = TRY(ChunkOffsets::in(parts[0], count));
    for (size_t i = wanted.begin; i < wanted.end; ++i) {
      uint32_t begin = offsets[i], end = offsets[i + 1];
      if (begin > end || end > parts[0].size()) return damaged("texts lie outside of their chunk");
      TRY(read_text(parts[0].subspan(begin, end - begin), to));
    }
    return {};
  }

  Result<> read_text(std::span<const uint8_t> text, ValueBuilder& to) const override {
    TRY(table_.unpack(text, to.bytes));
    return to.append_text({});
  }

 private:
  SymbolTable table_;
};

}  // namespace

Result<encodings::Fsst> pack_with_symbols(Texts& texts) {
  PackedTexts packed = TRY(pack_texts(texts.places(), texts.bytes.bytes()));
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
