/*
 * Writes strings and binary values as chunks, one by one or as a block, plain or compressed with
 * zstd, and reads them back. texts_of() first brings any array to 32-bit offsets from 0 on, which
 * the writers rely on. When reading chunks and blocks, offsets are checked in append_ends() before
 * the bytes they point to are copied. Offsets in a chunk count from the start of the chunk, those
 * in a block from the start of its bytes.
 */
#include <fmt/format.h>
#include <zstd.h>

#include "tamber-encoding/compress/kinds.h"
#include "tamber-encoding/compress/zstd.h"

namespace tamber {
namespace {

// A chunk begins with 32-bit offsets: the position of each text, and the end of the last. It is padded to whole words.
constexpr size_t kLeastChunkBytes = 8, kMaxChunkBytes = 4096;
constexpr uint8_t kPadding = 0x48;
// A block has a header (the number of texts, and the position of their bytes), offsets, and bytes.
constexpr size_t kBlockHeader = 2 * sizeof(uint32_t);

// The shift is the size of `to.bytes` before the texts are added. If it holds 10 bytes, texts of 3
// and 4 bytes end at 13 and 17.
Result<> append_texts(ChunkOffsets offsets, RowRange wanted, std::span<const uint8_t> chunk, ValueBuilder& to) {
  auto texts = TRY(append_ends(offsets, wanted, chunk, to.bytes.size(), to));
  to.bytes.append(texts.data(), texts.size());
  return to.check_size();
}

// Uncompressed text, in all page layouts.
class TextReader : public ValueReader {
 public:
  explicit TextReader(TypePtr type) : type_(std::move(type)) {}

  Result<> read_chunk(std::span<const std::span<const uint8_t>> parts, size_t count, RowRange wanted,
                      ValueBuilder& to) const override {
    if (parts.size() != 1) return damaged("a chunk of texts in several buffers");
    return append_texts(TRY(ChunkOffsets::in(parts[0], count)), wanted, parts[0], to);
  }

  Result<> read_text(std::span<const uint8_t> text, ValueBuilder& to) const override { return to.append_text(text); }

  Result<ArrayPtr> read_block(const Buffer& block, size_t count) const override {
    // Asking for 1 text makes sure that both numbers of the header are there. The second is where
    // the bytes begin, and it must lie within the block before the block is split at it.
    size_t begin = TRY(ChunkOffsets::in(block.bytes(), 1))[1];
    if (begin < kBlockHeader || begin > block.size()) return damaged("a block of texts without bytes");
    // Only the part between header and bytes is searched for offsets, so too large a `count` fails
    // instead of reading text as offsets.
    auto offsets = TRY(ChunkOffsets::in(block.bytes().first(begin).subspan(kBlockHeader), count));
    ValueBuilder texts(type_);
    TRY(append_texts(offsets, {0, count}, block.bytes().subspan(begin), texts));
    return std::move(texts).finish();
  }

