/*
 * Decodes chosen rows of one stored page into an array by following the page's nested description.
 * PageDecoder::decode() handles one level, translates the wanted rows into those of the level
 * below and puts the results together; at the bottom, read() fetches byte ranges through
 * PageBytes. If bytes are missing, a null or empty result passes up through all levels instead of
 * an error. Each entry function makes a new PageDecoder, so only PageBytes carries anything from
 * one call to the next.
 */
#include "tamber-encoding/decode.h"

#include <fmt/format.h>
#include <zstd.h>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"

namespace tamber {
namespace {

using encodings::ArrayEncoding;

// Descriptions come from the file, and decode() calls itself for each level, so without a bound
// the nesting could use up the stack.
constexpr int kMostDepth = 32;

std::unexpected<Error> damaged(std::string what) { return fail(kIo, "a page is damaged: " + std::move(what)); }

// Rows 2 to 5 of lists with 3 items are items 6 to 15.
std::vector<RowRange> scaled(std::span<const RowRange> rows, uint64_t by) {
  std::vector<RowRange> result(rows.begin(), rows.end());
  for (RowRange& range : result) range = {range.begin * by, range.end * by};
  return result;
}

Result<Buffer> unpack_zstd(const Buffer& packed) {
  // Frames may follow each other, and need not say how much they hold.
  std::unique_ptr<ZSTD_DStream, decltype(&ZSTD_freeDStream)> stream(ZSTD_createDStream(), ZSTD_freeDStream);
  if (!stream) return fail(kOutOfMemory, "zstd");
  MutableBuffer out;
  ZSTD_inBuffer in{packed.data(), packed.size(), 0};
  size_t state = 0;
  // A state above 0 means that the frame has more to give or to read, even when the input is used
  // up. If then neither side moves, the frame was cut off.
  while (in.pos < in.size || state > 0) {
    size_t at = out.size(), before = in.pos;
    out.resize(at + ZSTD_DStreamOutSize());
    ZSTD_outBuffer to{out.data() + at, ZSTD_DStreamOutSize(), 0};
    state = ZSTD_decompressStream(stream.get(), &to, &in);
    if (ZSTD_isError(state)) return damaged(fmt::format("zstd: {}", ZSTD_getErrorName(state)));
    out.resize(at + to.pos);
    if (to.pos == 0 && in.pos == before) return damaged("zstd: incomplete frame");
  }
  return std::move(out).freeze();
}

// The ends of values or lists, stored with nulls raised by an adjustment, as offsets that begin at 0.
struct Ends {
  Bitmap validity;
  // One more than there are values; value i lies between offsets i and i + 1.
  std::vector<int64_t> offsets;
  std::vector<RowRange> content;  // what the values span, in the numbering of the page; without empty ranges
};

// Keeps references only: the page and the bytes must outlive it.
class PageDecoder {
 public:
  PageDecoder(const StoredPage& page, PageBytes& bytes) : page_(page), bytes_(bytes) {}

  // Null when bytes are missing; all that is known to be needed has been asked for then.
  Result<ArrayPtr> decode(const ArrayEncoding& encoding, const TypePtr& type, std::span<const RowRange> rows,
                          int depth = 0) {
    if (depth > kMostDepth) return damaged("its description is nested too deeply");
    uint64_t count = count_rows(rows);
    switch (encoding.array_encoding_case()) {
      case ArrayEncoding::kNullable: {
        const auto& nullable = encoding.nullable();
        if (nullable.has_no_nulls()) return decode(nullable.no_nulls().values(), type, rows, depth + 1);
        // Nothing is stored for such a page, so nothing is read.
        if (nullable.has_all_nulls()) return make_nulls(type, count);
        if (!nullable.has_some_nulls()) return damaged("it does not tell its nulls");
        auto validity = TRY(decode(nullable.some_nulls().validity(), boolean(), rows, depth + 1));
        auto values = TRY(decode(nullable.some_nulls().values(), type, rows, depth + 1));
        // Tested only after both calls, so that the values' bytes are asked for even when those of
        // the validity are missing.
        if (!validity || !values) return nullptr;
        // The nulls are stored as booleans, whose bits serve as the validity.
        return with_validity(*values, validity->bits);
      }
      case ArrayEncoding::kFlat: return decode_flat(encoding.flat(), type, rows);
      case ArrayEncoding::kFixedSizeList: {
        const auto& list = encoding.fixed_size_list();
        if (type->id != TypeId::FixedSizeList || type->size <= 0 ||
            list.dimension() != static_cast<uint32_t>(type->size))
          return damaged(fmt::format("lists of {} items for a column of type {}", list.dimension(), type->display()));
        // Row r has the items from r * dimension on, so the ranges just scale.
        auto items = TRY(decode(list.items(), type->item()->type, scaled(rows, list.dimension()), depth + 1));
        return items ? make_fixed_list(type, count, std::move(items)) : nullptr;
      }
      case ArrayEncoding::kBinary: return decode_bytes(encoding.binary(), type, rows, depth);
      case ArrayEncoding::kDictionary: return decode_dictionary(encoding.dictionary(), type, rows, depth);
      case ArrayEncoding::ARRAY_ENCODING_NOT_SET: return damaged("it has no description");
      default: return fail(kNotSupported, "a page is stored in a way that this version cannot read");
    }
  }

