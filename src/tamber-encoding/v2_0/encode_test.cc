#include "tamber-encoding/v2_0/encode.h"

#include <gtest/gtest.h>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/base/testing.h"
#include "tamber-encoding/encodings.pb.h"

namespace tamber::v2_0 {
namespace {

encodings::ArrayEncoding description_of(const EncodedPage& page) {
  encodings::ArrayEncoding description;
  EXPECT_TRUE(description.ParseFromString(page.description));
  return description;
}

TEST(Pages, TextsStoreNullsInTheirOffsetsAndFewValuesAsKeys) {
  auto texts = parse_array(utf8(), R"(["a", null, "bc"])").value();
  auto page = encode_values({{texts}}, {}).value();
  EXPECT_EQ(description_of(page).binary().null_adjustment(), 4u);
  auto ends = page.buffers[0][0].as<uint64_t>();
  EXPECT_EQ(std::vector<uint64_t>(ends.begin(), ends.end()), (std::vector<uint64_t>{1, 5, 3}));

  auto repeated = take(*texts, std::vector<uint32_t>(100, 2)).value();
  EXPECT_TRUE(description_of(encode_values({{repeated}}, {}).value()).has_dictionary());
  EXPECT_FALSE(description_of(encode_values({{repeated->slice(0, 99)}}, {}).value()).has_dictionary());

  // More distinct texts than keys of one byte, though a setting allows them.
  ScopedEnvironment setting("TAMBER_DICT_ENCODING_THRESHOLD", "1000");
  std::vector<std::string> many;
  for (int i = 0; i < 2000; ++i) many.push_back(std::to_string(i % 300));
  EXPECT_TRUE(description_of(encode_values({{make_text(many)}}, {}).value()).has_binary());

  auto first = parse_array(list(item_field(int8())), "[[1, 2], [3]]").value();
  auto second = parse_array(list(item_field(int8())), "[null, [5, 6]]").value();
  auto lists = encode_list_offsets({{first, second}}).value();
  auto stored = lists.buffers[0][0].as<uint64_t>();
  EXPECT_EQ(std::vector<uint64_t>(stored.begin(), stored.end()), (std::vector<uint64_t>{2, 3, 9, 5}));
}

TEST(Pages, AreDescribedAsTheyAlwaysWere) {
  const std::string ends = "nullable { no_nulls { values { flat { bits_per_value: 64 buffer { } } } } }";
  struct Case {
    TypePtr type;
    std::string rows;
    std::string description;
    size_t buffers;
  } cases[] = {
      {boolean(), "[true]", "nullable { no_nulls { values { flat { bits_per_value: 1 buffer { } } } } }", 1},
      {int64(), "[null, null]", "nullable { all_nulls { } }", 0},
      {null_type(), "[null]", "nullable { all_nulls { } }", 0},
      {fixed_size_binary(3), R"(["abc", null])",
       "nullable { some_nulls { validity { flat { bits_per_value: 1 buffer { } } } "
       "values { flat { bits_per_value: 24 buffer { buffer_index: 1 } } } } }",
       2},
      {fixed_size_list(item_field(float32()), 2), "[[1, null], null]",
       "nullable { some_nulls { validity { flat { bits_per_value: 1 buffer { } } } "
       "values { fixed_size_list { dimension: 2 items { nullable { some_nulls { "
       "validity { flat { bits_per_value: 1 buffer { buffer_index: 1 } } } "
       "values { flat { bits_per_value: 32 buffer { buffer_index: 2 } } } } } } } } } }",
       3},
      {large_utf8(), R"(["a", "bc"])",
       "binary { indices { " + ends +
           " } bytes { flat { bits_per_value: 8 buffer { buffer_index: 1 } } } null_adjustment: 4 }",
       2},
      {struct_type({field("a", int32()), field("b", fixed_size_list(item_field(int16()), 2))}),
       R"([{"a": 1, "b": [2, 3]}])",
       "packed_struct { inner { nullable { no_nulls { values { flat { bits_per_value: 32 buffer { } } } } } } "
       "inner { nullable { no_nulls { values { fixed_size_list { dimension: 2 items { nullable { no_nulls { "
       "values { flat { bits_per_value: 16 buffer { } } } } } } } } } } } buffer { } }",
       1},
      {dictionary(int16(), int8()), "[7, 8]",
       "dictionary { indices { nullable { no_nulls { values { flat { bits_per_value: 16 buffer { } } } } } } "
       "items { nullable { no_nulls { values { flat { bits_per_value: 8 buffer { buffer_index: 1 } } } } } } "
       "num_dictionary_items: 2 }",
       2},
  };
  for (const auto& [type, rows, description, buffers] : cases) {
    auto page = encode_values({{parse_array(type, rows).value()}}, {}).value();
    EXPECT_EQ(description_of(page).ShortDebugString(), description);
    EXPECT_EQ(page.buffers.size(), buffers) << description;
  }
}

}  // namespace
}  // namespace tamber::v2_0
