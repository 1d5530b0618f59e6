#include "platform/arrow/array.h"

#include <gtest/gtest.h>

#include "platform/arrow/builder.h"

namespace tamber::platform {
namespace {

ArrayPtr numbers(std::initializer_list<std::optional<int32_t>> values) {
  FixedBuilder<int32_t> builder(int32());
  for (auto value : values) builder.append(value);
  return std::move(builder).finish();
}

ArrayPtr words(std::initializer_list<std::optional<std::string_view>> values) {
  BytesBuilder<int32_t> builder(utf8());
  for (auto value : values) value ? builder.append(*value).value() : builder.append_null();
  return std::move(builder).finish();
}

TEST(Bitmap, WordsAndCountsAtEveryOffset) {
  BitmapBuilder builder;
  for (int i = 0; i < 200; ++i) builder.append(i % 3 == 0);
  Bitmap bits = std::move(builder).finish();
  for (size_t from = 0; from < 70; ++from) {
    Bitmap part = bits.slice(from, 120);
    size_t expected = 0;
    BitmapBuilder copy;
    copy.append(from % 9, true);
    copy.append(part);
    Bitmap copied = std::move(copy).finish();
    for (size_t i = 0; i < 120; ++i) {
      expected += (from + i) % 3 == 0;
      ASSERT_EQ(part[i], (from + i) % 3 == 0);
      ASSERT_EQ(copied[from % 9 + i], part[i]);
    }
    EXPECT_EQ(part.count(), expected);
    EXPECT_EQ(Bitmap(part.to_buffer(), 0, 120).count(), expected);
  }
}

TEST(Array, TextsAreReadThroughDictionaries) {
  auto keys = numbers({1, 0, 70'000, 1}), nulls = numbers({1, 0, {}, 1});
  auto column = make_dictionary(dictionary(int32(), utf8()), 4, keys->values, words({"red", "green"}), nulls->validity);
  std::string_view expected[] = {"green", "red", "", "green"};
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(column->text(i), expected[i]) << i;
  EXPECT_EQ(column->slice(1, 3)->text(2), "green");
}

TEST(Array, SlicesOfEveryLayoutEqualTheirCopies) {
  auto type = struct_type({field("n", int32()), field("w", utf8()), field("v", fixed_size_list(item_field(int32()), 2)),
                           field("l", list(item_field(int32()))), field("b", boolean())});
  BitmapBuilder flags;
  for (bool flag : {true, false, true, true}) flags.append(flag);
  auto column = make_struct(type, 4,
                            {numbers({1, {}, 3, 4}), words({"a", "bc", {}, ""}),
                             make_fixed_list(type->fields[2]->type, 4, numbers({1, 2, 3, 4, 5, {}, 7, 8})),
                             make_list(type->fields[3]->type, 4, Buffer::adopt(std::vector<int32_t>{0, 2, 2, 3, 5}),
                                       numbers({1, 2, 3, 4, 5})),
                             make_boolean(std::move(flags).finish())});
  ASSERT_TRUE(check(*column, true));
  for (size_t from = 0; from <= 4; ++from)
    for (size_t rows = 0; from + rows <= 4; ++rows) {
      auto part = column->slice(from, rows);
      EXPECT_TRUE(check(*part, true)) << from << "+" << rows;
      EXPECT_TRUE(equal(*part, *deep_copy(*part))) << from << "+" << rows;
    }
  EXPECT_FALSE(equal(*column->slice(0, 2), *column->slice(1, 2)));
  EXPECT_LT(sliced_size(*column->slice(1, 1)), sliced_size(*column));
  EXPECT_TRUE(check(*make_nulls(type, 3), true));
  EXPECT_EQ(make_nulls(type, 3)->null_count(), 3u);
  auto names = dictionary(int8(), utf8());
  auto null_entry = make_dictionary(names, 1, Buffer::adopt(std::vector<int8_t>{0}), make_nulls(utf8(), 1));
  EXPECT_TRUE(equal(*null_entry, *make_nulls(names, 1)));
}

TEST(Array, DamageIsFound) {
  auto text = [](std::vector<int32_t> offsets, std::string_view bytes) {
    size_t rows = offsets.size() - 1;
    return make_bytes(utf8(), rows, Buffer::adopt(std::move(offsets)), Buffer::copy_of(bytes));
  };
  EXPECT_TRUE(check(*text({0, 2, 5}, "\xC3\xA9xyz"), true));
  EXPECT_FALSE(check(*text({0, 1, 5}, "\xC3\xA9xyz"), true)) << "cut within a character";
  EXPECT_FALSE(check(*text({0, 3, 2}, "abc"), true)) << "descending";
  EXPECT_FALSE(check(*text({0, 3, 9}, "abc"), true)) << "past the end";
  EXPECT_FALSE(check(*text({0, 2}, "\xED\xA0"), true)) << "surrogate";
  // Values under nulls are undefined, so they may be invalid.
  auto left_over = text({0, 1, 3}, "a\xFF\xFE");
  EXPECT_FALSE(check(*left_over, true));
  EXPECT_TRUE(check(*with_validity(*left_over, Bitmap(Buffer::copy_of("\1"), 0, 2)), true));
  auto keys = [](std::vector<int8_t> values) {
    size_t rows = values.size();
    return make_dictionary(dictionary(int8(), utf8()), rows, Buffer::adopt(std::move(values)), make_text({"a", "b"}));
  };
  EXPECT_TRUE(check(*keys({0, 1, 1}), true));
  EXPECT_FALSE(check(*keys({0, 2}), true));
  EXPECT_FALSE(check(*keys({-1}), true));
  EXPECT_FALSE(check(*make_fixed(int64(), 3, Buffer::adopt(std::vector<int32_t>(4))), true)) << "too short";
}

TEST(Array, ValuesOfAnotherTypeAreDamage) {
  std::vector<double> doubles = {1, 2};
  for (const auto& type : {TypePtr(), float32(), int64(), fixed_size_binary(4)})
    EXPECT_FALSE(check(*make_fixed(type, doubles), true)) << (type ? type->display() : "no type");
  auto bytes = make_fixed(fixed_size_binary(8), doubles);
  ASSERT_TRUE(check(*bytes, true));
  EXPECT_EQ(bytes->text(1), std::string_view("\0\0\0\0\0\0\0@", 8));
}

}  // namespace
}  // namespace tamber::platform
