// Pages that are read but no longer written.
#include "tamber-encoding/v2_0/decode.h"

#include <fmt/format.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "bitpack/bitpack.h"
#include "platform/arrow/text.h"
#include "tamber-encoding/v2_0/format.h"

namespace tamber::v2_0 {
namespace {

// Some rows of a page, or why there are none. A second buffer may begin behind the first.
std::string read(const std::string& description, std::string_view buffer, const TypePtr& type,
                 std::vector<RowRange> rows, size_t second = std::string::npos) {
  second = std::min(second, buffer.size());
  StoredPage page{.num_rows = 100, .buffers = {{0, second}, {second, buffer.size()}}};
  page.column_buffers = page.file_buffers = std::make_shared<const std::vector<ByteRange>>(1, page.buffers[0]);
  EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(description, &page.description)) << description;
  auto store = ObjectStore::memory();
  StorePath path = StorePath::parse("page").value();
  EXPECT_TRUE(store->put(path, Buffer::copy_of(buffer)));
  SharedParts shared;
  PageBytes bytes(ScanScheduler(store).open(path).value(), 0, shared);
  PageRows wanted{&page, std::move(rows)};
  auto array = decode_values({&wanted, 1}, type, bytes);
  if (!array) {
    // The decoder that noticed, not the helper that made the error.
    std::string location = array.error().location();
    EXPECT_TRUE(location.starts_with("tamber-encoding/") && location.contains(".cc:")) << location;
    return array.error().message();
  }
  EXPECT_TRUE(check(**array, true));
  return to_json(**array);
}

TEST(OldPages, NumbersOfFewBits) {
  auto packed = [](int bits, int full, bool is_signed) {
    return fmt::format(
        "bitpacked {{ compressed_bits_per_value: {} uncompressed_bits_per_value: {} signed: {} buffer {{}} }}", bits,
        full, is_signed);
  };
  // 7, 3, 0, 5, 1 in three bits each.
  std::string_view three = "\x1F\x1A";
  EXPECT_EQ(read(packed(3, 8, true), three, int8(), {{0, 5}}), "[-1,3,0,-3,1]");
  EXPECT_EQ(read(packed(3, 8, false), three, uint8(), {{1, 2}, {3, 5}}), "[3,5,1]");
  EXPECT_EQ(read(packed(12, 16, true), std::string_view("\x00\x18\x00", 3), int16(), {{0, 2}}), "[-2048,1]");
  // Across nine bytes.
  EXPECT_EQ(read(packed(63, 64, false), std::string(16, '\xFF'), uint64(), {{1, 2}}), "[9223372036854775807]");
  EXPECT_EQ(read(packed(3, 8, true), three, int8(), {{0, 6}}), "a page is damaged: a buffer is too short");
  for (auto [bits, full] : {std::pair(0, 8), {9, 8}, {3, 16}})
    EXPECT_TRUE(read(packed(bits, full, true), three, int8(), {{0, 1}}).starts_with("a page is damaged: values of"));
}

TEST(OldPages, NumbersInPackedChunks) {
  // 3,000 numbers in three chunks.
  std::vector<uint16_t> numbers(3 * kPackedValues);
  for (size_t i = 0; i < 3000; ++i) numbers[i] = i % 2048;
  std::string packed(3 * packed_size(11), '\0');
  for (size_t i = 0; i < 3; ++i)
    EXPECT_TRUE(pack_chunk(16, 11, {reinterpret_cast<const uint8_t*>(&numbers[i * kPackedValues]), 2 * kPackedValues},
                           {reinterpret_cast<uint8_t*>(&packed[i * packed_size(11)]), packed_size(11)}));
  std::string numbers_of_11 =
      "bitpacked_for_non_neg { compressed_bits_per_value: 11 uncompressed_bits_per_value: 16 buffer {} }";
  EXPECT_EQ(read(numbers_of_11, packed, int16(), {{0, 1}, {1, 2}, {1023, 1025}, {2047, 2049}, {2999, 3000}}),
            "[0,1,1023,1024,2047,0,951]");
  EXPECT_EQ(read(numbers_of_11, packed, int16(), {{3071, 3073}}), "a page is damaged: a buffer is too short");
  EXPECT_TRUE(read(numbers_of_11, packed, int32(), {{0, 1}}).starts_with("a page is damaged: values of 11 bits"));
}

TEST(OldPages, TextsWithSymbols) {
  // Code 0 is "ab". The texts are "abab", null and "!".
  std::string ends("\2\0\0\0\0\0\0\0\7\0\0\0\0\0\0\0\4\0\0\0\0\0\0\0", 24);
  std::string table = R"(\001\000\000\001TSSFab\000\000\000\000\000\000\002)";
  for (size_t i = 17; i < 2312; ++i) table += R"(\000)";
  std::string texts =
      "fsst { binary { binary { null_adjustment: 5 indices { flat { bits_per_value: 64 buffer {} } } bytes { flat { "
      "bits_per_value: 8 buffer { buffer_index: 1 } } } } } symbol_table: \"" +
      table + "\" }";
  for (const auto& type : {utf8(), large_utf8()})
    EXPECT_EQ(read(texts, ends + std::string("\0\0\xFF!", 4), type, {{0, 3}}, 24), R"(["abab",null,"!"])");
}

TEST(OldPages, TextsOfOneLength) {
  std::string texts =
      "fixed_size_binary { byte_width: 2 bytes { nullable { no_nulls { values { flat { bits_per_value: 16 buffer {} } "
      "} } } } }";
  for (const auto& type : {utf8(), large_utf8()})
    EXPECT_EQ(read(texts, "aabbccdd", type, {{0, 1}, {2, 4}}), R"(["aa","cc","dd"])");
  std::string of_bytes = "fixed_size_binary { byte_width: 2 bytes { flat { bits_per_value: 8 buffer {} } } }";
  EXPECT_EQ(read(of_bytes, "aabbccdd", utf8(), {{0, 1}, {2, 4}}), R"(["aa","cc","dd"])");
  EXPECT_EQ(read(texts, "aabbcc", utf8(), {{2, 4}}), "a page is damaged: a buffer is too short");
  EXPECT_TRUE(read(texts, "aabb", int32(), {{0, 1}}).starts_with("a page is damaged: texts of 2 bytes"));
}

TEST(OldPages, PackedByLz4) {
  std::string_view bytes = "flat { bits_per_value: 8 buffer {} compression { scheme: 'lz4' } }";
  std::string packed("\3\0\0\0\x30\1\2\3", 8);  // a block of three literals
  EXPECT_EQ(read(std::string(bytes), packed, uint8(), {{0, 1}, {2, 3}}), "[1,3]");
  for (size_t cut : {3, 4, 7}) {
    std::string error = read(std::string(bytes), packed.substr(0, cut), uint8(), {{0, 1}});
    EXPECT_TRUE(error.starts_with("a page is damaged: LZ4 decompression error: ")) << error;
  }
  packed[2] = '\x7F';
  EXPECT_TRUE(read(std::string(bytes), packed, uint8(), {{0, 1}}).ends_with("too big"));
}

TEST(OldPages, BuffersAndKeysOfOtherWriters) {
  for (auto type : {"Page", "Column", "File"})
    EXPECT_EQ(read(fmt::format("flat {{ bits_per_value: 8 buffer {{ buffer_type: {} }} }}", type), "\1\2\3", uint8(),
                   {{1, 3}}),
              "[2,3]");
  EXPECT_EQ(read("flat { bits_per_value: 8 buffer { buffer_type: File buffer_index: 1 } }", "\1", uint8(), {{0, 1}}),
            "a page is damaged: it has no buffer 1");
  // Keys 0, 1, 1, 0 of a bit each, in the same byte as the entries' only text.
  std::string keys =
      "dictionary { num_dictionary_items: 2 indices { bitpacked { compressed_bits_per_value: 1 "
      "uncompressed_bits_per_value: 8 buffer {} } } items { flat { bits_per_value: 8 buffer {} } } }";
  EXPECT_EQ(read(keys, "\6\7", dictionary(uint8(), uint8()), {{0, 4}}), "[6,7,7,6]");
}

// Such texts take two columns, so the file's schema doesn't tell the place of what follows them.
TEST(OldPages, PackedStructsBehindTextsStoredAsListsOfBytes) {
  auto pair = field("pair", struct_type({field("a", int16()), field("b", int64())}), true, {{"packed", "true"}});
  auto written = schema({field("text", list(field("item", uint8(), false))), pair});
  auto rows = parse_batch(written, R"([{"text": [97], "pair": {"a": 1, "b": 2}}, {"pair": {"a": 3, "b": 4}}])").value();
  MutableBuffer object;
  std::vector<ColumnRecord> columns(3);
  AddPages add = [&](uint32_t column, EncodePages encode) -> Result<> {
    for (EncodedPage& page : TRY(encode())) {
      PageRecord& record = columns[column].pages.emplace_back(page.num_rows);
      record.description = page.description;
      for (const auto& pieces : page.buffers) {
        size_t begin = object.size();
        for (const Buffer& piece : pieces) object.append(piece.data(), piece.size());
        record.buffers.push_back({begin, object.size()});
      }
    }
    return {};
  };
  auto writer =
      kFormat.write(Schema::from_arrow(*written).value(), {1 << 20, 1 << 20}, [](const Buffer&) { return 0; });
  ASSERT_TRUE(writer->write(rows.columns, add));
  ASSERT_TRUE(writer->finish(add));

  auto store = ObjectStore::memory();
  StorePath path = StorePath::parse("pages").value();
  ASSERT_TRUE(store->put(path, std::move(object).freeze()));
  Schema fields = Schema::from_arrow(*schema({field("text", utf8()), pair})).value();
  auto reader = kFormat.read(fields, std::move(columns)).value();
  SharedParts shared;
  PageBytes bytes(ScanScheduler(store).open(path).value(), 0, shared);
  RowRange both{0, 2};
  for (size_t i : {0, 1}) {
    FieldColumns places = {{fields.fields[0].id, 0}, {fields.fields[1].id, 2}};
    auto column = reader->read(fields.fields[i], fields.fields[i].type(), {&both, 1}, places, bytes);
    ASSERT_TRUE(column) << column.error().message();
    EXPECT_EQ(to_json(**column), i ? R"([{"a":1,"b":2},{"a":3,"b":4}])" : R"(["a",null])");
  }
}

}  // namespace
}  // namespace tamber::v2_0