  // Nothing when bytes are missing.
  Result<std::optional<Ends>> decode_ends(const ArrayEncoding& encoding, uint64_t adjustment,
                                          std::span<const RowRange> rows, int depth = 0) {
    // The end before a range is where its first value begins.
    std::vector<RowRange> wanted(rows.begin(), rows.end());
    // Rows 5 to 8 also need end 4, while rows 0 to 3 have none before them and begin at 0.
    for (RowRange& range : wanted) range.begin -= range.begin > 0;
    auto stored = TRY(decode(encoding, uint64(), wanted, depth + 1));
    if (!stored) return std::nullopt;
    if (stored->null_count() > 0) return damaged("offsets are null");
    auto ends = stored->as<uint64_t>();
    Ends result;
    result.offsets.reserve(count_rows(rows) + 1);
    result.offsets.push_back(0);
    ValidityBuilder validity;
    size_t at = 0;
    for (const RowRange& range : rows) {
      uint64_t begin = 0;
      if (range.begin > 0) {
        // Takes the additional end, so that `at` then points to the first end of the range itself.
        begin = ends[at++];
        // The value before the range may be null, and its end is then raised too.
        if (begin >= adjustment) begin -= adjustment;
      }
      // Ends are below the adjustment and nulls at or above it, so one pass without branches finds both.
      int64_t shift = result.offsets.back() - static_cast<int64_t>(begin);
      uint64_t previous = begin;
      size_t count = range.size(), first = result.offsets.size();
      result.offsets.resize(first + count);
      bool any_null = false, ascending = true;
      for (size_t i = 0; i < count; ++i) {
        uint64_t end = ends[at + i];
        bool null = end >= adjustment;
        // With an adjustment of 100, the ends 3, 103, 7 give the offsets 0, 3, 3, 7, and the
        // second value is null.
        end -= null ? adjustment : 0;
        any_null |= null;
        ascending &= end >= previous;
        previous = end;
        result.offsets[first + i] = static_cast<int64_t>(end) + shift;
      }
      // Once the ends are known to ascend, the last one is the largest, and testing it covers the
      // range. With an adjustment of 0 every end counts as null, and only ends of 0 pass.
      if (!ascending || previous >= std::max<uint64_t>(adjustment, 1)) return damaged("offsets do not ascend");
      // Ranges without nulls skip the second pass.
      if (any_null)
        for (size_t i = 0; i < count; ++i) validity.append(ends[at + i] < adjustment);
      else
        validity.append(count, true);
      at += count;
      // Keeps the stored numbering, unlike the offsets: the bytes or items still have to be found
      // in the page. The sizes of these ranges add up to the last offset.
      if (previous > begin) result.content.push_back({begin, previous});
    }
    result.validity = std::move(validity).finish();
    return result;
  }

 private:
  Result<ByteRange> find_buffer(const encodings::Buffer& buffer) {
    // The index comes from the file and is tested before use.
    if (buffer.buffer_type() != encodings::Page || buffer.buffer_index() >= page_.buffers.size())
      return damaged(fmt::format("it has no buffer {}", buffer.buffer_index()));
    return page_.buffers[buffer.buffer_index()];
  }

