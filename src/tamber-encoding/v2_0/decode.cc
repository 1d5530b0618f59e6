#include "tamber-encoding/v2_0/decode.h"

#include <fmt/format.h>

#include "bitpack/bitpack.h"
#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "tamber-encoding/arrays.h"
#include "tamber-encoding/compress/lz4.h"
#include "tamber-encoding/compress/values.h"
#include "tamber-encoding/compress/zstd.h"
#include "tamber-encoding/damaged.h"
#include "tamber-encoding/packed_rows.h"

namespace tamber::v2_0 {
namespace {

using encodings::ArrayEncoding;

constexpr int kMaxDepth = 32;

Buffer cut(const Buffer& bytes, std::span<const ByteRange> ranges) {
  if (ranges.size() == 1) return bytes.slice(ranges[0].begin, ranges[0].size());
  MutableBuffer joined;
  for (const ByteRange& range : ranges) joined.append(bytes.data() + range.begin, range.size());
  return std::move(joined).freeze();
}

// Decoded offsets and nulls of text or lists. Pages store the end of each value; for nulls, the page's adjustment is
// added to the end.
struct Ends {
  ValidityBuilder validity;
  std::vector<int64_t> offsets = {0};
  std::vector<RowRange> content;  // the bytes or items of the values; no empty ranges
};

class PageDecoder {
 public:
  PageDecoder(const StoredPage& page, PageBytes& bytes) : page_(page), bytes_(bytes) {}

  // Returns null if bytes are missing, after requesting all that are known to be needed.
  Result<ArrayPtr> decode(const ArrayEncoding& encoding, const TypePtr& type, std::span<const RowRange> rows,
                          int depth = 0) {
    if (depth > kMaxDepth) return damaged("its description is nested too deeply");
    uint64_t count = count_rows(rows);
    switch (encoding.array_encoding_case()) {
      case ArrayEncoding::kNullable: {
        const auto& nullable = encoding.nullable();
        if (nullable.has_no_nulls()) return decode(nullable.no_nulls().values(), type, rows, depth + 1);
        if (nullable.has_all_nulls()) return make_nulls(type, count);
        if (!nullable.has_some_nulls()) return damaged("it does not tell its nulls");
        auto validity = TRY(decode(nullable.some_nulls().validity(), boolean(), rows, depth + 1));
        auto values = TRY(decode(nullable.some_nulls().values(), type, rows, depth + 1));
        if (!validity || !values) return nullptr;
        return with_validity(*values, validity->bits);
      }
      case ArrayEncoding::kFlat: return decode_flat(encoding.flat(), type, rows);
      case ArrayEncoding::kFixedSizeList: {
        const auto& list = encoding.fixed_size_list();
        uint64_t size = list.dimension();
        if (type->id != TypeId::FixedSizeList || type->size <= 0 || size != static_cast<uint32_t>(type->size))
          return damaged(fmt::format("lists of {} items for a column of type {}", size, type->display()));
        std::vector<RowRange> items(rows.begin(), rows.end());
        for (RowRange& range : items) {
          if (range.end > UINT64_MAX / size) return damaged("it has too many rows");
          range = {range.begin * size, range.end * size};
        }
        auto values = TRY(decode(list.items(), type->item()->type, items, depth + 1));
        return values ? make_fixed_list(type, count, std::move(values)) : nullptr;
      }
      case ArrayEncoding::kPackedStruct: return decode_packed(encoding.packed_struct(), type, rows);
      case ArrayEncoding::kBinary: return decode_bytes(encoding.binary(), type, rows, depth);
      case ArrayEncoding::kDictionary: return decode_dictionary(encoding.dictionary(), type, rows, depth);
      case ArrayEncoding::kBitpacked: return decode_bitpacked(encoding.bitpacked(), type, rows);
      case ArrayEncoding::kBitpackedForNonNeg:
        return decode_packed_chunks(encoding.bitpacked_for_non_neg(), type, rows);
      case ArrayEncoding::kFsst: return decode_fsst(encoding, type, rows, depth);
      case ArrayEncoding::kFixedSizeBinary: return decode_equal_texts(encoding.fixed_size_binary(), type, rows, depth);
      case ArrayEncoding::ARRAY_ENCODING_NOT_SET: return damaged("it has no description");
      default: return fail(kNotSupported, "a page is stored in a way that this version cannot read");
    }
  }

