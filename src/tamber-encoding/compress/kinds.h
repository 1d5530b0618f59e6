// The compression schemes behind values.h, one file for each. Internal to this folder.
#pragma once

#include "tamber-encoding/compress/values.h"
#include "tamber-encoding/damaged.h"

namespace tamber {

using ValueReaderPtr = std::unique_ptr<const ValueReader>;

// flat.cc: uncompressed fixed-width values, booleans, and fixed-size lists of either.
Result<ChunkedValues> flat_chunks(const Array& values, size_t most);
Result<SingleValues> flat_singly(const Array& values);
Result<BlockOfValues> flat_block(const Array& values);
Result<ValueReaderPtr> open_flat(const encodings::ArrayEncoding& description, const TypePtr& type);
// All rows have the same value.
Result<ValueReaderPtr> open_constant(const encodings::Constant& constant, const TypePtr& type);

// bitpacked.cc: bit packing, in chunks of 1,024 integers. Returns nullopt if it would save nothing.
Result<std::optional<ChunkedValues>> bitpacked_chunks(const Array& values);
Result<ValueReaderPtr> open_bitpacked(const encodings::InlineBitpacking& packed, const TypePtr& type);

// packed_struct.cc: packed structs, see packed_rows.h.
Result<ChunkedValues> packed_struct_chunks(const Array& values, size_t most);
Result<ValueReaderPtr> open_packed_struct(const encodings::PackedStructFixedWidthMiniBlock& packed,
                                          const TypePtr& type);

bool has_text(const DataType& type);
// Strings or binary values of any type, with 32-bit offsets.
struct Texts {
  size_t count = 0;
  Buffer offsets;  // uint32_t, from 0 on
  Buffer bytes;

  std::span<const uint32_t> places() const { return offsets.as<uint32_t>(); }
  uint32_t longest() const;
};
Result<Texts> texts_of(const Array& values);

// texts.cc: uncompressed text, or each value compressed with zstd.
Result<ChunkedValues> text_chunks(const Texts& texts);
Result<SingleValues> text_singly(Texts texts);
BlockOfValues text_block(const Texts& texts);
Result<SingleValues> zstd_singly(const Texts& texts);
Result<ValueReaderPtr> open_texts(const encodings::ArrayEncoding& description, const TypePtr& type);

// fsst_texts.cc: FSST, a compression with a table of frequent substrings. Replaces the bytes of `texts` by their codes;
// the result has the symbol table.
Result<encodings::Fsst> pack_with_symbols(Texts& texts);
Result<ValueReaderPtr> open_fsst(const encodings::Fsst& fsst, const TypePtr& type);

// The offsets of the texts in a chunk. They come from a file and are not checked yet: append_ends() does.
class ChunkOffsets {
 public:
  // Fails if the chunk is shorter than `texts` + 1 offsets.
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

// Appends the end offsets of the `wanted` texts, relative to the first of them, plus `shift`. Returns their bytes.
Result<std::span<const uint8_t>> append_ends(ChunkOffsets offsets, RowRange wanted, std::span<const uint8_t> chunk,
                                             size_t shift, ValueBuilder& to);

}  // namespace tamber