 private:
  TypePtr type_;
};

class ZstdReader : public ValueReader {
 public:
  Result<> read_text(std::span<const uint8_t> text, ValueBuilder& to) const override {
    // The limit is the room left in the builder. The bytes are unpacked straight into it, so the
    // empty text afterwards only adds their end.
    TRY(unpack_zstd(text, kMaxTextBytes - to.bytes.size(), to.bytes));
    return to.append_text({});
  }
};

}  // namespace

bool has_text(const DataType& type) { return layout_of(type) == Layout::Bytes32 || layout_of(type) == Layout::Bytes64; }

// With offsets 12, 15 and 19, a shift of 10 and only the second text wanted, the end is 10 + (19 -
// 15) = 14, and the 4 bytes from 15 on are returned. On failure the ends stay in `to`, which is
// then of no use.
Result<std::span<const uint8_t>> append_ends(ChunkOffsets offsets, RowRange wanted, std::span<const uint8_t> chunk,
                                             size_t shift, ValueBuilder& to) {
  uint32_t first = offsets[wanted.begin], last = first;
  bool ascending = true;
  size_t before = to.values.size();
  to.values.resize(before + wanted.size() * sizeof(uint32_t));
  auto* ends = reinterpret_cast<uint32_t*>(to.values.data() + before);
  for (size_t i = 0; i < wanted.size(); ++i) {
    uint32_t end = offsets[wanted.begin + i + 1];
    // Collected over the loop and tested once. If no offset is below the one before it and the
    // last is within the chunk, all of them are.
    ascending &= end >= last;
    ends[i] = static_cast<uint32_t>(shift + (end - first));
    last = end;
  }
  if (!ascending || last > chunk.size()) return damaged("texts lie outside of their chunk");
  return chunk.subspan(first, last - first);
}

Result<Texts> texts_of(const Array& values) {
  Texts texts{.count = values.length};
  auto take = [&]<class Offset>(Offset) -> Result<> {
    auto offsets = values.offsets<Offset>();
    // The offsets of a slice need not begin at 0: 100, 103 and 107 become 0, 3 and 7. The size
    // limit makes sure that they fit into 32 bits.
    size_t first = offsets.front(), size = offsets.back() - first;
    if (size > kMaxTextBytes) return batch_too_large();
    texts.bytes = values.bytes.slice(first, size);
    // Offsets that already have the right form are shared instead of copied.
    if (first == 0 && sizeof(Offset) == sizeof(uint32_t)) {
      texts.offsets = values.values.slice(0, offsets.size_bytes());
      return {};
    }
    std::vector<uint32_t> from_zero(offsets.size());
    for (size_t i = 0; i < offsets.size(); ++i) from_zero[i] = static_cast<uint32_t>(offsets[i] - first);
    texts.offsets = Buffer::adopt(std::move(from_zero));
    return {};
  };
  TRY(layout_of(*values.type) == Layout::Bytes32 ? take(int32_t()) : take(int64_t()));
  return texts;
}

uint32_t Texts::longest() const {
  uint32_t longest = 0;
  auto at = places();
  for (size_t i = 0; i < count; ++i) longest = std::max(longest, at[i + 1] - at[i]);
  return longest;
}

// Fills chunks with as many texts as fit, in powers of two except for the last chunk. No texts at
// all still give one chunk with a single offset, padded to 8 bytes.
Result<ChunkedValues> text_chunks(const Texts& texts) {
  ChunkedValues chunked;
  chunked.description.mutable_variable()->set_bits_per_offset(32);
  auto offsets = texts.places();
  MutableBuffer packed;
  packed.reserve(texts.bytes.size() + texts.offsets.size() * 5 / 4);
  size_t at = 0;
  do {
    auto size = [&](size_t count) { return (count + 1) * sizeof(uint32_t) + (offsets[at + count] - offsets[at]); };
    // For 1,000 texts of 10 bytes, 256 take 3,588 bytes and 512 would take 7,172, so there are
    // three chunks of 256 and one with the remaining 232. A single text is taken whatever its
    // size, so a long one gets a chunk above kMaxChunkBytes.
    size_t rest = texts.count - at, count = 1;
    while (count * 2 <= rest && size(count * 2) <= kMaxChunkBytes) count *= 2;
    if (count * 2 > rest && size(rest) <= kMaxChunkBytes) count = rest;
    size_t bytes = std::max<size_t>((size(count) + 3) / 4 * 4, kLeastChunkBytes);
    if (bytes > UINT16_MAX) return fail(kNotSupported, fmt::format("a text of {} bytes is too long for chunks", bytes));

    size_t before = packed.size();
    auto begin = static_cast<uint32_t>((count + 1) * sizeof(uint32_t));
    packed.resize(before + begin);
    auto* places = reinterpret_cast<uint32_t*>(packed.data() + before);
    // Texts of 3 and 4 bytes get the offsets 12, 15 and 19; one byte of padding makes the chunk 20
    // bytes. The offsets are written before the texts are appended, as appending may move the
    // buffer.
    for (size_t i = 0; i <= count; ++i) places[i] = begin + (offsets[at + i] - offsets[at]);
    packed.append(texts.bytes.data() + offsets[at], offsets[at + count] - offsets[at]);
    packed.pad(before + bytes - packed.size(), kPadding);
    chunked.counts.push_back(static_cast<uint32_t>(count));
    chunked.sizes.push_back(static_cast<uint16_t>(bytes));
    at += count;
  } while (at < texts.count);
  chunked.buffers.push_back(std::move(packed).freeze());
  return chunked;
}

Result<SingleValues> text_singly(Texts texts) {
  SingleValues single;
  single.description.mutable_variable()->set_bits_per_offset(32);
  single.bytes = std::move(texts.bytes);
  single.offsets = std::move(texts.offsets);
  return single;
}

// Compresses each text by itself, so that a single one can be unpacked without its neighbours. The
// offsets are those of the compressed bytes.
Result<SingleValues> zstd_singly(const Texts& texts) {
  SingleValues single;
  single.description.mutable_block()->set_scheme("zstd");
  std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context(ZSTD_createCCtx(), ZSTD_freeCCtx);
  if (!context) return fail(kOutOfMemory, "zstd");
  auto from = texts.places();
  std::vector<uint32_t> offsets = {0};
  offsets.reserve(from.size());
  MutableBuffer packed;
  for (size_t i = 0; i < texts.count; ++i) {
    size_t length = from[i + 1] - from[i], before = packed.size(), most = ZSTD_compressBound(length);
    // Makes room for the worst case, compresses in place and cuts the rest off again, which avoids
    // a second buffer.
    packed.resize(before + most);
    size_t size =
        ZSTD_compressCCtx(context.get(), packed.data() + before, most, texts.bytes.data() + from[i], length, 0);
    if (ZSTD_isError(size)) return fail(kIo, fmt::format("zstd: {}", ZSTD_getErrorName(size)));
    packed.resize(before + size);
    if (packed.size() > kMaxTextBytes) return batch_too_large();
    offsets.push_back(static_cast<uint32_t>(packed.size()));
  }
  single.bytes = std::move(packed).freeze();
  single.offsets = Buffer::adopt(std::move(offsets));
  return single;
}

// For texts of 3 and 4 bytes, the block has the header 2 and 20, the offsets 0, 3 and 7, and the 7
// bytes of text from position 20 on. TextReader::read_block() splits it at that position.
BlockOfValues text_block(const Texts& texts) {
  BlockOfValues block;
  block.description.mutable_variable()->set_bits_per_offset(32);
  MutableBuffer bytes;
  bytes.reserve(kBlockHeader + texts.offsets.size() + texts.bytes.size());
  bytes.append_value(static_cast<uint32_t>(texts.count));
  bytes.append_value(static_cast<uint32_t>(kBlockHeader + texts.offsets.size()));
  bytes.append(texts.offsets.data(), texts.offsets.size());
  bytes.append(texts.bytes.data(), texts.bytes.size());
  block.bytes = std::move(bytes).freeze();
  return block;
}

// Plain text comes under two descriptions, both read by TextReader. FSST is not handled here but
// by open_fsst().
Result<ValueReaderPtr> open_texts(const encodings::ArrayEncoding& description, const TypePtr& type) {
  if (!has_text(*type)) return damaged("it has texts for type " + type->display());
  if (description.has_variable() || description.block().scheme() == "none") return std::make_unique<TextReader>(type);
  if (description.block().scheme() == "zstd") return std::make_unique<ZstdReader>();
  return fail(kInvalidInput, "Unknown compression scheme: " + description.block().scheme());
}

}  // namespace tamber