  Result<ArrayPtr> decode_flat(const encodings::Flat& flat, const TypePtr& type, std::span<const RowRange> rows) {
    // Booleans take one bit each, so their width in bytes is set aside.
    auto width = type->id == TypeId::Boolean ? std::nullopt : byte_width(*type);
    Layout layout = layout_of(*type);
    uint64_t bits = type->id == TypeId::Boolean ? 1 : width.value_or(0) * 8;
    if ((layout != Layout::Bits && layout != Layout::Fixed) || flat.bits_per_value() != bits)
      return damaged(fmt::format("values of {} bits for a column of type {}", flat.bits_per_value(), type->display()));
    uint64_t count = count_rows(rows);
    // Without rows there would be no ranges, while read() and the code below look at the last
    // range and the first piece.
    if (count == 0) return make_nulls(type, 0);
    if (bits == 0) return make_fixed(type, count, Buffer());
    std::vector<ByteRange> ranges;
    // The beginning is rounded down and the end up to whole bytes. Booleans 10 to 20 need bytes 1
    // to 3, and the first of them is then bit 10 % 8 = 2 of the piece; 32-bit values 10 to 20 need
    // bytes 40 to 80.
    for (const RowRange& range : rows) ranges.push_back({range.begin * bits / 8, (range.end * bits + 7) / 8});
    auto pieces = TRY(read(flat, ranges));
    if (!pieces) return nullptr;
    if (bits == 1) {
      // A single range uses the bytes as they are, with its offset in bits.
      if (rows.size() == 1) return make_boolean(Bitmap(pieces->front(), rows[0].begin % 8, count));
      BitmapBuilder joined(count);
      // Each piece begins at a bit of its own, so joining bytes would misplace the bits.
      for (size_t i = 0; i < rows.size(); ++i) joined.append(Bitmap((*pieces)[i], rows[i].begin % 8, rows[i].size()));
      return make_boolean(std::move(joined).finish());
    }
    // A single piece is used without joining.
    Buffer values = std::move(pieces->front());
    if (pieces->size() > 1) {
      MutableBuffer joined;
      joined.reserve(count * *width);
      joined.append(values.data(), values.size());
      for (size_t i = 1; i < pieces->size(); ++i) joined.append((*pieces)[i].data(), (*pieces)[i].size());
      values = std::move(joined).freeze();
    }
    // The lowest set bit of the width, at most 16: 4 gives 4, 12 gives 4 and 32 gives 16. Pieces
    // can begin at any byte of a page, while typed access needs aligned values; fixed-size binary
    // is only read as bytes.
    size_t alignment = type->id == TypeId::FixedSizeBinary ? 1 : std::min<size_t>(*width & -*width, 16);
    return make_fixed(type, count, values.aligned_to(alignment));
  }

  // Ranges of a buffer, which may be compressed.
  Result<std::optional<std::vector<Buffer>>> read(const encodings::Flat& flat, std::vector<ByteRange> ranges) {
    ByteRange buffer = TRY(find_buffer(flat.buffer()));
    uint64_t size = buffer.end - buffer.begin;
    bool packed = flat.has_compression() && flat.compression().scheme() != "none";
    if (packed && flat.compression().scheme() != "zstd")
      return fail(kNotSupported, fmt::format("compression scheme \"{}\"", flat.compression().scheme()));
    std::vector<Buffer> pieces;
    if (packed) {
      // The whole buffer is needed, however few the ranges, because a zstd frame cannot be entered
      // in the middle.
      auto stored = bytes_.get({&buffer, 1});
      if (!stored) return std::nullopt;
      // The place where the compressed buffer begins serves as its key.
      Buffer all = TRY(bytes_.unpacked().get(buffer.begin, [&] { return unpack_zstd(stored->front()); }));
      // From here on the ranges refer to the decompressed bytes, so their size counts.
      size = all.size();
      if (ranges.back().end > size) return damaged("a buffer is too short");
      for (const ByteRange& range : ranges) pieces.push_back(all.slice(range.begin, range.end - range.begin));
      return pieces;
    }
    if (ranges.back().end > size) return damaged("a buffer is too short");
    // Ranges counted from the start of the buffer until now; bytes_ takes them on the same scale
    // as page_.buffers.
    for (ByteRange& range : ranges) range = {buffer.begin + range.begin, buffer.begin + range.end};
    return bytes_.get(ranges);
  }

