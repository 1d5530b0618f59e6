/*
 * Checks that take, filter, concat and interleave give the same rows, for generated columns of
 * many types and for handmade edge cases. In the broad test, take is compared with slices of the
 * source row by row and then serves as the reference for the other three. The dictionary tests
 * decode the merged columns or compare them as JSON, so they depend on the values and not on the
 * order of the keys. Generators have fixed seeds, which makes failures repeatable.
 */
#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"

namespace tamber::platform {
namespace {

// One column of every layout, with and without nulls, as deep as they go.
std::vector<ArrayPtr> columns_of_all_kinds(size_t rows, std::mt19937& random) {
  // The second argument only supplies the storage type, such as uint16_t for the bits of a
  // float16. About one row in five is null.
  auto number = [&](auto type, auto builder_value) {
    FixedBuilder<decltype(builder_value)> builder(type);
    for (size_t i = 0; i < rows; ++i)
      random() % 5 ? builder.append(static_cast<decltype(builder_value)>(random())) : builder.append_null();
    return std::move(builder).finish();
  };
  std::vector<ArrayPtr> columns = {number(int8(), uint8_t()), number(float16(), uint16_t()), number(int32(), int32_t()),
                                   number(int64(), int64_t())};
  FixedBuilder<__int128> wide(decimal128(38, 0));
  for (size_t i = 0; i < rows; ++i) wide.append(random());
  columns.push_back(std::move(wide).finish());
  BytesBuilder<int32_t> words(utf8());
  BytesBuilder<int64_t> large(large_utf8());
  BitmapBuilder flags;
  for (size_t i = 0; i < rows; ++i) {
    // Zero to six copies of one letter, so empty strings occur beside nulls.
    std::string word(random() % 7, static_cast<char>('a' + random() % 26));
    random() % 4 ? words.append(word).value() : words.append_null();
    large.append(word).value();
    flags.append(random() % 2);
  }
  columns.push_back(std::move(words).finish());
  columns.push_back(std::move(large).finish());
  columns.push_back(make_boolean(std::move(flags).finish(), columns[2]->validity));
  std::vector<int8_t> keys(rows);
  for (auto& key : keys) key = random() % 3;
  columns.push_back(make_dictionary(dictionary(int8(), utf8()), rows, Buffer::adopt(std::move(keys)),
                                    make_text({"red", "green", "blue"}), columns[5]->validity));
  columns.push_back(make_nulls(null_type(), rows));
  FixedBuilder<float> items(float32());
  // The items have no nulls of their own; only whole rows do.
  for (size_t i = 0; i < rows * 3; ++i) items.append(static_cast<float>(random()));
  columns.push_back(make_fixed_list(fixed_size_list(item_field(float32()), 3), rows, std::move(items).finish(),
                                    columns[2]->validity));
  std::vector<int32_t> ends = {0};
  // Each row covers zero to two items. The cap keeps the offsets within the child, which has
  // `rows` items; once it is reached, the remaining rows are empty.
  for (size_t i = 0; i < rows; ++i) ends.push_back(std::min<int32_t>(ends.back() + random() % 3, rows));
  columns.push_back(make_list(list(item_field(utf8())), rows, Buffer::adopt(std::move(ends)), columns[5]));
  std::vector<ArrowFieldPtr> fields;
  for (size_t i = 0; i < columns.size(); ++i) fields.push_back(field("c" + std::to_string(i), columns[i]->type));
  // Takes all columns made so far as children, so the other layouts are also tested one level
  // down, under null rows.
  columns.push_back(make_struct(struct_type(fields), rows, columns, columns[5]->validity));
  return columns;
}

TEST(Select, AllWaysOfChoosingRowsAgreeForEveryType) {
  std::mt19937 random(7);
  // The lengths lie on both sides of 64, where filtering changes from whole mask words to the
  // remaining rows.
  for (size_t rows : {0, 1, 63, 64, 65, 300}) {
    for (const ArrayPtr& whole : columns_of_all_kinds(rows + 5, random)) {
      SCOPED_TRACE(whole->type->display() + " × " + std::to_string(rows));
      // The slice leaves three rows before and two after, so bitmaps start in the middle of a byte
      // and a read from the wrong offset shows up as a wrong value.
      ArrayPtr column = whole->slice(3, rows);
      // Odds of 1 keep all rows, 2 about half and 20 only a few, which leads to full, mixed and
      // sparse mask words.
      for (unsigned odds : {1, 2, 20}) {
        BitmapBuilder mask;
        std::vector<uint32_t> chosen;
        std::vector<RowRef> picked;
        // The empty slice gives concat() an array even if no row is kept.
        std::vector<ArrayPtr> single = {column->slice(0, 0)};
        for (uint32_t i = 0; i < rows; ++i) {
          bool keep = random() % odds == 0;
          mask.append(keep);
          if (!keep) continue;
          chosen.push_back(i);
          // Odd rows are picked from `whole`, where the same row lies three further on: row 5 is
          // row 8 there. Neighbouring rows thus come from different arrays.
          picked.push_back({i % 2, i % 2 ? i + 3 : i});
          single.push_back(column->slice(i, 1));
        }
        auto taken = take(*column, chosen).value();
        ASSERT_TRUE(check(*taken, true));
        for (size_t i = 0; i < chosen.size(); ++i)
          ASSERT_TRUE(equal(*taken->slice(i, 1), *column->slice(chosen[i], 1)));
        EXPECT_TRUE(equal(*filter(*column, std::move(mask).finish()).value(), *taken));
        EXPECT_TRUE(equal(*concat(single).value(), *taken));
        EXPECT_TRUE(equal(*interleave({{column, whole}}, picked).value(), *taken));
      }
    }
  }
}

TEST(Select, NullPositionsGiveNullRows) {
  auto values = parse_array(utf8(), R"(["a", "b", null])").value();
  auto taken = take(*values, *parse_array(uint64(), "[1, null, 2, 0]").value()).value();
  // The two nulls have different causes: the second position is null, while the third points to a
  // null value.
  EXPECT_EQ(to_json(*taken), R"(["b",null,null,"a"])");
  // Position 3 is one past the last row.
  EXPECT_FALSE(take(*values, *parse_array(uint64(), "[3]").value()));
}

TEST(Select, DictionariesAreMergedByValue) {
  auto column = [](std::vector<std::string> entries, std::string_view keys) {
    auto parsed = parse_array(int8(), keys).value();
    return make_dictionary(dictionary(int8(), utf8()), parsed->length, parsed->values, make_text(entries),
                           parsed->validity);
  };
  auto joined =
      concat({{column({"a", "b"}, "[0, 1, null]"), column({"b", "c", "unused"}, "[0, 1]"), column({"a", "b"}, "[1]")}})
          .value();
  EXPECT_EQ(to_json(*joined), R"(["a","b",null,"b","c","b"])");
  // The entries are a, b and c: the shared b has one entry, and the one no row refers to has none.
  EXPECT_EQ(joined->dictionary->length, 3u);
  std::vector<std::string> many(100), more(100);
  for (int i = 0; i < 100; ++i) {
    many[i] = "x" + std::to_string(i);
    more[i] = "y" + std::to_string(i);
  }
  std::vector<int8_t> all(100);
  for (int i = 0; i < 100; ++i) all[i] = i;
  auto full = [&](const auto& entries) {
    return make_dictionary(dictionary(int8(), utf8()), 100, Buffer::adopt(all), make_text(entries));
  };
  // Together 200 distinct entries, all in use, while int8 keys reach only from 0 to 127.
  // Compacting cannot help here, so the error must come through.
  auto overflow = concat({{full(many), full(more)}});
  ASSERT_FALSE(overflow);
  EXPECT_TRUE(overflow.error().is(kKeyOverflow));
  // Only the entries in use need keys.
  many.resize(128);
  more.resize(128);
  // Both dictionaries now have 128 entries, the added ones being empty strings, but the rows still
  // use only the first 100. Merged whole they would overflow, while the three rows picked below
  // need just three keys.
  std::vector<ArrayPtr> both = {full(many), full(more)};
  EXPECT_EQ(to_json(**interleave(both, {{{1, 7}, {0, 8}, {0, 9}}})), R"(["y7","x8","x9"])");
  // Leaves one row each, with key 99, before dictionaries of 128 entries.
  for (ArrayPtr& one : both) one = one->slice(99, 1);
  EXPECT_EQ(to_json(**concat(both)), R"(["x99","y99"])");
}

TEST(Select, DictionariesOfAnyTypeAreMerged) {
  struct Case {
    TypePtr type;
    std::string first, second;
    // The number of distinct values in both lists, where null counts as one: 0, null, 7 and 8 make
    // four.
    size_t entries;
  } cases[] = {
      {utf8(), R"(["",null,"\u0000"])", R"([null,"\u0000","","\u0001"])", 4},
      {int16(), "[0,null,7]", "[null,8,7]", 4},
      {boolean(), "[null,false]", "[true,false,null]", 3},
      {list(field("item", utf8())), R"([["a"],[],null])", R"([["a","b"],null,["a"],[null]])", 5},
  };
  for (const auto& [value, first, second, entries] : cases) {
    auto column = [&, type = dictionary(int8(), value)](std::string_view json) {
      auto values = parse_array(value, json).value();
      std::vector<int8_t> keys(values->length);
      // Row i has key i, so the nulls come from dictionary entries and not from the keys, and each
      // dictionary equals its decoded column.
      std::iota(keys.begin(), keys.end(), int8_t(0));
      return make_dictionary(type, values->length, Buffer::adopt(std::move(keys)), values);
    };
    auto joined = concat({{column(first), column(second), column(first)}}).value();
    EXPECT_EQ(joined->dictionary->length, entries);
    // Joining the entries without dictionaries gives the same rows by another route.
    auto expected =
        concat({{column(first)->dictionary, column(second)->dictionary, column(first)->dictionary}}).value();
    EXPECT_EQ(to_json(*cast(joined, value).value()), to_json(*expected));
  }
}

// Search results mix rows of several files, so large dictionaries alternate.
TEST(Select, DictionariesMayTakeTurns) {
  std::vector<ArrayPtr> columns, plain;
  // The dictionaries cover the numbers 0 to 199, 50 to 249 and 120 to 319, so they share some
  // entries and differ in others.
  for (int first : {0, 50, 120}) {
    std::vector<std::string> entries;
    for (int i = 0; i < 200; ++i) entries.push_back("word " + std::to_string(first + i));
    std::vector<int16_t> keys(200);
    // 7 and 200 have no common factor, so each of the 200 keys occurs exactly once, out of order.
    for (int i = 0; i < 200; ++i) keys[i] = i * 7 % 200;
    columns.push_back(
        make_dictionary(dictionary(int16(), utf8()), 200, Buffer::adopt(std::move(keys)), make_text(entries)));
    plain.push_back(cast(columns.back(), utf8()).value());
  }
  std::vector<RowRef> rows;
  // First the array changes with every row, then a long run follows from one array, and at last a
  // single row returns to another.
  for (uint32_t i = 0; i < 200; ++i) rows.push_back({i % 3, i});
  for (uint32_t i = 0; i < 200; ++i) rows.push_back({2, i});
  rows.push_back({1, 0});
  auto mixed = interleave(columns, rows).value();
  // The reference interleaves the decoded columns, where no dictionaries need merging.
  EXPECT_EQ(to_json(*mixed), to_json(*interleave(plain, rows).value()));
}

// Equal numbers that differ in their bits have entries of their own.
TEST(Select, DictionariesKeepTheSignOfZero) {
  auto type = dictionary(int8(), float64());
  // 0.0 == -0.0 is true, so merging by numeric comparison would lose one of the two.
  ArrayPtr plus = make_fixed(float64(), std::vector{0.0}), minus = make_fixed(float64(), std::vector{-0.0});
  ArrayPtr joined = concat({{cast(plus, type).value(), cast(minus, type).value()}}).value();
  // The second column is decoded and encoded anew, which tests that cast() also keeps the two
  // zeros apart when it builds a dictionary.
  for (const ArrayPtr& column : {joined, cast(cast(joined, float64()).value(), type).value()}) {
    auto values = cast(column, float64()).value();
    EXPECT_FALSE(std::signbit(values->as<double>()[0]));
    EXPECT_TRUE(std::signbit(values->as<double>()[1]));
  }
}

// Other programs may not align the values of a column.
TEST(Select, ValuesMayLieAnywhere) {
  // These widths have loops of their own, which read the values through packed types.
  for (int width : {16, 32}) {
    std::string bytes = "x";
    for (char c : {'a', 'b', 'c'}) bytes += std::string(width, c);
    // Dropping the leading byte moves the values one byte off the start of the buffer.
    auto values = make_fixed(fixed_size_binary(width), 3, Buffer::copy_of(bytes).slice(1));
    BitmapBuilder keep;
    for (bool kept : {true, false, true}) keep.append(kept);
    auto filtered = filter(*values, std::move(keep).finish()).value();
    auto taken = take(*values, std::vector<uint32_t>{0, 2}).value();
    // Rows 0 and 2 are kept, so the second result is the value made of c.
    for (auto& chosen : {filtered, taken}) EXPECT_EQ(chosen->text(1), std::string(width, 'c'));
  }
}

}  // namespace
}  // namespace tamber::platform
