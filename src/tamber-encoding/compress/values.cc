/*
 * Chooses how a column's values are stored and turns them into chunks, single values or one block;
 * the other way round, it opens a reader that fits a stored description. The choice goes by type
 * first and, for text, by total size and longest value. ValueReader::open dispatches on the kind
 * in the description, and the base methods of ValueReader answer with an error, so a scheme
 * overrides just the ways of reading that it supports. Readers append to a ValueBuilder, which
 * finish() consumes to make one array.
 */
#include "tamber-encoding/compress/values.h"

#include <fmt/format.h>

#include "tamber-encoding/compress/kinds.h"

namespace tamber {
namespace {

// FSST needs at least this much text to be worth its symbol table, and texts longer than kShortText.
constexpr size_t kLeastForSymbols = 4 << 20;
constexpr uint32_t kShortText = 4;
// Texts longer than this are compressed with zstd, one by one.
constexpr uint32_t kLongText = 32 << 10;

std::unexpected<Error> not_implemented(std::string_view what) {
  return fail(kNotSupported, fmt::format("not yet implemented: {}", what));
}

// Applies FSST, then `compress` to the codes.
template <class Compress>
auto with_symbols(Texts texts, Compress compress) -> decltype(compress(texts)) {
  // This comes first because it leaves the codes in `texts` for `compress`. Its description then
  // becomes the binary inside of the FSST one, and must be moved there before mutable_fsst()
  // replaces it, or the inner description would be lost.
  encodings::Fsst fsst = TRY(pack_with_symbols(texts));
  auto compressed = TRY(compress(std::move(texts)));
  *fsst.mutable_binary() = std::move(compressed.description);
  *compressed.description.mutable_fsst() = std::move(fsst);
  return compressed;
}

// Both must hold: 4,194,304 bytes whose longest text has 5 bytes qualify, but not if the longest
// has 4.
bool worth_symbols(const Texts& texts) {
  return texts.bytes.size() >= kLeastForSymbols && texts.longest() > kShortText;
}

}  // namespace

Result<ChunkedValues> compress_chunks(const Array& values, const Metadata& metadata, size_t most) {
  if (has_text(*values.type)) {
    Texts texts = TRY(texts_of(values));
    return worth_symbols(texts) ? with_symbols(std::move(texts), text_chunks) : text_chunks(texts);
  }
  // Structs return before the field's setting is read, as texts do, so the setting decides on bit
  // packing alone.
  if (values.type->id == TypeId::Struct) return packed_struct_chunks(values, most);
  auto asked = metadata.find("tamber-encoding:compression");
  // A field without the setting allows packing. bitpacked_chunks() may still give nothing, and
  // then the values stay flat.
  if (asked == metadata.end() || asked->second != "none")
    if (auto packed = TRY(bitpacked_chunks(values))) return *std::move(packed);
  return flat_chunks(values, most);
}

Result<SingleValues> compress_singly(const Array& values) {
  if (!has_text(*values.type)) return flat_singly(values);
  Texts texts = TRY(texts_of(values));
  // Must be asked before worth_symbols(), which holds for such columns too: 110 texts of 40,000
  // bytes pass both tests and belong to zstd.
  if (texts.bytes.size() >= kLeastForSymbols && texts.longest() > kLongText) return zstd_singly(texts);
  return worth_symbols(texts) ? with_symbols(std::move(texts), text_singly) : text_singly(std::move(texts));
}

Result<BlockOfValues> compress_block(const Array& values) {
  return has_text(*values.type) ? text_block(TRY(texts_of(values))) : flat_block(values);
}

ValueBuilder::ValueBuilder(TypePtr of) : type(std::move(of)) {
  // Texts have one offset more than rows; length() relies on this first 0.
  if (has_text(*type)) values.append_value(uint32_t(0));
  for (const auto& field : type->fields) children.emplace_back(field->type);
}

size_t ValueBuilder::length() const {
  switch (layout_of(*type)) {
    case Layout::Bits: return bits.length();
    // The width must not be 0 here. ValueReader::open refuses a type of that width, or one with a
    // direct member of that width.
    case Layout::Fixed: return values.size() / *byte_width(*type);
    // Six items in lists of 3 are two rows. The maximum keeps a list size of 0 from dividing by
    // zero.
    case Layout::FixedList: return children[0].length() / std::max(type->size, 1);
    case Layout::Struct: return children.empty() ? 0 : children[0].length();
    // 12 bytes of offsets are three offsets and so two texts.
    default: return values.size() / sizeof(uint32_t) - 1;
  }
}

void ValueBuilder::append_empty(size_t count) {
  switch (layout_of(*type)) {
    case Layout::Bits: return bits.append(count, false);
    case Layout::Fixed: return values.pad(count * *byte_width(*type));
    case Layout::FixedList:
      // The items' validity is kept beside the child's values and not by the child's own
      // append_empty(), so both must grow by the same number: two rows of 3 items add 6 to each.
      children[0].nulls.append(count * type->size, true);
      return children[0].append_empty(count * type->size);
    case Layout::Struct:
      for (ValueBuilder& child : children) child.append_empty(count);
      return;
    default:
      // Repeating the current end makes an empty text: offsets 0, 5 become 0, 5, 5 for one row.
      for (size_t i = 0; i < count; ++i) values.append_value(static_cast<uint32_t>(bytes.size()));
  }
}

Result<> ValueBuilder::append_text(std::span<const uint8_t> text) {
  bytes.append(text.data(), text.size());
  // The offset is the end of this text, so the bytes go in first. On failure they stay in the
  // builder.
  values.append_value(static_cast<uint32_t>(bytes.size()));
  return check_size();
}

Result<> ValueBuilder::check_size() const {
  if (bytes.size() > kMaxTextBytes) return batch_too_large();
  return {};
}

ArrayPtr ValueBuilder::finish(Bitmap validity) && {
  // Taken before the buffers are moved out below, since length() reads their sizes.
  size_t rows = length();
  switch (layout_of(*type)) {
    case Layout::Bits: return make_boolean(std::move(bits).finish(), std::move(validity));
    case Layout::Fixed: return make_fixed(type, rows, std::move(values).freeze(), std::move(validity));
    case Layout::FixedList: {
      // The items' validity is moved out of the child before finish() consumes the child.
      Bitmap items = std::move(children[0].nulls).finish();
      return make_fixed_list(type, rows, std::move(children[0]).finish(std::move(items)), std::move(validity));
    }
    case Layout::Struct: {
      std::vector<ArrayPtr> columns;
      for (ValueBuilder& child : children) columns.push_back(std::move(child).finish());
      return make_struct(type, rows, std::move(columns), std::move(validity));
    }
    case Layout::Bytes64: {
      // Offsets are gathered with 32 bits for every text type, and widened here with the one
      // behind the last row.
      std::vector<int64_t> wide(values.as<uint32_t>(), values.as<uint32_t>() + rows + 1);
      return make_bytes(type, rows, Buffer::adopt(std::move(wide)), std::move(bytes).freeze(), std::move(validity));
    }
    default: return make_bytes(type, rows, std::move(values).freeze(), std::move(bytes).freeze(), std::move(validity));
  }
}

Result<ValueReaderPtr> ValueReader::open(const encodings::ArrayEncoding& description, const TypePtr& type) {
  // The number of rows follows from the size of the values.
  auto has_no_bytes = [](const ArrowFieldPtr& member) { return byte_width(*member->type) == 0; };
  // An absent width, as text has, compares unequal to 0 and passes.
  if (byte_width(*type) == 0 || std::ranges::any_of(type->fields, has_no_bytes))
    return not_implemented("values without bytes");
  using Kind = encodings::ArrayEncoding::ArrayEncodingCase;
  switch (description.array_encoding_case()) {
    case Kind::kFlat:
    case Kind::kFixedSizeList: return open_flat(description, type);
    case Kind::kConstant: return open_constant(description.constant(), type);
    case Kind::kInlineBitpacking: return open_bitpacked(description.inline_bitpacking(), type);
    case Kind::kFsst: return open_fsst(description.fsst(), type);
    case Kind::kVariable:
    case Kind::kBlock: return open_texts(description, type);
    case Kind::kPackedStructFixedWidthMiniBlock:
      return open_packed_struct(description.packed_struct_fixed_width_mini_block(), type);
    default: return not_implemented(fmt::format("values stored in kind {}", int(description.array_encoding_case())));
  }
}

Result<> ValueReader::read_chunk(std::span<const std::span<const uint8_t>>, size_t, RowRange, ValueBuilder&) const {
  return not_implemented("chunks of these values");
}
Result<ArrayPtr> ValueReader::read_fixed(Buffer, size_t) const {
  return not_implemented("fixed-per-value decompressor for these values");
}
Result<> ValueReader::read_text(std::span<const uint8_t>, ValueBuilder&) const {
  return not_implemented("variable-per-value decompressor for these values");
}
Result<ArrayPtr> ValueReader::read_block(const Buffer&, size_t) const {
  return not_implemented("one block of these values");
}

}  // namespace tamber
