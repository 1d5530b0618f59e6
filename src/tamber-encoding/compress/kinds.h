// The compressors behind values.h, each in a file of its own. Only they and values.cc include this.
#pragma once

#include "tamber-encoding/compress/values.h"
#include "tamber-encoding/damaged.h"

namespace tamber {

using ValueReaderPtr = std::unique_ptr<const ValueReader>;

// flat.cc: fixed-width values, booleans, and vectors of either, as they are.
Result<ChunkedValues> flat_chunks(const Array& values, size_t most);
Result<SingleValues> flat_singly(const Array& values);
Result<BlockOfValues> flat_block(const Array& values);
Result<ValueReaderPtr> open_flat(const encodings::ArrayEncoding& description, const TypePtr& type);
// One value that stands for all.
Result<ValueReaderPtr> open_constant(const encodings::Constant& constant, const TypePtr& type);

// bitpacked.cc: numbers in as few bits as the largest of 1,024 needs. Nothing when that would save nothing.
Result<std::optional<ChunkedValues>> bitpacked_chunks(const Array& values);
Result<ValueReaderPtr> open_bitpacked(const encodings::InlineBitpacking& packed, const TypePtr& type);

// packed_struct.cc: structs row by row.
Result<ChunkedValues> packed_struct_chunks(const Array& values, size_t most);
Result<ValueReaderPtr> open_packed_struct(const encodings::PackedStructFixedWidthMiniBlock& packed,
                                          const TypePtr& type);

bool has_text(const DataType& type);
// Texts of any type, as compressors like them.
struct Texts {
  size_t count = 0;
  Buffer offsets;  // uint32_t, from 0 on
  Buffer bytes;

  std::span<const uint32_t> places() const { return offsets.as<uint32_t>(); }
  uint32_t longest() const;
};
Result<Texts> texts_of(const Array& values);

// texts.cc: texts as they are, or each packed by zstd.
Result<ChunkedValues> text_chunks(const Texts& texts);
Result<SingleValues> text_singly(Texts texts);
BlockOfValues text_block(const Texts& texts);
Result<SingleValues> zstd_singly(const Texts& texts);
Result<ValueReaderPtr> open_texts(const encodings::ArrayEncoding& description, const TypePtr& type);

// fsst_texts.cc: the codes of texts take their place, and a table comes with the description.
Result<encodings::Fsst> pack_with_symbols(Texts& texts);
Result<ValueReaderPtr> open_fsst(const encodings::Fsst& fsst, const TypePtr& type);

// The places of texts in a chunk that holds them, which need not be sound.
class ChunkOffsets {
 public:
  // The chunk must have an offset for each text, and one more.
  static Result<ChunkOffsets> in(std::span<const uint8_t> chunk, size_t texts) {
    if (chunk.size() / sizeof(uint32_t) <= texts) return damaged("a chunk is too short for its texts");
    return ChunkOffsets(chunk.data());
  }
  uint32_t operator[](size_t i) const {
    uint32_t offset;
    std::memcpy(&offset, at_ + i * sizeof offset, sizeof offset);
    return offset;
  }

 private:
  explicit ChunkOffsets(const uint8_t* at) : at_(at) {}
  const uint8_t* at_;
};

// Appends where texts [wanted.begin, wanted.end) of a chunk end, counted from the first of them plus `shift`, and gives
// their bytes.
Result<std::span<const uint8_t>> append_ends(ChunkOffsets offsets, RowRange wanted, std::span<const uint8_t> chunk,
                                             size_t shift, ValueBuilder& to);

}  // namespace tamber