  // Appends the offsets of text or lists. `first`: the position of the page's content. Returns false if bytes are
  // missing.
  Result<bool> append_ends(const ArrayEncoding& encoding, uint64_t adjustment, std::span<const RowRange> rows,
                           uint64_t first, Ends& result, int depth = 0) {
    if (adjustment == 0 || adjustment > INT64_MAX) return damaged("its offsets have no adjustment for nulls");
    // The first value of a range begins where the value before it ends.
    std::vector<RowRange> wanted(rows.begin(), rows.end());
    for (RowRange& range : wanted) range.begin -= range.begin > 0;
    auto stored = TRY(decode(encoding, uint64(), wanted, depth + 1));
    if (!stored) return false;
    if (stored->null_count() > 0) return damaged("offsets are null");
    auto ends = stored->as<uint64_t>();
    uint64_t previous = 0;
    for (size_t at = 0; const RowRange& range : rows) {
      uint64_t begin = 0;
      if (range.begin > 0) {
        begin = ends[at++];
        if (begin >= adjustment) begin -= adjustment;
      }
      // Ends are below the adjustment and nulls at or above it, so one pass without branches finds both.
      bool any_null = false, ascending = begin >= previous;
      previous = begin;
      size_t count = range.size(), old = result.offsets.size();
      uint64_t shift = static_cast<uint64_t>(result.offsets.back()) - begin;
      result.offsets.resize(old + count);
      for (size_t i = 0; i < count; ++i) {
        uint64_t end = ends[at + i];
        bool null = end >= adjustment;
        end -= null ? adjustment : 0;
        any_null |= null;
        ascending &= end >= previous;
        previous = end;
        result.offsets[old + i] = static_cast<int64_t>(end + shift);
      }
      if (!ascending || previous >= adjustment) return damaged("offsets do not ascend");
      if (any_null)
        for (size_t i = 0; i < count; ++i) result.validity.append(ends[at + i] < adjustment);
      else
        result.validity.append(count, true);
      at += count;
      if (previous == begin) continue;
      auto& content = result.content;
      if (!content.empty() && content.back().end == first + begin)
        content.back().end = first + previous;
      else
        content.push_back({first + begin, first + previous});
    }
    return true;
  }

 private:
  Result<ByteRange> find_buffer(const encodings::Buffer& buffer) {
    auto type = buffer.buffer_type();
    const auto* buffers = type == encodings::Page     ? &page_.buffers
                          : type == encodings::Column ? page_.column_buffers.get()
                          : type == encodings::File   ? page_.file_buffers.get()
                                                      : nullptr;
    if (!buffers || buffer.buffer_index() >= buffers->size())
      return damaged(fmt::format("it has no buffer {}", buffer.buffer_index()));
    return (*buffers)[buffer.buffer_index()];
  }

  Result<ArrayPtr> decode_flat(const encodings::Flat& flat, const TypePtr& type, std::span<const RowRange> rows) {
    Layout layout = layout_of(*type);
    size_t width = layout == Layout::Fixed ? byte_width(*type).value_or(0) : 0;
    uint64_t bits = layout == Layout::Bits ? 1 : width * 8;
    if ((layout != Layout::Bits && layout != Layout::Fixed) || flat.bits_per_value() != bits)
      return damaged(fmt::format("values of {} bits for a column of type {}", flat.bits_per_value(), type->display()));
    uint64_t count = count_rows(rows);
    if (count == 0) return make_nulls(type, 0);
    if (bits == 0) return make_fixed(type, count, Buffer());
    if (rows.back().end > UINT64_MAX / bits - 1) return damaged("it has too many rows");
    std::vector<ByteRange> ranges;
    for (const RowRange& range : rows) ranges.push_back({range.begin * bits / 8, (range.end * bits + 7) / 8});
    if (bits > 1) {
      auto values = TRY(read(flat, std::move(ranges), UINT64_MAX));
      if (!values) return nullptr;
      return array_over(type, count, *std::move(values));
    }
    auto pieces = bytes_.get(TRY(in_file(flat.buffer(), std::move(ranges))));
    if (!pieces) return nullptr;
    if (rows.size() == 1) return make_boolean(Bitmap(pieces->front(), rows[0].begin % 8, count));
    BitmapBuilder joined(count);
    for (size_t i = 0; i < rows.size(); ++i) joined.append(Bitmap((*pieces)[i], rows[i].begin % 8, rows[i].size()));
    return make_boolean(std::move(joined).finish());
  }