  Result<ArrayPtr> decode_bytes(const encodings::Binary& binary, const TypePtr& type, std::span<const RowRange> rows,
                                int depth) {
    Layout layout = layout_of(*type);
    if (layout != Layout::Bytes32 && layout != Layout::Bytes64)
      return damaged("text for a column of type " + type->display());
    uint64_t count = count_rows(rows);
    auto ends = TRY(decode_ends(binary.indices(), binary.null_adjustment(), rows, depth));
    if (!ends) return nullptr;
    Buffer bytes;
    // If all texts are empty or null, the bytes are neither needed nor looked at.
    if (!ends->content.empty()) {
      if (!binary.bytes().has_flat() || binary.bytes().flat().bits_per_value() != 8)
        return damaged("text without bytes");
      std::vector<ByteRange> ranges;
      // One unit of content is one byte here.
      for (const RowRange& range : ends->content) ranges.push_back({range.begin, range.end});
      auto pieces = TRY(read(binary.bytes().flat(), std::move(ranges)));
      if (!pieces) return nullptr;
      if (pieces->size() == 1) {
        bytes = std::move(pieces->front());
      } else {
        MutableBuffer joined;
        joined.reserve(static_cast<size_t>(ends->offsets.back()));
        // Pieces follow in the order of the ranges, which is the order in which decode_ends()
        // shifted the offsets.
        for (const Buffer& piece : *pieces) joined.append(piece.data(), piece.size());
        bytes = std::move(joined).freeze();
      }
    }
    if (layout == Layout::Bytes64)
      return make_bytes(type, count, Buffer::adopt(std::move(ends->offsets)), std::move(bytes),
                        std::move(ends->validity));
    if (ends->offsets.back() > INT32_MAX)
      return fail(kArrowError,
                  "A single batch had more than i32::MAX values and so a large container type is required");
    MutableBuffer narrow(ends->offsets.size() * 4);
    // Offsets never descend, so the test of the last one above makes each of these casts fit.
    for (size_t i = 0; i < ends->offsets.size(); ++i) narrow.as<int32_t>()[i] = static_cast<int32_t>(ends->offsets[i]);
    return make_bytes(type, count, std::move(narrow).freeze(), std::move(bytes), std::move(ends->validity));
  }

  Result<ArrayPtr> decode_dictionary(const encodings::Dictionary& dictionary, const TypePtr& type,
                                     std::span<const RowRange> rows, int depth) {
    uint32_t entries = dictionary.num_dictionary_items();
    RowRange all{0, entries};
    // Has no range at all if the dictionary is empty, as an empty range would still be a range to
    // read.
    std::span<const RowRange> all_entries(&all, entries > 0);
    if (type->id != TypeId::Dictionary) {
      // Key 0 is null, key k is entry k - 1.
      auto indices = TRY(decode(dictionary.indices(), uint8(), rows, depth + 1));
      // Decoded before testing the indices, so that bytes missing for either are asked for
      // together.
      auto items = TRY(decode(dictionary.items(), type, all_entries, depth + 1));
      if (!indices || !items) return nullptr;
      std::vector<uint32_t> positions(indices->length);
      BitmapBuilder valid(indices->length);
      auto keys = indices->as<uint8_t>();
      for (size_t i = 0; i < keys.size(); ++i) {
        // A key equal to the length is valid, since keys are one higher than entries: with 3
        // entries, keys run from 0 to 3.
        if (keys[i] > items->length) return damaged("a key lies outside of its dictionary");
        // Null rows take entry 0, so that take() has a position inside of the items; the validity
        // hides it.
        positions[i] = keys[i] ? keys[i] - 1 : 0;
        valid.append(keys[i] != 0);
      }
      // No entry exists that position 0 could mean. After the test above, all keys are 0, so all
      // rows are null.
      if (items->length == 0) return make_nulls(type, positions.size());
      auto values = TRY(take(*items, positions));
      // A row is null if its key is 0 or if its entry is null.
      Bitmap validity = both(values->validity, std::move(valid).finish());
      return with_validity(*values, validity.all() ? Bitmap() : std::move(validity));
    }
    // The stored width is taken from the description, because decode_flat() refuses a type of
    // another width.
    TypePtr stored_key = TRY(key_type(dictionary.indices(), type->key));
    auto keys = TRY(decode(dictionary.indices(), stored_key, rows, depth + 1));
    auto items = TRY(decode(dictionary.items(), type->value, all_entries, depth + 1));
    if (!keys || !items) return nullptr;
    return dictionary_column(*keys, items, type);
  }

