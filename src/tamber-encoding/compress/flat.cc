/*
 * Stores fixed-width values, booleans and nested fixed-size lists as chunks, one value at a time
 * or as one block, and builds the readers that turn them back into arrays. The writers all begin
 * with take_apart(), which strips the lists level by level and fills in the description.
 * open_flat() walks such a description alongside the type and gives FlatReader the same item
 * counts. Validity bitmaps come before the items, outermost level first, and levels without null
 * items have none. Writers and reader must agree on that order and on the rounding to whole bytes.
 */
#include <fmt/format.h>

#include <bit>

#include "tamber-encoding/arrays.h"
#include "tamber-encoding/compress/kinds.h"

namespace tamber {
namespace {

using encodings::ArrayEncoding;

// Leaves room for levels in a chunk.
constexpr size_t kMaxChunkBytes = 8186;

// Nested fixed-size lists, flattened: the innermost items, and the validity of the items of each level.
struct Items {
  // For lists of 2 lists of 3 floats, the levels have 2 and 6 items, `in_value` is 6, `bits` is 32
  // and value_bits() is 192.
  struct Level {
    size_t items;     // the number of items of this level in each value
    Bitmap validity;  // absent if all are valid

    // Rounds up for each level separately, so 10 items take 2 bytes. flat_chunks() also uses this
    // as a test for whether a level has a bitmap.
    size_t bytes() const { return validity.present() ? (items + 7) / 8 : 0; }
  };
  std::vector<Level> levels;  // outermost first
  size_t in_value = 1;        // innermost items in each value
  size_t bits = 0;            // of each innermost item
  Buffer bytes;

  size_t value_bits() const { return in_value * bits; }
  size_t validity_bytes() const {
    size_t sum = 0;
    for (const Level& level : levels) sum += level.bytes();
    return sum;
  }
};

// The size of a value in bits; 0 for fixed-size lists and types without a fixed width.
size_t bits_of(const DataType& type) {
  // 0 doubles as the sign that a type cannot be stored: take_apart() and open_flat() both refuse
  // it.
  switch (layout_of(type)) {
    case Layout::Bits: return 1;
    case Layout::Fixed: return *byte_width(type) * 8;
    default: return 0;
  }
}

// Whether a list has a null item. Those of null lists don't count: they would only take space.
bool have_null_items(const Array& lists) {
  const Bitmap& valid = lists.children[0]->validity;
  // If either side has no nulls, the count of null items decides. Only with both null lists and
  // null items must each valid list be looked at, where list i owns the items from i * size on.
  if (lists.children[0]->null_count() == 0 || lists.null_count() == 0) return lists.children[0]->null_count() > 0;
  size_t size = lists.type->size;
  for (size_t i = 0; i < lists.length; ++i)
    if (lists.is_valid(i) && !valid.slice(i * size, size).all()) return true;
  return false;
}

// Walks array and description inwards together. The validity of `values` itself is not kept here,
// only that of the items inside its lists.
Result<Items> take_apart(const Array& values, ArrayEncoding& description) {
  Items items;
  const Array* at = &values;
  ArrayEncoding* says = &description;
  while (at->type->id == TypeId::FixedSizeList) {
    auto& list = *says->mutable_fixed_size_list();
    size_t size = at->type->size;
    bool has_validity = have_null_items(*at);
    at = at->children[0].get();
    // Multiplied before the level is added, since the items of a level are counted per outermost
    // value, not per list around them.
    items.in_value *= size;
    items.levels.push_back({items.in_value, has_validity ? at->validity : Bitmap()});
    list.set_dimension(static_cast<uint32_t>(size));
    list.set_has_validity(items.levels.back().validity.present());
    says = list.mutable_items();
  }
  items.bits = bits_of(*at->type);
  // A list of size 0 anywhere makes `in_value` 0. Refusing it here spares the callers values of no
  // bits.
  if (items.bits == 0 || items.in_value == 0)
    return fail(kNotSupported, "columns of type " + values.type->display() + " cannot be stored");
  says->mutable_flat()->set_bits_per_value(items.bits);
  says->mutable_flat()->mutable_buffer();
  // Values are cut to the length of the innermost array: 10 items of 32 bits give 40 bytes.
  items.bytes = items.bits == 1 ? at->bits.to_buffer() : at->values.slice(0, at->length * items.bits / 8);
  return items;
}

// A bitmap over bytes of the file, without copying. They must outlive it.
Bitmap bits_in(std::span<const uint8_t> bytes, size_t offset, size_t length) {
  return Bitmap(Buffer(nullptr, bytes.data(), bytes.size()), offset, length);
}

// Fixed-width values, booleans, and fixed-size lists of either.
class FlatReader : public ValueReader {
 public:
  struct Level {
    size_t items;
    bool has_validity;
  };
  FlatReader(TypePtr type, std::vector<Level> levels, size_t in_value, size_t bits)
      : type_(std::move(type)), levels_(std::move(levels)), in_value_(in_value), bits_(bits) {
    // The same sum as Items::validity_bytes(), so that width() is the stride with which
    // flat_singly() wrote the values.
    for (const Level& level : levels_) validity_bytes_ += level.has_validity ? (level.items + 7) / 8 : 0;
  }

