#include "platform/arrow/batch.h"

#include <gtest/gtest.h>

#include "platform/arrow/list.h"
#include "platform/arrow/text.h"

namespace tamber::platform {
namespace {

RecordBatch batch_of(std::vector<ArrowFieldPtr> fields, std::string_view json, Metadata metadata = {}) {
  auto batch = parse_batch(schema(std::move(fields), std::move(metadata)), json);
  EXPECT_TRUE(batch) << batch.error().display();
  return *batch;
}
auto x = field("x", int32()), y = field("y", utf8()), z = field("z", int32());
ArrowFieldPtr in_struct(std::vector<ArrowFieldPtr> members) { return field("s", struct_type(std::move(members))); }
ArrowFieldPtr in_list(std::vector<ArrowFieldPtr> members) {
  return field("l", list(item_field(struct_type(std::move(members)))));
}

TEST(Batch, GainsAndLosesColumns) {
  auto batch = batch_of({x, y}, R"([{"x": 1, "y": "a"}])", {{"k", "v"}});
  auto one = make_fixed(int32(), std::vector<int32_t>{7});
  EXPECT_EQ(to_json(*with_column(batch, z, one)), R"([{"x":1,"y":"a","z":7}])");
  EXPECT_EQ(to_json(*with_column(batch, z, one, 0)), R"([{"z":7,"x":1,"y":"a"}])");
  EXPECT_TRUE(with_column(batch, x, one).error().message().starts_with("Can not append column x on schema: "));
  EXPECT_TRUE(
      with_column(batch, x, one, 0).error().message().starts_with("Failed to modify schema: Inserting column x"));
  EXPECT_EQ(to_json(*replace_column(batch, "y", one, int32())), R"([{"x":1,"y":7}])");
  EXPECT_FALSE(replace_column(batch, "y", one));
  auto none = without_column(without_column(batch, "x"), "y");
  EXPECT_EQ(none.num_rows, 1u);
  EXPECT_TRUE(equal(from_struct(*to_struct(batch), batch.schema->metadata), batch));
  EXPECT_EQ(project(batch, *schema({y, x}))->schema->metadata.at("k"), "v");
  EXPECT_EQ(project(batch, *schema({z})).error().message(), "field z does not exist in the RecordBatch");
}

TEST(Batch, ChoosesMembersAndKeepsNulls) {
  auto batch = batch_of({in_struct({x, y}), in_list({x, y})},
                        R"([{"s": {"x": 1, "y": "a"}, "l": [{"x": 1, "y": "a"}, null]}, {"s": null, "l": null}])");
  auto wanted = schema({in_list({y}), in_struct({y, x})});
  auto chosen = project(batch, *wanted);
  ASSERT_TRUE(chosen) << chosen.error().display();
  EXPECT_EQ(to_json(*chosen), R"([{"l":[{"y":"a"},null],"s":{"y":"a","x":1}},{"l":null,"s":null}])");
  EXPECT_FALSE(project(batch, *schema({in_struct({field("x", int64())})})));
}

TEST(Batch, JoinsColumnByColumn) {
  struct Case {
    std::vector<ArrowFieldPtr> left_fields;
    std::string left;
    std::vector<ArrowFieldPtr> right_fields;
    std::string right, joined;
  } cases[] = {
      // The left one of two.
      {{x, y}, R"([{"x":1,"y":"a"}])", {y, z}, R"([{"y":"b","z":3}])", R"([{"x":1,"y":"a","z":3}])"},
      // Structs by member; null only where both are.
      {{in_struct({x})},
       R"([{"s":{"x":1}},{"s":null},{"s":{"x":3}},{"s":null}])",
       {in_struct({y})},
       R"([{"s":{"y":"a"}},{"s":{"y":"b"}},{"s":null},{"s":null}])",
       R"([{"s":{"x":1,"y":"a"}},{"s":{"x":null,"y":"b"}},{"s":{"x":3,"y":null}},{"s":null}])"},
      // Lists of structs item by item.
      {{in_list({x})},
       R"([{"l":[{"x":1},{"x":2}]},{"l":null},{"l":[]}])",
       {in_list({y})},
       R"([{"l":[{"y":"a"},{"y":"b"}]},{"l":null},{"l":[]}])",
       R"([{"l":[{"x":1,"y":"a"},{"x":2,"y":"b"}]},{"l":null},{"l":[]}])"},
      // A side without any list lends only its members.
      {{in_list({x})}, R"([{"l":null}])", {in_list({y})}, R"([{"l":[{"y":"a"}]}])", R"([{"l":[{"x":null,"y":"a"}]}])"},
      {{in_list({x})}, R"([{"l":[{"x":1}]}])", {in_list({y})}, R"([{"l":null}])", R"([{"l":[{"x":1,"y":null}]}])"},
      {{in_list({in_struct({x})})},
       R"([{"l":[{"s":{"x":1}}]}])",
       {in_list({in_struct({y})})},
       R"([{"l":null}])",
       R"([{"l":[{"s":{"x":1,"y":null}}]}])"},
  };
  for (const auto& test : cases) {
    auto left = batch_of(test.left_fields, test.left), right = batch_of(test.right_fields, test.right);
    auto joined = merge(left, right);
    ASSERT_TRUE(joined) << joined.error().display();
    EXPECT_EQ(to_json(*joined), test.joined);
    for (const auto& column : joined->columns) EXPECT_TRUE(check(*column, true));
    // Slices of larger batches join as well.
    if (left.num_rows > 2) {
      auto tail = merge(left.slice(1, 2), right.slice(1, 2));
      ASSERT_TRUE(tail) << tail.error().display();
      EXPECT_TRUE(equal(*tail, joined->slice(1, 2)));
    }
  }
  auto two = batch_of({in_list({y})}, R"([{"l":[{"y":"a"},{"y":"b"}]}])");
  EXPECT_EQ(merge(batch_of({in_list({x})}, R"([{"l":[{"x":1}]}])"), two).error().message(),
            "Attempt to merge list struct arrays which do not have same offsets");
  EXPECT_EQ(merge(two, two.slice(0, 0)).error().message(),
            "Attempt to merge two RecordBatch with different sizes: 1 != 0");
}

TEST(Batch, JoinsInTheOrderOfASchema) {
  auto left = batch_of({in_struct({x}), z}, R"([{"s":{"x":1},"z":5}])");
  auto right = batch_of({y, in_struct({y})}, R"([{"y":"t","s":{"y":"a"}}])");
  auto joined = merge(left, right, *schema({y, in_struct({y, z, x}), field("gone", int8())}));
  ASSERT_TRUE(joined) << joined.error().display();
  EXPECT_EQ(to_json(*joined), R"([{"y":"t","s":{"y":"a","x":1}}])");
}

TEST(List, DropsWhatNobodySees) {
  auto make = [](auto type, auto offsets) {
    BitmapBuilder valid;
    for (bool bit : {true, false, true}) valid.append(bit);
    return make_list(type, 3, Buffer::adopt(offsets), *parse_array(int32(), "[0, 1, 2, 3, 4, 5, 6]"),
                     std::move(valid).finish());
  };
  for (const auto& list : {make(platform::list(item_field(int32())), std::vector<int32_t>{1, 3, 6, 7}),
                           make(large_list(item_field(int32())), std::vector<int64_t>{1, 3, 6, 7})}) {
    EXPECT_EQ(to_json(*trimmed(*list)->children[0]), "[1,2,3,4,5,6]");
    auto clean = *without_hidden_items(*list);
    EXPECT_EQ(to_json(*clean->children[0]), "[1,2,6]");
    EXPECT_TRUE(equal(*clean, *list));
    EXPECT_TRUE(check(*clean, true));
  }
}

TEST(Vectors, BecomeFloats) {
  std::pair<TypePtr, TypePtr> cases[] = {
      {int8(), float32()}, {uint8(), float64()}, {int64(), float64()}, {float16(), float16()}, {uint16(), nullptr}};
  for (const auto& [from, to] : cases) {
    auto vectors = *make_vectors(*parse_array(from, "[1, 2, null, 4]"), 2);
    auto floats = vectors_to_float(vectors);
    ASSERT_EQ(floats.has_value(), to != nullptr);
    if (!to) continue;
    EXPECT_EQ(to_json(**floats), "[[1.0,2.0],[null,4.0]]");
    EXPECT_EQ(*(*floats)->type->item()->type, *to);
  }
  EXPECT_FALSE(make_vectors(*parse_array(int8(), "[1, 2, 3]"), 2));
}

}  // namespace
}  // namespace tamber::platform