  // The page also describes the encoding of each member, but their types are enough.
  Result<ArrayPtr> decode_packed(const encodings::PackedStruct& packed, const TypePtr& type,
                                 std::span<const RowRange> rows) {
    auto width = packed_width(*type);
    if (!width) return damaged("packed rows for a column of type " + type->display());
    encodings::Flat flat;
    flat.set_bits_per_value(*width * 8);
    *flat.mutable_buffer() = packed.buffer();
    auto stored = TRY(decode_flat(flat, fixed_size_binary(static_cast<int32_t>(*width)), rows));
    if (!stored) return nullptr;
    std::vector<ArrayPtr> members;
    const uint8_t* from = stored->values.data();
    for (const auto& member : type->fields) {
      size_t size = *byte_width(*member->type);
      MutableBuffer values(stored->length * size);
      copy_values(stored->length, size, from, *width, values.data(), size);
      members.push_back(array_over(member->type, stored->length, std::move(values).freeze()));
      from += size;
    }
    return make_struct(type, stored->length, std::move(members));
  }

  Result<std::vector<ByteRange>> in_file(const encodings::Buffer& of, std::vector<ByteRange> ranges) {
    ByteRange buffer = TRY(find_buffer(of));
    if (ranges.back().end > buffer.size()) return damaged("a buffer is too short");
    for (ByteRange& range : ranges) range = {buffer.begin + range.begin, buffer.begin + range.end};
    return ranges;
  }

  // Reads ascending ranges of a buffer, concatenated. `most`: the largest valid size of a compressed buffer's content.
  Result<std::optional<Buffer>> read(const encodings::Flat& flat, std::vector<ByteRange> ranges, uint64_t most) {
    if (!flat.has_compression() || flat.compression().scheme() == "none")
      return bytes_.get_joined(TRY(in_file(flat.buffer(), std::move(ranges))));
    const std::string& scheme = flat.compression().scheme();
    if (scheme != "zstd" && scheme != "lz4") return fail(kInvalidInput, "Unknown compression scheme: " + scheme);
    auto slot = bytes_.shared().unpacked.slot(page_.column, &flat);
    auto all = slot->peek();
    if (!all) {
      auto buffer = TRY(find_buffer(flat.buffer()));
      auto stored = bytes_.get({&buffer, 1});
      if (!stored) return std::nullopt;
      all = TRY(slot->get([&]() -> Result<Buffer> {
        if (scheme == "lz4") return unpack_lz4(stored->front().bytes());
        MutableBuffer unpacked;
        TRY(unpack_zstd(stored->front().bytes(), most, unpacked));
        return std::move(unpacked).freeze();
      }));
    }
    if (ranges.back().end > all->size()) return damaged("a buffer is too short");
    return cut(*all, ranges);
  }

  Result<ArrayPtr> decode_bytes(const encodings::Binary& binary, const TypePtr& type, std::span<const RowRange> rows,
                                int depth) {
    Layout layout = layout_of(*type);
    if (layout != Layout::Bytes32 && layout != Layout::Bytes64)
      return damaged("text for a column of type " + type->display());
    uint64_t count = count_rows(rows);
    if (count == 0) return make_nulls(type, 0);
    Ends ends;
    if (!TRY(append_ends(binary.indices(), binary.null_adjustment(), rows, 0, ends, depth))) return nullptr;
    auto& offsets = ends.offsets;
    if (layout == Layout::Bytes32 && offsets.back() > INT32_MAX) return batch_too_large();
    Buffer bytes;
    if (!ends.content.empty()) {
      if (!binary.bytes().has_flat() || binary.bytes().flat().bits_per_value() != 8)
        return damaged("text without bytes");
      std::vector<ByteRange> ranges;
      for (const RowRange& range : ends.content) ranges.push_back({range.begin, range.end});
      auto read_bytes = TRY(read(binary.bytes().flat(), std::move(ranges), binary.null_adjustment()));
      if (!read_bytes) return nullptr;
      bytes = *std::move(read_bytes);
    }
    return make_texts(type, std::move(offsets), std::move(bytes), std::move(ends.validity).finish());
  }