  // Keys may be stored wider than the column's own: then their dictionary once outgrew these.
  Result<TypePtr> key_type(const ArrayEncoding& encoding, const TypePtr& own) {
    const ArrayEncoding* at = &encoding;
    for (int depth = 0; at->has_nullable() && depth < kMostDepth; ++depth) {
      // No keys are stored, so the column's own type will do.
      if (at->nullable().has_all_nulls()) return own;
      at = at->nullable().has_no_nulls() ? &at->nullable().no_nulls().values() : &at->nullable().some_nulls().values();
    }
    // If this level is not flat, protobuf gives a default message with 0 bits, which ends in the
    // error below.
    uint64_t bits = at->flat().bits_per_value();
    if (bits == *byte_width(*own) * 8) return own;
    if (bits == 32) return uint32();
    return damaged(fmt::format("dictionary keys of {} bits", bits));
  }

  // Rows whose entry is null become null rows, and keys take the column's own width.
  static Result<ArrayPtr> dictionary_column(const Array& keys, const ArrayPtr& items, const TypePtr& type) {
    size_t rows = keys.length;
    size_t entries = items->length;
    bool null_entries = items->null_count() > 0;
    BitmapBuilder valid(rows);
    std::vector<uint64_t> wide(rows);
    bool inside = true;
    visit_width(*byte_width(*keys.type), [&]<class T>(T) {
      auto stored = keys.as<T>();
      for (size_t i = 0; i < rows; ++i) {
        bool present = keys.is_valid(i);
        // Only keys of present rows are tested; a null row may have any number stored.
        inside &= !present || stored[i] < entries;
        // `inside` also keeps is_valid() from being called with a key beyond the entries. Once
        // false it stays false, and the result is given up after the loop.
        present = present && inside && (!null_entries || items->is_valid(stored[i]));
        valid.append(present);
        wide[i] = present ? stored[i] : 0;
      }
    });
    if (!inside) return damaged("a key lies outside of its dictionary");
    Bitmap validity = std::move(valid).finish();
    if (validity.all()) validity = {};
    // Keys of the column's own type are used as stored, without the copy in `wide`.
    if (*keys.type == *type->key && (!validity.present() || entries > 0))
      return make_dictionary(type, rows, keys.values, items, std::move(validity));
    // Fails if a key does not fit: 300 is too large for 8 bits. `wide` is not moved here, because
    // the fallback still needs it.
    auto narrow = cast(make_fixed(uint64(), wide), type->key);
    if (narrow) return make_dictionary(type, rows, (*narrow)->values, items, std::move(validity));
    // Too many entries for the keys; these rows may still need few enough of them.
    auto plain = make_dictionary(dictionary(uint64(), type->value), rows, Buffer::adopt(std::move(wide)), items,
                                 std::move(validity));
    // Goes through the plain values and builds a new dictionary from them. If that one also has
    // too many entries for the keys, the error goes to the caller.
    return TRY(cast(TRY(cast(plain, type->value)), type));
  }

  const StoredPage& page_;
  PageBytes& bytes_;
};

}  // namespace

// Ranges are added up as they are, without merging: 0 to 3 and 5 to 9 are 7 rows.
uint64_t count_rows(std::span<const RowRange> rows) {
  uint64_t count = 0;
  for (const RowRange& range : rows) count += range.size();
  return count;
}

// Gives null if bytes are missing, after asking `bytes` for them.
Result<ArrayPtr> decode_values(const StoredPage& page, const TypePtr& type, std::span<const RowRange> rows,
                               PageBytes& bytes) {
  return PageDecoder(page, bytes).decode(page.description, type, rows);
}

Result<std::optional<DecodedLists>> decode_list_offsets(const StoredPage& page, std::span<const RowRange> rows,
                                                        PageBytes& bytes) {
  if (!page.description.has_list()) return damaged("lists are missing");
  const auto& list = page.description.list();
  // Reads the offsets only. The items are left to the caller, who learns from the content which of
  // them the rows need, in the page's own numbering.
  auto ends = TRY(PageDecoder(page, bytes).decode_ends(list.offsets(), list.null_offset_adjustment(), rows));
  if (!ends) return std::nullopt;
  if (!ends->content.empty() && ends->content.back().end > list.num_items()) return damaged("offsets exceed the items");
  return DecodedLists{std::move(ends->validity), std::move(ends->offsets), std::move(ends->content)};
}

}  // namespace tamber