  // `parts` holds a bitmap for each level that has one, then the items. `wanted` counts rows from
  // the start of the chunk, while `count` is the number of rows the chunk claims to have, and
  // every buffer must be long enough for all of them.
  Result<> read_chunk(std::span<const std::span<const uint8_t>> parts, size_t count, RowRange wanted,
                      ValueBuilder& to) const override {
    size_t validities = std::ranges::count(levels_, true, &Level::has_validity);
    if (parts.size() != validities + 1) return damaged(fmt::format("a chunk of {} buffers", parts.size()));
    ValueBuilder* at = &to;
    for (const Level& level : levels_) {
      // Goes down one child for levels without a bitmap too. Their items are appended as valid, to
      // keep the nulls as long as the items.
      at = &at->children[0];
      if (!level.has_validity) {
        at->nulls.append(wanted.size() * level.items, true);
        continue;
      }
      // With 3 items in each value, 2 bytes hold 16 / 3 = 5 values, enough for a `count` of 4; 1
      // byte holds only 2 and is refused.
      if (8 * parts[0].size() / level.items < count) return too_short();
      at->nulls.append(bits_in(parts[0], wanted.begin * level.items, wanted.size() * level.items),
                       wanted.size() * level.items);
      parts = parts.subspan(1);
    }
    size_t value = in_value_ * bits_;
    // Only booleans can begin within a byte, so they are appended as bits. Other items are whole
    // bytes: for 3 floats a value has 96 bits, and row 2 begins at byte 24.
    if (8 * parts[0].size() / value < count) return too_short();
    if (bits_ == 1)
      at->bits.append(bits_in(parts[0], wanted.begin * value, wanted.size() * value));
    else
      at->values.append(parts[0].data() + wanted.begin * value / 8, wanted.size() * value / 8);
    return {};
  }

  size_t width() const override { return validity_bytes_ + (in_value_ * bits_ + 7) / 8; }

  Result<ArrayPtr> read_fixed(Buffer values, size_t count) const override {
    if (in_value_ * bits_ % 8 != 0)
      return fail(kNotSupported, "Non-byte aligned full-zip compression not yet supported");
    // The division cannot be by zero, as open_flat() lets through neither lists of size 0 nor
    // types without a width.
    if (values.size() / width() < count) return too_short();
    if (validity_bytes_ == 0) return array_over(type_, count, std::move(values));
    // Each value is stored with the validity of its items.
    ValueBuilder builder(type_);
    std::vector<std::span<const uint8_t>> parts;
    // Treats each value as a chunk with one row. Lists of 10 floats with null items have a width
    // of 2 + 40 = 42, so value 3 begins at byte 126, with its floats from byte 128 on.
    for (size_t i = 0; i < count; ++i) {
      const uint8_t* at = values.data() + i * width();
      parts.clear();
      for (const Level& level : levels_) {
        if (!level.has_validity) continue;
        parts.emplace_back(at, (level.items + 7) / 8);
        at += parts.back().size();
      }
      parts.emplace_back(at, in_value_ * bits_ / 8);
      TRY(read_chunk(parts, 1, {0, 1}, builder));
    }
    return std::move(builder).finish();
  }

