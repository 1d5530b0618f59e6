/*
 * Checks the zone maps that Statistics computes: exact bounds for small batches, the choice of
 * fields, and bounds of random long texts. Most checks go through statistics_of(), which runs one
 * column through schema, add() and finish(). The random test doesn't compare with fixed results,
 * but checks that each text lies between its bounds.
 */
#include "tamber-file/v0/statistics.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/arrow/utf8.h"

namespace tamber::v0 {
namespace {

// Of one batch with one column.
ArrayPtr statistics_of(const ArrayPtr& column) {
  Schema fields = Schema::from_arrow(*schema({field("c", column->type)})).value();
  Statistics statistics(fields);
  statistics.add(fields.fields, {&column, 1}).value();
  // A struct with one row: child 0 is the null count, child 1 the minimum and child 2 the maximum.
  return std::move(statistics).finish().value().columns[0];
}

TEST(Statistics, BoundsAreThoseOfTheFormat) {
  // The longest prefix that is kept. The text of 100 letters is cut to it, and because of this cut
  // the maximum "b" is rounded up to "c", although "b" itself is whole.
  std::string a64(64, 'a');
  struct Case {
    TypePtr type;
    std::string values, expected;
  } cases[] = {
      {int32(), "[3, null, -7]", R"([{"null_count":1,"min_value":-7,"max_value":3}])"},
      {int8(), "[null]", R"([{"null_count":1,"min_value":-128,"max_value":127}])"},
      {uint64(), "[]", R"([{"null_count":0,"min_value":0,"max_value":18446744073709551615}])"},
      {float32(), "[0.0, 1.0]", R"([{"null_count":0,"min_value":-0.0,"max_value":1.0}])"},
      {boolean(), "[true, true]", R"([{"null_count":0,"min_value":true,"max_value":true}])"},
      {boolean(), "[false, true]", R"([{"null_count":0,"min_value":false,"max_value":true}])"},
      {boolean(), "[]", R"([{"null_count":0,"min_value":false,"max_value":true}])"},
      {utf8(), R"(["b", null, "a"])", R"([{"null_count":1,"min_value":"a","max_value":"b"}])"},
      {utf8(), "[\"" + std::string(100, 'a') + "\", \"b\"]",
       R"([{"null_count":0,"min_value":")" + a64 + R"(","max_value":"c"}])"},
      {utf8(), "[null]", R"([{"null_count":1,"min_value":null,"max_value":null}])"},
  };
  for (const auto& [type, values, expected] : cases)
    EXPECT_EQ(to_json(*statistics_of(parse_array(type, values).value())), expected) << values;
  // NaN between numbers is skipped. A batch of nothing but NaN has no number to start from and
  // gets infinite bounds.
  auto nan = statistics_of(make_fixed(float64(), std::vector{std::nan(""), 2.5, std::nan("")}));
  EXPECT_EQ(nan->children[1]->as<double>()[0], 2.5);
  EXPECT_EQ(nan->children[2]->as<double>()[0], 2.5);
  auto only_nan = statistics_of(make_fixed(float64(), std::vector{std::nan("")}));
  EXPECT_EQ(only_nan->children[1]->as<double>()[0], -INFINITY);
  EXPECT_EQ(only_nan->children[2]->as<double>()[0], INFINITY);
}

// Also where texts are cut in the middle of a character, or nothing is greater than their start.
TEST(Statistics, OnlyOfChosenFields) {
  auto all = schema(
      {field("a", int32()), field("s", struct_type({field("b", int32()), field("c", int32())})), field("d", int32())});
  // Ids are given depth first: a is 0, s is 1, its children b and c are 2 and 3, and d is 4.
  Schema fields = Schema::from_arrow(*all).value();  // ids 0 to 4
  auto columns_of = [&](std::optional<std::vector<int32_t>> ids) {
    std::string names;
    // Without add() there are no rows, but the columns exist and are named by field id, which is
    // all that is compared.
    RecordBatch found = Statistics(fields, ids).finish().value();
    for (const auto& column : found.schema->fields) names += column->name;
    return names;
  };
  EXPECT_EQ(columns_of({}), "0234");
  // Id 1 is the struct, which has no column of its own but brings 2 and 3.
  EXPECT_EQ(columns_of({{1, 4}}), "234");
  EXPECT_EQ(columns_of({{3}}), "3");
  // An empty list chooses nothing, unlike the missing list above.
  EXPECT_EQ(columns_of(std::vector<int32_t>()), "");
}

TEST(Statistics, NoTextLiesOutsideItsBounds) {
  // The fixed seed repeats the same texts in each run.
  std::mt19937 random(2);
  const char* pieces[] = {"a", "\x7F", "é", "ÿ", "\uFFFF", "\U0010FFFF", "\U0010FFFF"};
  for (int round = 0; round < 2000; ++round) {
    bool characters = random() % 2;
    std::vector<std::string> texts(1 + random() % 3);
    for (std::string& text : texts) {
      // Lengths lie around the limit of 64 bytes, so some texts are cut and others stay whole.
      size_t size = 60 + random() % 8;
      bool same = random() % 2;
      // Half of the texts repeat the greatest byte or the greatest character, for which no larger
      // prefix exists. This reaches the case of a null maximum.
      while (text.size() < size)
        text +=
            !characters ? std::string(1, same ? '\xFF' : static_cast<char>(random())) : pieces[same ? 5 : random() % 7];
    }
    auto known = statistics_of(make_text(texts, characters ? utf8() : binary()));
    const Array &min = *known->children[1], &max = *known->children[2];
    // There is at least one text and none is null, so a minimum must exist, while the maximum may
    // be missing.
    ASSERT_TRUE(min.is_valid(0));
    ASSERT_LE(min.text(0).size(), 64u);
    ASSERT_TRUE(!characters || (is_utf8(min.text(0)) && (max.is_null(0) || is_utf8(max.text(0)))));
    for (const std::string& text : texts) {
      ASSERT_LE(min.text(0), text);
      ASSERT_TRUE(max.is_null(0) || max.text(0) >= text);
    }
  }
}

}  // namespace
}  // namespace tamber::v0
