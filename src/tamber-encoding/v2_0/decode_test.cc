// Pages that are read but no longer written.
#include "tamber-encoding/v2_0/decode.h"

#include <fmt/format.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "platform/arrow/text.h"

namespace tamber::v2_0 {
namespace {

// Some rows of a page with one buffer, or why there are none.
std::string read(const std::string& description, std::string_view buffer, const TypePtr& type,
                 std::vector<RowRange> rows) {
  StoredPage page{.num_rows = 100, .buffers = {{0, buffer.size()}}};
  EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(description, &page.description)) << description;
  auto store = ObjectStore::memory();
  StorePath path = StorePath::parse("page").value();
  EXPECT_TRUE(store->put(path, Buffer::copy_of(buffer)));
  SharedParts shared;
  PageBytes bytes(ScanScheduler(store).open(path).value(), 0, shared);
  PageRows wanted{&page, std::move(rows)};
  auto array = decode_values({&wanted, 1}, type, bytes);
  if (!array) return array.error().message();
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

TEST(OldPages, TextsOfOneLength) {
  std::string texts =
      "fixed_size_binary { byte_width: 2 bytes { nullable { no_nulls { values { flat { bits_per_value: 16 buffer {} } "
      "} } } } }";
  for (const auto& type : {utf8(), large_utf8()})
    EXPECT_EQ(read(texts, "aabbccdd", type, {{0, 1}, {2, 4}}), R"(["aa","cc","dd"])");
  EXPECT_EQ(read(texts, "aabbcc", utf8(), {{2, 4}}), "a page is damaged: a buffer is too short");
  EXPECT_TRUE(read(texts, "aabb", int32(), {{0, 1}}).starts_with("a page is damaged: texts of 2 bytes"));
}

}  // namespace
}  // namespace tamber::v2_0