  Result<ArrayPtr> read_block(const Buffer& block, size_t count) const override {
    if (validity_bytes_ > 0) return ValueReader::read_block(block, count);
    // Counted in bits because booleans are packed: 10 of them need 2 bytes.
    if (8 * block.size() / (in_value_ * bits_) < count) return too_short();
    return array_over(type_, count, block);
  }

 private:
  static std::unexpected<Error> too_short() { return damaged("a buffer is too short"); }

  TypePtr type_;
  std::vector<Level> levels_;
  size_t in_value_, bits_;
  size_t validity_bytes_ = 0;
};

// Repeats one stored value for every row; the block passed to it is ignored.
class ConstantReader : public ValueReader {
 public:
  ConstantReader(TypePtr type, std::string value) : type_(std::move(type)), value_(std::move(value)) {}
  Result<ArrayPtr> read_block(const Buffer&, size_t count) const override {
    // Divides instead of multiplying, so a huge `count` cannot overflow before it is refused. The
    // 1 avoids a division by zero for an empty value.
    if (count > kMaxTextBytes / std::max<size_t>(value_.size(), 1)) return damaged("one value stands for too many");
    MutableBuffer values(count * value_.size());
    for (size_t i = 0; i < count; ++i) std::memcpy(values.data() + i * value_.size(), value_.data(), value_.size());
    return make_fixed(type_, count, std::move(values).freeze());
  }