  // Bit-packed integers, as older writers stored them.
  Result<ArrayPtr> decode_bitpacked(const encodings::Bitpacked& packed, const TypePtr& type,
                                    std::span<const RowRange> rows) {
    size_t width = layout_of(*type) == Layout::Fixed ? byte_width(*type).value_or(0) : 0;
    uint64_t bits = packed.compressed_bits_per_value();
    if (bits == 0 || bits > width * 8 || width > 8 || packed.uncompressed_bits_per_value() != width * 8)
      return damaged(fmt::format("values of {} bits for a column of type {}", bits, type->display()));
    uint64_t count = count_rows(rows);
    if (count == 0) return make_nulls(type, 0);
    if (rows.back().end > UINT64_MAX / bits - 1) return damaged("it has too many rows");
    std::vector<ByteRange> ranges;
    for (const RowRange& range : rows) ranges.push_back({range.begin * bits / 8, (range.end * bits + 7) / 8});
    auto pieces = bytes_.get(TRY(in_file(packed.buffer(), std::move(ranges))));
    if (!pieces) return nullptr;
    MutableBuffer values(count * width);
    uint8_t* next = values.data();
    for (size_t i = 0; i < rows.size(); ++i) {
      uint64_t at = rows[i].begin * bits % 8;
      for (uint64_t row = 0; row < rows[i].size(); ++row, at += bits, next += width) {
        unsigned __int128 word = 0;  // a value of 64 bits can span nine bytes
        std::memcpy(&word, (*pieces)[i].data() + at / 8, (at + bits + 7) / 8 - at / 8);
        uint64_t value = static_cast<uint64_t>(word >> at % 8) << (64 - bits);
        value =
            packed.signed_() ? static_cast<uint64_t>(static_cast<int64_t>(value) >> (64 - bits)) : value >> (64 - bits);
        std::memcpy(next, &value, width);
      }
    }
    return make_fixed(type, count, std::move(values).freeze());
  }

  // Bit-packed integers in chunks of 1,024, all with the same number of bits.
  Result<ArrayPtr> decode_packed_chunks(const encodings::BitpackedForNonNeg& packed, const TypePtr& type,
                                        std::span<const RowRange> rows) {
    size_t width = layout_of(*type) == Layout::Fixed ? byte_width(*type).value_or(0) : 0;
    uint64_t bits = packed.compressed_bits_per_value();
    if (bits == 0 || bits > width * 8 || width > 8 || packed.uncompressed_bits_per_value() != width * 8)
      return damaged(fmt::format("values of {} bits for a column of type {}", bits, type->display()));
    uint64_t count = count_rows(rows), chunk_bytes = packed_size(bits);
    if (count == 0) return make_nulls(type, 0);
    if (rows.back().end > UINT64_MAX / chunk_bytes) return damaged("it has too many rows");
    std::vector<ByteRange> ranges;
    for (const RowRange& range : rows)
      ranges.push_back(
          {range.begin / kPackedValues * chunk_bytes, ((range.end - 1) / kPackedValues + 1) * chunk_bytes});
    auto pieces = bytes_.get(TRY(in_file(packed.buffer(), std::move(ranges))));
    if (!pieces) return nullptr;
    MutableBuffer values;
    values.reserve(count * width);
    std::vector<uint8_t> chunk(kPackedValues * width);
    for (size_t i = 0; i < rows.size(); ++i) {
      std::span<const uint8_t> from = (*pieces)[i].bytes();
      for (uint64_t row = rows[i].begin; row < rows[i].end; from = from.subspan(chunk_bytes)) {
        TRY(unpack_chunk(width * 8, bits, from, chunk));
        uint64_t at = row % kPackedValues, taken = std::min(rows[i].end - row, kPackedValues - at);
        values.append(chunk.data() + at * width, taken * width);
        row += taken;
      }
    }
    return make_fixed(type, count, std::move(values).freeze());
  }

