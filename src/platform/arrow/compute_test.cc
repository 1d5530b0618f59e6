#include "platform/arrow/compute.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/builder.h"
#include "platform/arrow/text.h"

namespace tamber::platform {
namespace {

std::string cast_text(const TypePtr& from, std::string_view json, const TypePtr& to, bool lenient = false) {
  auto result = cast(parse_array(from, json).value(), to, {.null_on_failure = lenient});
  if (!result) return std::string(result.error().kind().name);
  if (auto sound = check(**result, true); !sound) return sound.error().display();
  return to_json(**result);
}

TEST(Cast, ValuesSurviveOrFail) {
  auto us = timestamp(TimeUnit::Microsecond), seconds = timestamp(TimeUnit::Second);
  auto names = dictionary(int8(), utf8());
  struct Case {
    TypePtr from;
    const char* json;
    TypePtr to;
    const char* expected;
  } cases[] = {
      {int64(), "[1, null, -128]", int8(), "[1,null,-128]"},
      {int64(), "[128]", int8(), "CastError"},
      {int8(), "[-1]", uint64(), "CastError"},
      {uint64(), "[18446744073709551615]", float64(), "[1.8446744073709552e+19]"},
      {float64(), "[1.9, -1.9]", int32(), "[1,-1]"},
      {float64(), "[9223372036854775808]", int64(), "CastError"},
      {float64(), R"(["NaN"])", int64(), "CastError"},
      {float32(), "[1.5, 65520, 1e-8]", float16(), R"([1.5,"inf",0.0])"},
      {boolean(), "[true, false, null]", int32(), "[1,0,null]"},
      {float32(), "[0, 2, null]", boolean(), "[false,true,null]"},
      {utf8(), R"(["12", " -3 ", null])", int16(), "[12,-3,null]"},
      {utf8(), R"(["12x"])", int16(), "CastError"},
      {utf8(), R"(["TRUE", "f"])", boolean(), "[true,false]"},
      {float64(), "[1, 0.1, 1e100]", utf8(), R"(["1.0","0.1","1e+100"])"},
      {utf8(), R"(["2024-02-29", "1969-12-31"])", date32(), R"(["2024-02-29","1969-12-31"])"},
      {utf8(), R"(["2023-02-29"])", date32(), "CastError"},
      {utf8(), R"(["2024-01-31 12:30:05.25+02:00"])", us, R"(["2024-01-31T10:30:05.250"])"},
      {us, R"(["1969-12-31T23:59:59.5"])", date32(), R"(["1969-12-31"])"},
      {date32(), R"(["2024-01-31"])", seconds, R"(["2024-01-31T00:00:00"])"},
      {seconds, R"(["294276-01-01T00:00:00"])", timestamp(TimeUnit::Nanosecond), "CastError"},
      {int64(), "[-9223372036854775808]", us, R"(["-290308-12-21T19:59:05.224192"])"},
      {utf8(), R"(["1.005", "-0.995"])", decimal128(5, 2), R"(["1.01","-1.00"])"},
      {decimal128(5, 2), R"(["1.25"])", float64(), "[1.25]"},
      {int32(), "[1000]", decimal128(5, 2), "CastError"},
      {decimal128(38, 0), R"(["12345678901234567890123456789012345678"])", decimal256(76, 2),
       R"(["12345678901234567890123456789012345678.00"])"},
      {decimal256(50, 2), R"(["12.50", "-0.75", null])", uint8(), "[12,0,null]"},
      {decimal256(50, 0), R"(["256"])", uint8(), "CastError"},
      {names, R"(["a", null, "b", "a"])", utf8(), R"(["a",null,"b","a"])"},
      {utf8(), R"(["a", null, "b", "a"])", names, R"(["a",null,"b","a"])"},
      {list(item_field(int32())), "[[1], null, []]", large_list(item_field(float32())), "[[1.0],null,[]]"},
      {list(item_field(int32())), "[[1, 2], null]", fixed_size_list(item_field(int64()), 2), "[[1,2],null]"},
      {list(item_field(int32())), "[[1]]", fixed_size_list(item_field(int64()), 2), "CastError"},
      {fixed_size_list(item_field(float64()), 2), "[[1, 2]]", fixed_size_list(item_field(float32()), 3), "CastError"},
      {null_type(), "[null]", us, "[null]"},
  };
  for (const Case& c : cases)
    EXPECT_EQ(cast_text(c.from, c.json, c.to), c.expected) << c.from->display() << " → " << c.to->display();
  auto with_time = cast(parse_array(us, R"(["1970-01-01T00:00:01.5", "1969-12-31T23:59:59.9995"])").value(), date64());
  EXPECT_TRUE(std::ranges::equal((*with_time)->as<int64_t>(), std::vector<int64_t>{1500, -1}));
  EXPECT_EQ(cast_text(int64(), "[300, 7, null]", int8(), true), "[null,7,null]");
  EXPECT_EQ(cast_text(utf8(), R"(["x", "1"])", float64(), true), "[null,1.0]");
}

TEST(Compare, OrdersEveryTypeTheSameWay) {
  struct Case {
    TypePtr type;
    const char* ascending;  // strictly
  } cases[] = {
      {int8(), "[-128, 0, 127]"},
      {uint64(), "[0, 1, 18446744073709551615]"},
      {float64(), R"(["-inf", -1.5, 0, 1e-300, "inf", "NaN"])"},
      {float16(), R"([-2, 0, 0.5, "NaN"])"},
      {utf8(), R"(["", "a", "aa", "b", "é"])"},
      {boolean(), "[false, true]"},
      {date32(), R"(["1969-12-31", "1970-01-02"])"},
      {decimal128(20, 2), R"(["-1.00", "0.10", "12.00"])"},
      {decimal256(70, 0), R"(["-12345678901234567890123456789012345678901", "5"])"},
      {dictionary(int8(), utf8()), R"(["a", "b", "c"])"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.type->display());
    auto values = parse_array(c.type, c.ascending).value();
    for (size_t i = 0; i < values->length; ++i) {
      auto one = Datum::value(values->slice(i, 1));
      auto answers = [&](Comparison how, bool mirrored) {
        auto result = (mirrored ? compare(how, one, {values}) : compare(how, {values}, one)).value();
        EXPECT_FALSE(result.repeated);
        return result.array;
      };
      for (size_t j = 0; j < values->length; ++j) {
        EXPECT_EQ(answers(Comparison::Less, false)->bits[j], j < i);
        EXPECT_EQ(answers(Comparison::LessOrEqual, false)->bits[j], j <= i);
        EXPECT_EQ(answers(Comparison::Greater, true)->bits[j], i > j);
        EXPECT_EQ(answers(Comparison::Equal, false)->bits[j], i == j);
      }
    }
    // Sorting reversed rows restores them, nulls at either end.
    std::vector<uint32_t> reversed;
    for (size_t i = values->length; i-- > 0;) reversed.push_back(i);
    auto mixed = concat({{make_nulls(c.type, 1), take(*values, reversed).value()}}).value();
    auto batch = RecordBatch::make(schema({field("x", c.type)}), {mixed}).value();
    SortKey key{0, false, false};
    auto sorted = take(*mixed, sort_rows(batch, {&key, 1}).value().as<uint32_t>()).value();
    EXPECT_TRUE(equal(*sorted->slice(0, values->length), *values)) << to_json(*sorted);
    auto first_two = sort_rows(batch, {&key, 1}, 2).value();
    EXPECT_TRUE(equal(*take(*mixed, first_two.as<uint32_t>()).value(), *values->slice(0, 2)));
    auto ends = min_max(*mixed).value();
    EXPECT_TRUE(equal(*ends.min, *values->slice(0, 1)));
    EXPECT_TRUE(equal(*ends.max, *values->slice(values->length - 1, 1)));
  }
  auto zeros =
      compare(Comparison::Equal, {parse_array(float32(), "[-0.0]").value()}, {parse_array(float32(), "[0]").value()});
  EXPECT_TRUE(zeros->array->bits[0]);
}

// So many rows that several threads share the work, with ties, nulls, and texts that begin alike.
TEST(SortRows, GivesTheOrderOfTheKeysHoweverItIsFound) {
  constexpr uint32_t kRows = 100'000;
  std::mt19937 random(1);
  FixedBuilder<int64_t> numbers(int64());
  BytesBuilder<int32_t> texts(utf8()), codes(utf8());
  for (uint32_t i = 0; i < kRows; ++i) {
    if (random() % 7)
      numbers.append(static_cast<int64_t>(random() % 5000) - 2500);
    else
      numbers.append_null();
    std::string text = "https://example.org/" + std::to_string(random() % 100'000) + (random() % 2 ? "/index" : "");
    EXPECT_TRUE(texts.append(text));
    if (random() % 7)
      EXPECT_TRUE(codes.append(std::string(random() % 4, 'a') + std::string(random() % 2, '\0')));
    else
      codes.append_null();
  }
  auto batch = RecordBatch::make(schema({field("number", int64()), field("text", utf8()), field("code", utf8()),
                                         field("dictionary", dictionary(int32(), utf8()))}),
                                 {std::move(numbers).finish(), std::move(texts).finish(), std::move(codes).finish(),
                                  make_nulls(dictionary(int32(), utf8()), kRows)})
                   .value();
  batch.columns[3] = cast(batch.columns[2], batch.schema->fields[3]->type).value();
  for (const std::vector<SortKey>& keys : std::vector<std::vector<SortKey>>{
           {{0}}, {{0, true, false}}, {{1}}, {{2, true}}, {{3, false, false}}, {{2}, {0, true}, {1}}}) {
    auto order = key_order(batch, batch, keys).value();
    Buffer sorted = sort_rows(batch, keys).value();
    auto rows = sorted.as<uint32_t>();
    ASSERT_EQ(rows.size(), kRows);
    for (size_t i = 1; i < rows.size(); ++i) {
      int compared = order(rows[i - 1], rows[i]);
      ASSERT_TRUE(compared < 0 || (compared == 0 && rows[i - 1] < rows[i])) << keys[0].column << " at " << i;
    }
    auto first = sort_rows(batch, keys, 1000).value();
    EXPECT_TRUE(std::ranges::equal(first.as<uint32_t>(), rows.first(1000)));
  }
}

TEST(Logic, ThreeValued) {
  auto truth = [](std::string_view json) { return Datum{parse_array(boolean(), json).value()}; };
  auto all = truth("[true, true, true, false, false, false, null, null, null]");
  auto other = truth("[true, false, null, true, false, null, true, false, null]");
  EXPECT_EQ(to_json(*logical_and(all, other)->array), "[true,false,null,false,false,false,null,false,null]");
  EXPECT_EQ(to_json(*logical_or(all, other)->array), "[true,true,true,true,false,null,true,null,null]");
  EXPECT_EQ(to_json(*logical_not(truth("[true, false, null]"))->array), "[false,true,null]");
  auto unknown = Datum::value(make_nulls(boolean(), 1));
  EXPECT_EQ(to_json(*logical_and(truth("[true, false]"), unknown)->array), "[null,false]");
  EXPECT_EQ(to_json(*is_null(truth("[true, null]")).array), "[false,true]");
}

TEST(Arithmetic, OverflowAndZeroAreErrorsOnlyWhereThereIsAValue) {
  auto compute = [](Arithmetic how, const TypePtr& type, std::string_view left, std::string_view right) -> std::string {
    auto result = arithmetic(how, {parse_array(type, left).value()}, {parse_array(type, right).value()});
    return result ? to_json(*result->array) : std::string(result.error().kind().name);
  };
  EXPECT_EQ(compute(Arithmetic::Add, int8(), "[100, null]", "[27, 127]"), "[127,null]");
  EXPECT_EQ(compute(Arithmetic::Add, int8(), "[100]", "[28]"), "ArithmeticOverflow");
  EXPECT_EQ(compute(Arithmetic::Divide, int32(), "[7, null]", "[-2, 0]"), "[-3,null]");
  EXPECT_EQ(compute(Arithmetic::Divide, int32(), "[7]", "[0]"), "DivideByZero");
  EXPECT_EQ(compute(Arithmetic::Divide, int32(), "[-2147483648]", "[-1]"), "ArithmeticOverflow");
  EXPECT_EQ(compute(Arithmetic::Remainder, int64(), "[-9223372036854775808, 7]", "[-1, 4]"), "[0,3]");
  EXPECT_EQ(compute(Arithmetic::Divide, float64(), "[1]", "[0]"), R"(["inf"])");
  EXPECT_EQ(to_json(*negate({parse_array(int16(), "[5, null]").value()})->array), "[-5,null]");
  EXPECT_FALSE(negate({parse_array(int8(), "[-128]").value()}));
}

// Year 3000 is out of reach for nanoseconds.
TEST(Compare, MomentsOfAllUnits) {
  auto days = parse_array(date32(), R"(["1969-12-31", "2000-01-01", "3000-01-01"])").value();
  auto seconds =
      parse_array(timestamp(TimeUnit::Second), R"(["1969-12-31", "2000-01-01T00:00:01", "3000-01-01"])").value();
  auto fine = parse_array(timestamp(TimeUnit::Nanosecond), R"(["2000-01-01"])").value();
  auto answers = [](Comparison how, const Datum& left, const Datum& right) {
    return to_json(*compare(how, left, right).value().array);
  };
  EXPECT_EQ(answers(Comparison::Equal, {days}, {seconds}), "[true,false,true]");
  EXPECT_EQ(answers(Comparison::Less, {days}, {seconds}), "[false,true,false]");
  EXPECT_EQ(answers(Comparison::GreaterOrEqual, {seconds}, Datum::value(fine)), "[false,true,true]");
}

}  // namespace
}  // namespace tamber::platform