 private:
  TypePtr type_;
  std::string value_;
};

}  // namespace

// Splits the values into chunks of equal count, a power of two, and a last one with the rest.
// `most` stops the doubling.
Result<ChunkedValues> flat_chunks(const Array& values, size_t most) {
  ChunkedValues chunked;
  Items items = TRY(take_apart(values, chunked.description));
  // Double the size of chunks, from two values on; from eight, if values are no whole bytes.
  bool whole_bytes = items.value_bits() % 8 == 0;
  size_t bytes = 2 * (whole_bytes ? items.value_bits() / 8 + items.validity_bytes()
                                  : items.value_bits() + 8 * items.validity_bytes());
  // Two values must fit: with no validity, 4,092 bytes each make 8,184 and pass, 4,093 make 8,186
  // and fail. The limit also keeps the sizes within 16 bits.
  if (bytes >= kMaxChunkBytes)
    return fail(kNotSupported, fmt::format("values of {} bytes are too wide for chunks", bytes / 2));
  // The items stay in one buffer without padding between chunks, so each full chunk has to end at
  // a whole byte; 8 values of any number of bits do. For values of 4 bytes, the loop goes from 2
  // values in 8 bytes to 1,024 in 4,096, if `most` allows it.
  size_t in_chunk = whole_bytes ? 2 : 8;
  for (; 2 * bytes < kMaxChunkBytes && in_chunk < most; bytes *= 2) in_chunk *= 2;

  std::vector<BitmapBuilder> validities(std::ranges::count_if(items.levels, &Items::Level::bytes));
  // Sizes are added in the order of the buffers: bitmaps first, then items.
  auto add = [&](size_t begin, size_t count) {
    chunked.counts.push_back(static_cast<uint32_t>(count));
    auto validity = validities.begin();
    for (const auto& level : items.levels) {
      if (!level.validity.present()) continue;
      size_t bits = count * level.items;
      validity->append(level.validity.slice(begin * level.items, bits));
      // Fills up to a whole byte, since the reader expects the bitmap of a chunk to begin at its
      // bit 0. For 10 bits, the unsigned -10 % 8 is 6.
      validity->append(-bits % 8, false);
      ++validity;
      chunked.sizes.push_back(static_cast<uint16_t>((bits + 7) / 8));
    }
    chunked.sizes.push_back(static_cast<uint16_t>((count * items.value_bits() + 7) / 8));
  };
  size_t at = 0;
  // With 1,024 values in a chunk, 2,048 integers give counts of 1,024, 1,024 and 0, but 2,048
  // lists only the first two. An empty array gets one empty chunk either way.
  for (; at + in_chunk <= values.length; at += in_chunk) add(at, in_chunk);
  // Readers expect a last chunk after the full ones; for fixed-size lists only if it is not empty.
  if (at < values.length || items.levels.empty() || at == 0) add(at, values.length - at);

  for (BitmapBuilder& validity : validities) chunked.buffers.push_back(std::move(validity).finish().to_buffer());
  chunked.buffers.push_back(std::move(items.bytes));
  return chunked;
}

// Puts the bitmaps of each value right before its items, as FlatReader::read_fixed() takes them
// apart again. Without bitmaps the items already have this layout and are passed on as they are.
Result<SingleValues> flat_singly(const Array& values) {
  SingleValues single;
  Items items = TRY(take_apart(values, single.description));
  if (items.value_bits() % 8 != 0)
    return fail(kNotSupported, "Non-byte aligned full-zip compression not yet supported");
  size_t bytes = items.value_bits() / 8;
  single.width = bytes + items.validity_bytes();
  if (items.validity_bytes() == 0) {
    single.bytes = std::move(items.bytes);
    return single;
  }
  MutableBuffer zipped;
  zipped.reserve(values.length * single.width);
  for (size_t i = 0; i < values.length; ++i) {
    for (const auto& level : items.levels)
      for (size_t bit = 0; bit < level.items && level.validity.present(); bit += 8) {
        size_t count = std::min<size_t>(8, level.items - bit);
        zipped.append_value(static_cast<uint8_t>(level.validity.slice(i * level.items + bit, count).word(0)));
      }
    zipped.append(items.bytes.data() + i * bytes, bytes);
  }
  single.bytes = std::move(zipped).freeze();
  return single;
}

Result<BlockOfValues> flat_block(const Array& values) {
  BlockOfValues block;
  Items items = TRY(take_apart(values, block.description));
  if (!items.levels.empty()) return fail(kNotSupported, "vectors cannot be stored as one block");
  block.bytes = std::move(items.bytes);
  return block;
}

// Accepts a description only if it matches `type` at every level. The readers rely on this for
// their divisions and for finding a child at each level.
Result<ValueReaderPtr> open_flat(const ArrayEncoding& description, const TypePtr& type) {
  auto other_type = [&] { return damaged("its values are not of type " + type->display()); };
  const ArrayEncoding* says = &description;
  const DataType* of = type.get();
  std::vector<FlatReader::Level> levels;
  size_t in_value = 1;
  for (; says->has_fixed_size_list(); says = &says->fixed_size_list().items()) {
    const auto& list = says->fixed_size_list();
    if (of->id != TypeId::FixedSizeList || list.dimension() == 0 || list.dimension() != static_cast<uint32_t>(of->size))
      return other_type();
    // Sanity check: no page has values of a gigabyte.
    if ((in_value *= list.dimension()) > (1 << 30)) return other_type();
    levels.push_back({in_value, list.has_validity()});
    of = of->item()->type.get();
  }
  size_t bits = bits_of(*of);
  if (!says->has_flat() || says->flat().has_compression() || bits == 0 || says->flat().bits_per_value() != bits)
    return other_type();
  return std::make_unique<FlatReader>(type, std::move(levels), in_value, bits);
}

// Booleans and lists are refused, as only Layout::Fixed passes. The size check lets ConstantReader
// copy the value without looking at the type.
Result<ValueReaderPtr> open_constant(const encodings::Constant& constant, const TypePtr& type) {
  if (layout_of(*type) != Layout::Fixed || constant.value().size() != *byte_width(*type))
    return damaged("its value is not of type " + type->display());
  return std::make_unique<ConstantReader>(type, constant.value());
}

}  // namespace tamber