  // FSST: the codes are stored like text.
  Result<ArrayPtr> decode_fsst(const ArrayEncoding& encoding, const TypePtr& type, std::span<const RowRange> rows,
                               int depth) {
    auto reader = TRY(ValueReader::open(encoding, type));
    auto codes = TRY(decode(encoding.fsst().binary(), binary(), rows, depth + 1));
    if (!codes) return nullptr;
    ValueBuilder texts(type);
    for (size_t i = 0; i < codes->length; ++i) {
      std::string_view text = codes->text(i);
      TRY(reader->read_text({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, texts));
    }
    return std::move(texts).finish(codes->validity);
  }

  // Text without offsets: all values have the same length.
  Result<ArrayPtr> decode_equal_texts(const encodings::FixedSizeBinary& texts, const TypePtr& type,
                                      std::span<const RowRange> rows, int depth) {
    Layout layout = layout_of(*type);
    uint64_t width = texts.byte_width(), count = count_rows(rows);
    if ((layout != Layout::Bytes32 && layout != Layout::Bytes64) || width > INT32_MAX)
      return damaged(fmt::format("texts of {} bytes for a column of type {}", width, type->display()));
    if (layout == Layout::Bytes32 && width * count > INT32_MAX) return batch_too_large();
    // Stored either as one wide value for each text, or as single bytes.
    std::vector<RowRange> wanted(rows.begin(), rows.end());
    TypePtr stored = fixed_size_binary(static_cast<int32_t>(width));
    if (width > 1 && innermost(texts.bytes()).flat().bits_per_value() == 8) {
      stored = uint8();
      for (RowRange& range : wanted) {
        if (range.end > UINT64_MAX / width) return damaged("it has too many rows");
        range = {range.begin * width, range.end * width};
      }
    }
    auto values = TRY(decode(texts.bytes(), stored, wanted, depth + 1));
    if (!values) return nullptr;
    if (stored->id == TypeId::UInt8 && values->null_count() > 0) return damaged("bytes are null");
    auto offsets = [&]<class Offset>(Offset) {
      std::vector<Offset> offsets(count + 1);
      for (uint64_t i = 0; i <= count; ++i) offsets[i] = static_cast<Offset>(i * width);
      return Buffer::adopt(std::move(offsets));
    };
    return make_bytes(type, count, layout == Layout::Bytes32 ? offsets(int32_t()) : offsets(int64_t()), values->values,
                      stored->id == TypeId::UInt8 ? Bitmap() : values->validity);
  }

  // Removes the outer encoding that stores nulls.
  static const ArrayEncoding& innermost(const ArrayEncoding& encoding) {
    const ArrayEncoding* at = &encoding;
    while (at->nullable().has_no_nulls() || at->nullable().has_some_nulls())
      at = at->nullable().has_no_nulls() ? &at->nullable().no_nulls().values() : &at->nullable().some_nulls().values();
    return *at;
  }

  Result<ArrayPtr> decode_dictionary(const encodings::Dictionary& dictionary, const TypePtr& type,
                                     std::span<const RowRange> rows, int depth) {
    bool plain = type->id != TypeId::Dictionary;
    if (dictionary.items().nullable().has_all_nulls()) return make_nulls(type, count_rows(rows));
    TypePtr stored_key = plain ? uint8() : TRY(key_type(dictionary.indices(), type->key));
    auto keys = TRY(decode(dictionary.indices(), stored_key, rows, depth + 1));
    // The dictionary can have a long text for each row of the page. Few rows read only their entries, until so many
    // were read that sharing the whole dictionary is faster.
    auto whole = bytes_.shared().dictionaries.slot(page_.column, &dictionary);
    const uint64_t count = count_rows(rows), needed = whole->rows += count, all = dictionary.num_dictionary_items();
    const uint64_t size = page_.buffers.empty() ? 0 : page_.buffers.back().size();
    const uint64_t blocks = needed * bytes_.block_size();
    bool few = !plain && needed < all / 16 && blocks < size / 16;
    // The same for long texts that several rows share. Not in buckets, whose blocks are larger: there, pages that were
    // read stay in memory.
    if (bytes_.block_size() <= 4096) few |= needed < all / 4 && blocks < size / 256;
    ArrayPtr column;
    if (few) {
      if (keys && plain) keys = keys_from_zero(*keys);
      if (keys) column = TRY(decode_used(dictionary, *keys, plain ? platform::dictionary(uint8(), type) : type, depth));
      if (column && plain) column = TRY(cast(column, type));
    } else {
      auto items = TRY(entries(dictionary, plain ? type : type->value, depth));
      if (keys && items) column = TRY(plain ? look_up(*keys, *items) : dictionary_column(*keys, items, type));
    }
    if (!column) whole->rows -= count;  // these will be decoded again
    return column;
  }

  // A column whose dictionary has only the entries of these rows.
  Result<ArrayPtr> decode_used(const encodings::Dictionary& dictionary, const Array& keys, const TypePtr& type,
                               int depth) {
    std::vector<uint64_t> entry_of(keys.length);  // 0 for null
    visit_width(*byte_width(*keys.type), [&]<class T>(T) {
      for (size_t i = 0; i < keys.length; ++i)
        if (keys.is_valid(i)) entry_of[i] = keys.as<T>()[i];
    });
    std::vector<uint64_t> used = entry_of;
    std::ranges::sort(used);
    used.erase(std::unique(used.begin(), used.end()), used.end());
    if (!used.empty() && used.back() >= dictionary.num_dictionary_items())
      return damaged("a key lies outside of its dictionary");
    std::vector<RowRange> ranges;
    for (uint64_t entry : used) {
      if (ranges.empty() || ranges.back().end != entry) ranges.push_back({entry, entry});
      ++ranges.back().end;
    }
    auto items = TRY(decode(dictionary.items(), type->value, ranges, depth + 1));
    if (!items) return nullptr;
    for (uint64_t& entry : entry_of) entry = std::ranges::lower_bound(used, entry) - used.begin();
    return dictionary_column(*make_fixed(uint64(), std::move(entry_of), keys.validity), items, type);
  }

  // The whole dictionary, cached for all batches. Two reads of a file may need different types.
  Result<ArrayPtr> entries(const encodings::Dictionary& dictionary, const TypePtr& type, int depth) {
    auto slot = bytes_.shared().dictionaries.slot(page_.column, &dictionary);
    if (auto known = slot->peek(); known && *(*known)->type == *type) return *known;
    uint64_t count = dictionary.num_dictionary_items(), size = 0;
    for (const ByteRange& buffer : page_.buffers) size += buffer.size();
    if (count / 8 > size) return damaged(fmt::format("a dictionary of {} entries", count));
    RowRange all{0, count};
    auto items = TRY(decode(dictionary.items(), type, std::span(&all, count > 0), depth + 1));
    if (!items) return nullptr;
    // Another thread may have loaded it first, with another type.
    auto kept = *TRY(slot->get([&]() -> Result<ArrayPtr> { return items; }));
    return *kept->type == *type ? kept : items;
  }

  // Key k becomes k - 1, and 0 becomes null.
  static ArrayPtr keys_from_zero(const Array& keys) {
    std::vector<uint8_t> numbers(keys.length);
    BitmapBuilder valid(keys.length);
    for (size_t i = 0; i < keys.length; ++i) {
      uint8_t key = keys.is_valid(i) ? keys.as<uint8_t>()[i] : 0;
      numbers[i] = key - (key > 0);
      valid.append(key > 0);
    }
    return make_fixed(uint8(), std::move(numbers), std::move(valid).finish());
  }

  // Key 0 means null, key k means entry k - 1.
  static Result<ArrayPtr> look_up(const Array& indices, const Array& items) {
    std::vector<uint32_t> positions(indices.length);
    ValidityBuilder valid;
    auto keys = indices.as<uint8_t>();
    for (size_t i = 0; i < keys.size(); ++i) {
      bool present = keys[i] != 0 && indices.is_valid(i);
      if (present && keys[i] > items.length) return damaged("a key lies outside of its dictionary");
      positions[i] = present ? keys[i] - 1 : 0;
      valid.append(present);
    }
    if (items.length == 0) return make_nulls(items.type, positions.size());
    auto values = TRY(take(items, positions));
    return with_validity(*values, bitmap_and(values->validity, std::move(valid).finish()));
  }

  // Stored keys can be wider than the column's key type, if the dictionary of the page was too large for it.
  static Result<TypePtr> key_type(const ArrayEncoding& encoding, const TypePtr& own) {
    const ArrayEncoding& stored = innermost(encoding);
    if (stored.nullable().has_all_nulls()) return own;
    uint64_t bits = stored.has_bitpacked()               ? stored.bitpacked().uncompressed_bits_per_value()
                    : stored.has_bitpacked_for_non_neg() ? stored.bitpacked_for_non_neg().uncompressed_bits_per_value()
                                                         : stored.flat().bits_per_value();
    if (bits == *byte_width(*own) * 8) return own;
    if (bits == 32) return uint32();
    return damaged(fmt::format("dictionary keys of {} bits", bits));
  }

  const StoredPage& page_;
  PageBytes& bytes_;
};

// The buffer of a page whose values can be copied as they are: fixed width, no nulls, not compressed.
std::optional<ByteRange> plain_buffer(const StoredPage& page, const DataType& type) {
  const DataType* of = &type;
  const ArrayEncoding* at = &page.description;
  while (at->nullable().has_no_nulls()) {
    at = &at->nullable().no_nulls().values();
    if (!at->has_fixed_size_list()) continue;
    if (of->id != TypeId::FixedSizeList || at->fixed_size_list().dimension() != static_cast<uint32_t>(of->size))
      return std::nullopt;
    of = of->item()->type.get();
    at = &at->fixed_size_list().items();
  }
  const auto& flat = at->flat();
  if (!at->has_flat() || flat.has_compression() || layout_of(*of) != Layout::Fixed ||
      flat.bits_per_value() != byte_width(*of).value_or(0) * 8 || flat.buffer().buffer_type() != encodings::Page ||
      flat.buffer().buffer_index() >= page.buffers.size())
    return std::nullopt;
  return page.buffers[flat.buffer().buffer_index()];
}

// Fast path for numbers and vectors: if all pages have plain buffers, reads them directly into one array.
Result<std::optional<std::vector<ByteRange>>> plain_ranges(std::span<const PageRows> pages, const DataType& type) {
  size_t width = byte_width(type).value_or(0);
  if (width == 0 || type.id == TypeId::Dictionary) return std::nullopt;
  std::vector<ByteRange> ranges;
  for (const auto& [page, rows] : pages) {
    auto buffer = plain_buffer(*page, type);
    if (!buffer) return std::nullopt;
    if (rows.back().end > buffer->size() / width) return damaged("a buffer is too short");
    for (const RowRange& range : rows)
      ranges.push_back({buffer->begin + range.begin * width, buffer->begin + range.end * width});
  }
  return ranges;
}

}  // namespace

Result<ArrayPtr> decode_values(std::span<const PageRows> pages, const TypePtr& type, PageBytes& bytes) {
  if (pages.empty()) return make_nulls(type, 0);
  if (auto ranges = TRY(plain_ranges(pages, *type))) {
    auto values = bytes.get_joined(*ranges);
    if (!values) return nullptr;
    size_t rows = values->size() / *byte_width(*type);
    return array_over(type, rows, *std::move(values));
  }
  std::vector<ArrayPtr> parts;
  bool complete = true;
  for (const auto& [page, rows] : pages) {
    parts.push_back(TRY(PageDecoder(*page, bytes).decode(page->description, type, rows)));
    complete &= parts.back() != nullptr;
  }
  return complete ? concat(parts) : nullptr;
}

Result<ArrayPtr> make_texts(const TypePtr& type, std::vector<int64_t> offsets, Buffer bytes, Bitmap validity) {
  size_t count = offsets.size() - 1;
  if (layout_of(*type) == Layout::Bytes64)
    return make_bytes(type, count, Buffer::adopt(std::move(offsets)), std::move(bytes), std::move(validity));
  if (offsets.back() > INT32_MAX) return batch_too_large();
  MutableBuffer narrow(offsets.size() * 4);
  for (size_t i = 0; i < offsets.size(); ++i) narrow.as<int32_t>()[i] = static_cast<int32_t>(offsets[i]);
  return make_bytes(type, count, std::move(narrow).freeze(), std::move(bytes), std::move(validity));
}

Result<std::optional<DecodedLists>> decode_lists(std::span<const PageRows> pages, PageBytes& bytes) {
  Ends ends;
  bool complete = true;
  for (const auto& [page, rows] : pages) {
    if (!page->description.has_list()) return damaged("Expected a list column");
    const auto& list = page->description.list();
    if (list.null_offset_adjustment() <= list.num_items()) return damaged("it does not tell its lists' items");
    complete &= TRY(PageDecoder(*page, bytes)
                        .append_ends(list.offsets(), list.null_offset_adjustment(), rows, page->first_item, ends));
    if (!ends.content.empty() && ends.content.back().end > page->first_item + list.num_items())
      return damaged("its lists have more items than it tells");
  }
  if (!complete) return std::nullopt;
  return DecodedLists{std::move(ends.validity).finish(), std::move(ends.offsets), std::move(ends.content)};
}

}  // namespace tamber::v2_0
