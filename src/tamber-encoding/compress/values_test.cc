// Columns of every kind through each compressor and back, and what damage does to them.
#include "tamber-encoding/compress/values.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/compute.h"
#include "tamber-encoding/compress/bytepack.h"

namespace tamber {
namespace {

using Kind = encodings::ArrayEncoding::ArrayEncodingCase;

template <class T>
ArrayPtr numbers(const TypePtr& type, size_t count, auto&& number) {
  // The cast cuts random 64-bit numbers down to the width of T.
  std::vector<T> values(count);
  for (size_t i = 0; i < count; ++i) values[i] = static_cast<T>(number(i));
  return make_fixed(type, std::move(values));
}

// About two of three bits are set. The count is also the seed, so equal counts give equal bits.
Bitmap some_bits(size_t count) {
  BitmapBuilder bits;
  std::mt19937 random(count);
  for (size_t i = 0; i < count; ++i) bits.append(random() % 3 != 0);
  return std::move(bits).finish();
}

// The number of items should be a multiple of `size`: 6,000 items in threes are 2,000 vectors.
ArrayPtr vectors(const ArrayPtr& items, int32_t size) {
  return make_fixed_list(fixed_size_list(item_field(items->type), size), items->length / size, items);
}

ArrayPtr texts(const TypePtr& type, size_t count, auto&& text) {
  std::vector<std::string> values;
  for (size_t i = 0; i < count; ++i) values.push_back(text(i));
  return make_text(values, type);
}

// `chunks` and `singly` are the kinds expected from compress_chunks() and compress_singly().
// ARRAY_ENCODING_NOT_SET in `chunks` means that compressing must fail; where compress_singly()
// fails, `singly` is not looked at.
struct Column {
  std::string name;
  ArrayPtr values;
  Kind chunks, singly;
};

// Sizes are picked to reach each choice of scheme. "much text" has 130,000 sentences of at least
// 33 bytes, which is over 4 MiB and so gets symbols; "long texts" also pass that size, but with
// more than 32 KiB each. "a chunk of zeros" has i / 1024 * i, which is 0 for the first 1,024 rows
// and i for the rest. One generator with a fixed seed serves all columns, so a new column that
// draws from it changes the later ones.
std::vector<Column> make_columns() {
  std::mt19937_64 random(1);
  auto any = [&](size_t) { return random(); };
  // Lengths run from 0 to 8, so empty texts are among them: row 9 is empty again and row 10 is
  // "k".
  auto word = [&](size_t i) { return std::string(i % 9, static_cast<char>('a' + i % 26)); };
  auto sentence = [&](size_t) { return "the answer to question " + std::to_string(random() % 1000) + " is known"; };
  auto floats = numbers<float>(float32(), 6000, [](size_t i) { return -0.5f * i; });
  auto shorts = numbers<int16_t>(int16(), 6000, [](size_t i) { return i; });
  // Nulls inside of vectors, and vectors of vectors with nulls at both levels.
  auto holed = with_validity(*floats, some_bits(6000));
  // 6,000 numbers become 2,000 vectors of 3 and then 1,000 vectors of 2 vectors, with nulls among
  // the numbers and among the inner vectors.
  auto nested = vectors(with_validity(*vectors(with_validity(*shorts, some_bits(6000)), 3), some_bits(2000)), 2);
  // Members of 4 and 3 bytes make rows whose width is not a power of two.
  auto pairs = make_struct(struct_type({field("a", int32()), field("b", fixed_size_binary(3))}), 2000,
                           {numbers<int32_t>(int32(), 2000, any),
                            make_fixed(fixed_size_binary(3), 2000, Buffer::copy_of(std::string(6000, 'x')))});
  // Has 64-bit offsets. The column below takes a slice of it, whose first offset is not 0.
  auto large = texts(large_utf8(), 1000, word);
  return {
      {"small numbers", numbers<int32_t>(int32(), 5000, [](size_t i) { return i % 100; }), Kind::kInlineBitpacking,
       Kind::kFlat},
      {"a chunk of zeros", numbers<int64_t>(int64(), 2048, [](size_t i) { return i / 1024 * i; }),
       Kind::kInlineBitpacking, Kind::kFlat},
      {"narrow numbers", numbers<uint8_t>(uint8(), 4097, [](size_t i) { return i % 7; }), Kind::kInlineBitpacking,
       Kind::kFlat},
      {"any numbers", numbers<int64_t>(int64(), 4096, any), Kind::kFlat, Kind::kFlat},
      {"few numbers", numbers<int64_t>(int64(), 3, any), Kind::kFlat, Kind::kFlat},
      {"decimals", make_fixed(decimal128(10, 2), 1000, numbers<uint64_t>(uint64(), 2000, any)->values), Kind::kFlat,
       Kind::kFlat},
      {"booleans", make_boolean(some_bits(9000).slice(3, 8990)), Kind::kFlat, Kind::kFlat},
      {"vectors", vectors(floats, 3), Kind::kFixedSizeList, Kind::kFixedSizeList},
      {"vectors with nulls", vectors(holed, 3), Kind::kFixedSizeList, Kind::kFixedSizeList},
      {"vectors of vectors", nested, Kind::kFixedSizeList, Kind::kFixedSizeList},
      {"vectors of booleans", vectors(make_boolean(some_bits(6000), some_bits(6000)), 5), Kind::kFixedSizeList,
       Kind::kFixedSizeList},
      {"structs", pairs, Kind::kPackedStructFixedWidthMiniBlock, Kind::ARRAY_ENCODING_NOT_SET},
      {"texts", texts(utf8(), 3000, word), Kind::kVariable, Kind::kVariable},
      {"a long text", texts(binary(), 5, [](size_t i) { return std::string(i * 4000, 'x'); }), Kind::kVariable,
       Kind::kVariable},
      {"texts from the middle", large->slice(100, 700), Kind::kVariable, Kind::kVariable},
      {"no text", texts(utf8(), 0, word), Kind::kVariable, Kind::kVariable},
      {"no vectors", vectors(floats, 3)->slice(0, 0), Kind::kFixedSizeList, Kind::kFixedSizeList},
      {"much text", texts(utf8(), 130'000, sentence), Kind::kFsst, Kind::kFsst},
      {"long texts", texts(utf8(), 110, [&](size_t i) { return std::string(40'000 + i, char('a' + random() % 26)); }),
       Kind::ARRAY_ENCODING_NOT_SET, Kind::kBlock},
  };
}

const std::vector<Column>& columns() {
  // Built at the first call and then shared by all tests.
  static const auto made = make_columns();
  return made;
}

using Parts = std::vector<std::span<const uint8_t>>;

// Calls use(parts, count, first) for each chunk, `first` being its first value, as pages tell them.
void for_each_chunk(const ChunkedValues& chunked, size_t rows, auto&& use) {
  // The place reached in each buffer. Chunks store just their sizes, so places follow from adding
  // these up in order.
  std::vector<size_t> at(chunked.buffers.size());
  size_t first = 0;
  // A failed ASSERT leaves this function only; the calling test goes on.
  ASSERT_FALSE(chunked.counts.empty());
  ASSERT_EQ(chunked.sizes.size(), chunked.counts.size() * at.size());
  for (size_t chunk = 0; chunk < chunked.counts.size(); ++chunk) {
    size_t count = chunked.counts[chunk];
    bool last = chunk + 1 == chunked.counts.size();
    // has_single_bit(0) is false, so an empty chunk passes only as the last one.
    ASSERT_TRUE(last || (std::has_single_bit(count) && count <= 4096));
    Parts parts;
    for (size_t i = 0; i < at.size(); ++i) {
      size_t size = chunked.sizes[chunk * at.size() + i];
      ASSERT_LE(at[i] + size, chunked.buffers[i].size());
      parts.push_back(chunked.buffers[i].bytes().subspan(at[i], size));
      at[i] += size;
    }
    use(parts, count, first);
    first += count;
  }
  EXPECT_EQ(first, rows);
  // Every byte must belong to some chunk; nothing may be left over at the end of a buffer.
  for (size_t i = 0; i < at.size(); ++i) EXPECT_EQ(at[i], chunked.buffers[i].size());
}

TEST(Values, ChunksAreReadInAnyPieces) {
  for (const auto& [name, values, kind, other] : columns()) {
    SCOPED_TRACE(name);
    auto chunked = compress_chunks(*values, {});
    if (kind == Kind::ARRAY_ENCODING_NOT_SET) {
      EXPECT_TRUE(chunked.error().is(kNotSupported));
      continue;
    }
    ASSERT_TRUE(chunked) << chunked.error().display();
    EXPECT_EQ(chunked->description.array_encoding_case(), kind);
    auto reader = ValueReader::open(chunked->description, values->type).value();
    // Each builder collects from all chunks, which also tests appending behind values that are
    // already there.
    ValueBuilder all(values->type), middles(values->type);
    // The empty slice gives concat() an array and a type even if no chunk has three values.
    std::vector<ArrayPtr> expected = {values->slice(0, 0)};
    for_each_chunk(*chunked, values->length, [&](const Parts& parts, size_t count, size_t first) {
      EXPECT_TRUE(reader->read_chunk(parts, count, {0, count}, all));
      if (count < 3) return;
      // Leaves out the first and the last value of the chunk: of 1,024 values these are 1 to
      // 1,022. Readers thus have to begin and end inside of a chunk.
      EXPECT_TRUE(reader->read_chunk(parts, count, {1, count - 1}, middles));
      expected.push_back(values->slice(first + 1, count - 2));
    });
    EXPECT_TRUE(equal(*std::move(all).finish(), *values));
    EXPECT_TRUE(equal(*std::move(middles).finish(), *concat(expected).value()));
  }
}

TEST(Values, EachValueIsReadAlone) {
  for (const auto& [name, values, other, kind] : columns()) {
    SCOPED_TRACE(name);
    auto single = compress_singly(*values);
    if (!single) {
      // Only these three columns may fail here, so a scheme that stops working for another one is
      // noticed.
      EXPECT_TRUE(single.error().is(kNotSupported));
      EXPECT_TRUE(name == "booleans" || name == "vectors of booleans" || name == "structs");
      continue;
    }
    EXPECT_EQ(single->description.array_encoding_case(), kind);
    auto reader = ValueReader::open(single->description, values->type).value();
    EXPECT_EQ(reader->width(), single->width);
    // The second half of them.
    size_t first = values->length / 2, count = values->length - first;
    if (single->width > 0) {
      // The bytes begin at the first wanted value, as values of one width can be found by
      // multiplication.
      auto read = reader->read_fixed(single->bytes.slice(first * single->width), count);
      ASSERT_TRUE(read);
      EXPECT_TRUE(equal(**read, *values->slice(first, count)));
      // The same bytes cannot hold one value more, and the reader has to notice.
      EXPECT_FALSE(reader->read_fixed(single->bytes.slice(first * single->width), count + 1));
      continue;
    }
    ValueBuilder texts(values->type);
    auto places = single->offsets.as<uint32_t>();
    // The additional offset is the end of the last text.
    ASSERT_EQ(places.size(), values->length + 1);
    for (size_t i = first; i < values->length; ++i)
      ASSERT_TRUE(reader->read_text(single->bytes.bytes().subspan(places[i], places[i + 1] - places[i]), texts));
    EXPECT_TRUE(equal(*std::move(texts).finish(), *values->slice(first, count)));
  }
}

TEST(Values, BlocksHoldDictionariesAndLevels) {
  for (const auto& [name, values, a, b] : columns()) {
    // Blocks are tested here for the other types only.
    if (values->type->id == TypeId::FixedSizeList || values->type->id == TypeId::Struct) continue;
    SCOPED_TRACE(name);
    BlockOfValues block = compress_block(*values).value();
    auto reader = ValueReader::open(block.description, values->type).value();
    EXPECT_TRUE(equal(*reader->read_block(block.bytes, values->length).value(), *values));
    // One row more would not do for bits packed eight to a byte: 8,990 bits take 1,124 bytes,
    // which have room for 8,992. Eight times the rows exceed any such slack.
    EXPECT_FALSE(reader->read_block(block.bytes, (values->length + 1) * 8));
  }
}

// What is stored, byte for byte.
TEST(Values, StoredBytes) {
  auto bytes = [](const Buffer& buffer) { return buffer.text(); };
  ChunkedValues texts = compress_chunks(*make_text({"ab", "", "c"}), {}).value();
  // Four offsets of 4 bytes come first and count from the start of the chunk, so the text begins
  // at 16. The ends are 18, 18 and 19, the second text being empty; the last byte lies behind the
  // last end.
  EXPECT_EQ(bytes(texts.buffers[0]), std::string_view("\x10\0\0\0\x12\0\0\0\x12\0\0\0\x13\0\0\0abcH", 20));
  BlockOfValues block = compress_block(*make_text({"ab", "c"})).value();
  // The second number, 20, is where the text begins: two numbers and three offsets of 4 bytes.
  // Unlike in a chunk, these offsets, 0, 2 and 3, count from the start of the text.
  EXPECT_EQ(bytes(block.bytes), std::string_view("\2\0\0\0\x14\0\0\0\0\0\0\0\2\0\0\0\3\0\0\0abc", 23));
  // Full chunks, and an empty one behind them.
  ChunkedValues flat =
      compress_chunks(*numbers<float>(float32(), 2048, [](size_t i) { return -1.0f * i; }), {}).value();
  EXPECT_EQ(flat.counts, (std::vector<uint32_t>{1024, 1024, 0}));
  // 1,024 floats of 4 bytes are 4,096 bytes.
  EXPECT_EQ(flat.sizes, (std::vector<uint16_t>{4096, 4096, 0}));
  // A value is its items' validity and then its items.
  auto items = make_fixed(uint8(), std::vector<uint8_t>{1, 2, 3, 4, 5, 6}, Bitmap(Buffer::copy_of("\x3D"), 0, 6));
  // 0x3D has all of its six low bits set but the second. The first vector's bits are 1, 0, 1 from
  // the lowest up, which is 5, and the second's are all set, which is 7. The null item still takes
  // its byte, 2.
  EXPECT_EQ(bytes(compress_singly(*vectors(items, 3)).value().bytes), "\5\1\2\3\7\4\5\6");
}

TEST(Values, NumbersOfWholeBytes) {
  // Each number is the smallest or largest of interest for its width: 255 is the last to fit in
  // one byte, and 65,536 the first to need more than two, which makes it four and not three.
  for (auto [largest, width] : {std::pair<uint64_t, size_t>(0, 0), {255, 1}, {256, 2}, {65'536, 4}, {1ull << 32, 8}}) {
    EXPECT_EQ(narrowest_width(largest), width);
    // Width 0 stores nothing that could be read back.
    if (width == 0) continue;
    MutableBuffer packed;
    for (uint64_t number : {uint64_t(0), largest}) append_number(packed, number, width);
    EXPECT_EQ(number_at(packed.data() + width, width), largest);
    // The width is found again from the size and the count alone.
    EXPECT_EQ(stored_width(packed.size(), 2).value_or(0), width);
  }
  // 30 bytes for 10 numbers would be a width of 3, which does not occur.
  EXPECT_FALSE(stored_width(30, 10));
}

TEST(Values, WithoutBytesAreRefused) {
  encodings::ArrayEncoding constant, packed;
  constant.mutable_constant()->set_value("");
  auto& rows = *packed.mutable_packed_struct_fixed_width_mini_block();
  rows.mutable_flat()->mutable_flat()->set_bits_per_value(32);
  // One entry per member, of 32 and 0 bits, in agreement with the type below: it is the member
  // without bytes that has to be refused.
  for (int bits : {32, 0}) rows.add_bits_per_values(bits);
  auto pair = struct_type({field("a", int32()), field("b", fixed_size_binary(0))});
  EXPECT_FALSE(ValueReader::open(constant, fixed_size_binary(0)));
  EXPECT_FALSE(ValueReader::open(packed, pair));
}

// Chunks with bytes changed and cut off: an error or a sound array.
TEST(Values, DamageIsSurvived) {
  std::mt19937 random(3);
  for (const auto& [name, values, a, b] : columns()) {
    auto chunked = compress_chunks(*values, {});
    if (!chunked) continue;
    SCOPED_TRACE(name);
    auto reader = ValueReader::open(chunked->description, values->type).value();
    size_t chunks = 0;
    for_each_chunk(*chunked, values->length, [&](const Parts& parts, size_t count, size_t) {
      // Empty chunks are skipped because the cuts below take a remainder by the size of a part.
      // Five chunks with 50 rounds each bound the time.
      if (count == 0 || ++chunks > 5) return;
      for (int round = 0; round < 50; ++round) {
        // `damaged` points into these copies. When the outer vector grows, it moves the inner
        // ones, whose bytes stay where they are.
        std::vector<std::vector<uint8_t>> copies;
        Parts damaged;
        for (auto part : parts) {
          // On the heap and cut to size, so that no read past the end goes unseen.
          copies.emplace_back(part.begin(), part.end() - (random() % 4 == 0 ? random() % part.size() : 0));
          // Changes up to three bytes among the first 64, where texts have their offsets. A cut
          // leaves at least one byte, so the remainder by the copy's size is defined.
          for (int i = random() % 4; i > 0; --i)
            copies.back()[random() % std::min<size_t>(part.size(), 64) % copies.back().size()] = random();
          damaged.push_back(copies.back());
        }
        ValueBuilder some(values->type);
        auto read = reader->read_chunk(damaged, count, {0, count}, some);
        // The array is finished and checked only if reading succeeded; an error is just as good an
        // outcome.
        EXPECT_TRUE(!read || check(*std::move(some).finish(), false));
      }
    });
  }
}

}  // namespace
}  // namespace tamber
