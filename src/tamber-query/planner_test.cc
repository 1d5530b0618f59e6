#include "tamber-query/planner.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "platform/runtime/task.h"
#include "platform/sql/token.h"
#include "tamber-query/error.h"
#include "tamber-query/literal.h"

namespace tamber {
namespace {

const RecordBatch& people() {
  static const auto batch = *parse_batch(
      schema({field("n", int32()), field("big", int64()), field("f", float64()), field("s", utf8()),
              field("k", dictionary(int8(), utf8())), field("b", boolean()), field("d", date32()),
              field("ts", timestamp(TimeUnit::Microsecond)), field("tags", list(item_field(utf8()))),
              field("p", struct_type({field("x", int32()), field("Name", utf8())})), field("Key", uint32()),
              field("bin", fixed_size_binary(2)), field("ms", timestamp(TimeUnit::Millisecond)),
              field("f32", float32()), field("i8", int8()), field("numbers", list(item_field(int32())))}),
      R"([
{"n":1,"big":10,"f":0.5,"s":"apple","k":"red","b":true,"d":"2024-01-31","ts":"2024-01-31T12:30:45.5","tags":["a","b"],"p":{"x":1,"Name":"u"},"ms":"3000-01-01T00:00:00"},
{"n":-3,"f":-0.0,"s":"Apple pie","k":"green","b":false,"d":"1969-12-31","ts":"1969-12-31T23:59:59","tags":[],"p":{"Name":"v"}},
{"big":-7,"f":"nan","s":"100%"},
{"n":0,"big":5000000000,"f":2.5,"s":"","k":"red","b":true,"d":"2000-02-29","ts":"2000-02-29T00:00:00","tags":["c",null],"p":{"x":3}},
{"n":7,"big":7,"s":"Été","k":"blue","d":"2024-01-31","ts":"2024-01-31T00:00:00","tags":["b"],"p":{"x":7,"Name":"Été"}},
{"n":100,"big":1,"f":1e300,"k":"green","b":false,"d":"1900-03-01","ts":"1900-03-01T01:02:03","tags":["a","b","c"],"p":{"x":1,"Name":"w"}}
])");
  return batch;
}

// Positions of the rows for which a condition is true, or the error.
std::string select(std::string_view condition, size_t rows_at_once = 6) {
  Planner planner(people().schema);
  auto bound = [&]() -> Result<BoundExpressionPtr> {
    return planner.bind(TRY(planner.parse_filter(condition, TrailingText::Refuse)));
  }();
  if (!bound) return library_error(bound.error()).display();
  std::string rows;
  for (size_t i = 0; i < people().num_rows; i += rows_at_once) {
    auto selected = platform::select(**bound, people().slice(i, rows_at_once));
    if (!selected) return library_error(selected.error()).display();
    selected->for_each_set([&](size_t row) { rows += (rows.empty() ? "" : " ") + std::to_string(i + row); });
  }
  return rows;
}

TEST(Planner, SelectsRows) {
  constexpr std::pair<std::string_view, std::string_view> kCases[] = {
      {"n = 1", "0"},
      {"n == 1 OR n <> 1", "0 1 3 4 5"},
      {"5 < n", "4 5"},
      {"NOT (n = 1 AND b)", "1 3 4 5"},
      {"n = 7 OR b AND n > 0", "0 4"},
      {"NOT n = 0 AND b IS NOT TRUE", "1 4 5"},
      {"n IN (7, 0, 55)", "3 4"},
      {"n NOT IN (7, 0)", "0 1 5"},
      {"n NOT IN (7, NULL)", ""},
      {"n IN (1, 2, 3, 4, 5, 6, 7, 8, 9, 10)", "0 4"},
      {"n BETWEEN 0 AND 3 + 4", "0 3 4"},
      {"n NOT BETWEEN 0 AND 7", "1 5"},
      {"n BETWEEN 1 AND NULL", ""},
      {"n NOT BETWEEN 1 AND NULL", "1 3"},
      {"big > 4999999999", "3"},
      {"n = big", "4"},
      {"n + big > 8", "0 3 4 5"},
      {"n <> 0 AND 7 / n = 1", "4"},
      {"n = 0 OR 7 / n = 7", "0 3"},
      {"7 / n = 7 AND n <> 0", "0"},
      {"-n > 2", "1"},
      {"n % 2 = 1", "0 4"},
      {"f = 0", "1"},
      {"f > 1", "2 3 5"},
      {"f >= 2.5 AND f < 3", "3"},
      {"f IN (0, 2.5)", "1 3"},
      {"b", "0 3"},
      {"NOT b", "1 5"},
      {"b OR NULL", "0 3"},
      {"b IS NULL", "2 4"},
      {"b IS NOT FALSE", "0 2 3 4"},
      {"b = (n > 0)", "0 1"},
      {"s = ''", "3"},
      {"s > 'a'", "0 4"},
      {"s LIKE '%pp%e'", "0 1"},
      {"s LIKE '_t_'", "4"},
      {"s LIKE '100!%' ESCAPE '!'", "2"},
      {"s NOT LIKE 'A%'", "0 2 3 4"},
      {"s ILIKE 'apple%'", "0 1"},
      {"s ILIKE 'ÉTÉ'", "4"},
      {"s IS NULL OR s || k = 'applered'", "0 5"},
      {"k = 'red'", "0 3"},
      {"k <> 'red'", "1 4 5"},
      {"k IN ('green', 'blue')", "1 4 5"},
      {"k LIKE '%r%' AND length(k) = 5", "1 5"},
      {"upper(k) = 'RED'", "0 3"},
      {"k IS NULL", "2"},
      {"'red' IN ('red', k)", "0 1 2 3 4 5"},
      {"'a' NOT BETWEEN 'b' AND k", "0 1 2 3 4 5"},
      {"d = DATE '2024-01-31'", "0 4"},
      {"d < CAST('1970-01-01' AS DATE)", "1 5"},
      {"n = 1 AND CAST(12345678901234567890 AS BIGINT UNSIGNED) = CAST('12345678901234567890' AS BIGINT UNSIGNED)",
       "0"},
      {"ts > TIMESTAMP '2024-01-31 12:00:00'", "0"},
      {"ts = d", "3 4"},
      {"NOT (d = '2000-02-29')", "0 1 4 5"},
      {"date_part('year', ts) = 2024 AND date_part('second', ts) = 45", "0"},
      {"date_trunc('month', d) = DATE '2024-01-01'", "0 4"},
      {"p.x = 1", "0 5"},
      {"p.x IN (1, 7)", "0 4 5"},
      {"p['x'] IS NULL", "1 2"},
      {"p.`Name` = 'Été'", "4"},
      {"tags[1] = 'a'", "0 5"},
      {"tags[-1] = 'b'", "0 4"},
      {"array_has_any(tags, ['a', 'c'])", "0 3 5"},
      {"array_has_all(tags, ['a', 'b'])", "0 5"},
      {"array_has(tags, 'b')", "0 4 5"},
      {"array_length(tags) > 1", "0 3 5"},
      {"regexp_match(s, '^[aA]p+le')", "0 1"},
      {"regexp_like(s, 'PIE', 'i')", "1"},
      {"regexp_replace(s, '(p+)', '<\\1>') = 'a<pp>le'", "0"},
      {"strpos(s, 'p') = 2 OR substr(s, 2, 1) = 't'", "0 1 4"},
      {"btrim(concat(' ', k, ' ')) = 'red'", "0 3"},
      {"round(f) = 3 OR round(f) = 1", "0 3"},
      {"coalesce(n, big, 0) = -7", "2"},
      {"nullif(n, 1) IS NULL", "0 2"},
      {"greatest(n, big) = 10", "0"},
      {"least(n, 3) = 3", "2 4 5"},
      {"n = NULL", ""},
      {"n = 1 OR 1 = 1", "0 1 2 3 4 5"},
      {"n = 1 AND 1 = 2", ""},
      {"is_valid(f)", "0 1 2 3 5"},
      {"N = 1 AND `n` = 1", "0"},
      {"k = \"red\"", "0 3"},
      {"contains_tokens(s, 'PIE apple')", "1"},
      {"ts < now() AND d > arrow_cast('2000-01-01', 'Date32')", "0 3 4"},
      {"date_trunc('day', now()) = now()", ""},
      {"k IN (arrow_cast('green', 'Dictionary(Int8, Utf8)'), 'blue')", "1 4 5"},
      {"s LIKE arrow_cast('%pp%', 'Dictionary(Int8, Utf8)')", "0 1"},
      {"f < 1e999 AND f > -1e999 AND f <> 1e-999", "0 3 5"},
      {"ms > now()", "0"},
  };
  for (auto [condition, rows] : kCases) {
    EXPECT_EQ(select(condition), rows) << condition;
    EXPECT_EQ(select(condition, 1), rows) << condition;
  }
}

TEST(Planner, RefusesWhatIsNoPartOfTheDialect) {
  constexpr std::pair<std::string_view, std::string_view> kCases[] = {
      {"n = 1 adn b",
       "TamberError(IO): sql parser error: Expected: end of expression, found: adn at Line: 1, Column: 29"},
      {"n = 1 LIMIT 1", "TamberError(IO): sql parser error: "},
      {"n = 'a", "TamberError(IO): sql parser error: Unterminated string literal at Line: 1, Column: 27"},
      {"", "TamberError(IO): sql parser error: "},
      {"n = 1 UNION SELECT 2", "TamberError(IO): Filter is not valid: n = 1 UNION SELECT 2, "},
      {"case when b then 1 end", "Expression 'CASE WHEN b THEN 1 END' is not supported SQL in tamber"},
      {"n IS DISTINCT FROM 1", "Expression 'n IS DISTINCT FROM 1' is not supported SQL in tamber"},
      {"s SIMILAR TO 'a'", "Expression 's SIMILAR TO 'a'' is not supported SQL in tamber"},
      {"n = ANY(tags)", "Expression 'n = ANY(tags)' is not supported SQL in tamber"},
      {"EXISTS (SELECT 1)", "Expression 'EXISTS (SELECT 1)' is not supported SQL in tamber"},
      {"d > INTERVAL '1' DAY", "Expression 'INTERVAL '1' DAY' is not supported SQL in tamber"},
      {"(n, 1) = 1", "Expression '(n, 1)' is not supported SQL in tamber"},
      {"n = $1", "Expression '$1' is not supported SQL in tamber"},
      {"n <=> 1", "Operator <=> is not supported"},
      {"b && b", "Operator && is not supported"},
      {"n ^ 2 = 1", "Operator ^ is not supported"},
      {"+n = 1", "Unary operator 'Plus' is not supported"},
      {"n:x = 1", "JSON access is not supported"},
      {"tags[1:2] = 1", "Slice subscript is not supported"},
      {"(p).lower(s) = 1", "Only dot notation or index access is supported for field access"},
      {"tags = [1, 2.5]", "Array expressions must have a consistent datatype. Expected: Int64, got: Float64"},
      {"tags = [1, n]", "Expected a literal value in array, instead got n at position 1"},
      {"tags = [-n]", "Expected a literal value in array, instead got n at position 0"},
      {"is_valid(*)", "Unsupported function args: *"},
      {"is_valid.x(n)", "Function name must have 1 part, got: [\"is_valid\", \"x\"]"},
      {"CAST(n AS VARCHAR(10)) = 1",
       "Unsupported data type: VARCHAR(10). Supported types: [\"int [unsigned]\", \"tinyint [unsigned]\", "
       "\"smallint [unsigned]\", \"bigint [unsigned]\", \"float\", \"double\", \"string\", \"binary\", \"date\", "
       "\"timestamp(precision)\", \"datetime(precision)\", \"decimal(precision,scale)\", \"boolean\"]"},
      {"CAST(n AS TIMESTAMP(2)) = 1", "Unsupported datetime resolution: 2"},
      {"CAST(n AS TIMESTAMP WITH TIME ZONE) = 1", "Timezone not supported in timestamp"},
      {"CAST(n AS DECIMAL) = 1", "Must provide precision and scale for decimal: DECIMAL"},
      {"i8 = 300", "Received literal Int64(300) and could not convert to literal of type 'Int8'"},
      {"`Key` = -1", "Received literal Int64(-1) and could not convert to literal of type 'UInt32'"},
      {"n > 1.5", "Received literal Float64(1.5) and could not convert to literal of type 'Int32'"},
      {"d = '2024-01-31'", "Received literal Utf8(\"2024-01-31\") and could not convert to literal of type 'Date32'"},
      {"bin = X'ABCDEF'", "Received literal Binary("},
      {"numbers = [1.5]", "Received literal List("},
      {"foo(n)", "Error during planning: Invalid function 'foo'"},
      {"nix = 1", "TamberError(Schema): Schema error: No field named nix. "},
      {"\"n\" = 1", "Error during planning: "},
      {"n + 1", "Error during planning: Filter predicate must return BOOLEAN values, got Int32"},
  };
  for (auto [condition, expected] : kCases) {
    std::string error = select(condition);
    std::string full =
        expected.starts_with("Tamber") ? std::string(expected) : "Invalid user input: " + std::string(expected);
    EXPECT_TRUE(error.starts_with(full)) << condition << ": " << error;
  }
}

// Double quotes make a string, not a column name, so such a condition doesn't test any column.
TEST(Planner, WarnsOfConditionsOnTextsAlone) {
  constexpr std::pair<std::string_view, bool> kCases[] = {
      {R"("s" != 'DE')", true},
      {R"(n = 1 OR NOT (lower("s") IN ('a', 'b')))", true},
      {R"("s" LIKE 'a%')", true},
      {R"("s" IS NOT NULL)", true},
      {R"(contains("s", 'a'))", true},
      {R"(s = "DE" AND 'a' = lower(s) AND 1 = 1)", false},
      {R"(s IN ("a", 'b') AND s LIKE "a%" AND contains(s, 'a'))", false},
  };
  for (auto [condition, warns] : kCases) {
    testing::internal::CaptureStderr();
    select(condition);
    EXPECT_EQ(testing::internal::GetCapturedStderr().contains("names of columns go in backquotes"), warns) << condition;
  }
}

// Types and shapes as they are before anything is simplified.
TEST(Planner, TranslatesValues) {
  constexpr std::pair<std::string_view, std::string_view> kCases[] = {
      {"S.Inner.x", "get_field(get_field(s, Utf8(\"Inner\")), Utf8(\"x\"))"},
      {"`P`.x", "get_field(P, Utf8(\"x\"))"},
      {"Key", "key"},
      {"\"Key\"", "Utf8(\"Key\")"},
      {"-9223372036854775808", "Float64(-9.223372036854776e+18)"},
      {"[-9223372036854775808]",
       "List(Field { name: \"item\", data_type: Int64, nullable: true, metadata: {} })([[-9223372036854775808]])"},
      {"-1.5e3", "Float64(-1500.0)"},
      {"X'ABC'", "Binary(\n\xBC)"},
      {"X'AZ'", "Binary(NULL)"},
      {"TRY_CAST(n AS INT UNSIGNED)", "CAST(n AS UInt32)"},
      {"n + 1", "n + Int32(1)"},
      {"n + 1 > 5", "n + Int64(1) > Int64(5)"},
      {"n = 1 + 2", "n = Int32(1) + Int32(2)"},
      {"1 = i8", "Int8(1) = i8"},
      {"f32 > 1", "f32 > Float32(1.0)"},
      {"NOT (n = 5)", "NOT n = Int64(5)"},
      {"regexp_match(s, 'x')", "regexp_match(s, Utf8(\"x\"))"},
      {"a, b", "a"},
      {"a FROM b", "a"},
  };
  Planner planner(people().schema);
  for (auto [text, expected] : kCases) {
    auto value = planner.parse_expression(text, TrailingText::Ignore);
    std::string shown = value ? (*value)->display() : library_error(value.error()).display();
    EXPECT_EQ(shown, expected) << text;
  }
  for (auto text : {"a AS b", "*", "p.*", "a b", "a UNION SELECT 1"})
    EXPECT_TRUE(library_error(planner.parse_expression(text, TrailingText::Ignore).error())
                    .display()
                    .starts_with(std::string("TamberError(IO): Expression is not valid: ") + text));
  EXPECT_TRUE(planner.parse_expression("a, b", TrailingText::Refuse).error().is(sql::kSyntaxError));
  EXPECT_EQ((*planner.parse_filter("n = 1 y = 2", TrailingText::Ignore))->display(), "n = Int32(1)");
}

TEST(Planner, TakesAHundredThousandTerms) {
  std::string equal = "n = 0", mixed = "n = 0 AND b", list = "n IN (0";
  for (int i = 1; i < 100'000; ++i) {
    equal += " OR n = " + std::to_string(i);
    if (i < 20'000) mixed += " OR n < " + std::to_string(-i) + " AND NOT b";
    list += ", " + std::to_string(i);
  }
  EXPECT_EQ(select(equal), "0 3 4 5");
  EXPECT_EQ(select(mixed), "1 3");
  EXPECT_EQ(select(list + ")"), "0 3 4 5");
}

TEST(Planner, RecursesNoDeeperThanStacksAllow) {
  std::string sum = "n";
  for (int i = 0; i < 990; ++i) sum += " + 0";
  for (Pool* pool : {&jobs(), &compute()}) {
    Task<std::string> work(*pool, [&]() -> Result<std::string> { return select(sum + " = 7"); });
    EXPECT_EQ(work.wait(), "4");
  }
}

TEST(CoerceValue, KeepsMeaningOrRefuses) {
  auto seconds = timestamp(TimeUnit::Second), millis = timestamp(TimeUnit::Millisecond, "UTC");
  struct Case {
    TypePtr from;
    std::string_view value;
    TypePtr to;
    std::string_view expected;  // empty: refused
  };
  const Case kCases[] = {
      {int64(), "[127]", int8(), "[127]"},
      {int64(), "[128]", int8(), ""},
      {int64(), "[null]", int32(), ""},
      {int64(), "[null]", int64(), "[null]"},
      {null_type(), "[null]", int8(), "[null]"},
      {uint64(), "[18446744073709551615]", int64(), ""},
      {int64(), "[16777217]", float32(), "[16777216.0]"},
      {float64(), "[1.0]", int64(), ""},
      {float64(), "[0.1]", float32(), "[0.1]"},
      {int64(), "[1]", float16(), ""},
      {int64(), "[1]", decimal128(10, 0), ""},
      {int64(), "[1]", utf8(), ""},
      {boolean(), "[true]", int8(), ""},
      {utf8(), "[null]", large_utf8(), "[null]"},
      {utf8(), "[\"a\"]", dictionary(int8(), utf8()), "[\"a\"]"},
      {utf8(), "[\"2024-01-31\"]", date32(), ""},
      {binary(), "[\"ab\"]", fixed_size_binary(2), "[\"ab\"]"},
      {binary(), "[\"ab\"]", fixed_size_binary(3), ""},
      {large_binary(), "[\"ab\"]", large_binary(), ""},
      {date64(), "[\"1969-12-31\"]", date32(), "[\"1969-12-31\"]"},
      {date32(), "[\"2024-01-31\"]", date64(), "[\"2024-01-31\"]"},
      {time32(TimeUnit::Second), "[\"12:00:00\"]", time64(TimeUnit::Nanosecond), "[\"12:00:00\"]"},
      {timestamp(TimeUnit::Millisecond), "[\"1969-12-31T23:59:58.500\"]", seconds, "[\"1969-12-31T23:59:59\"]"},
      {seconds, "[\"2024-01-31T00:00:00\"]", millis, "[\"2024-01-31T00:00:00Z\"]"},
      {seconds, "[\"9999-01-01T00:00:00\"]", timestamp(TimeUnit::Nanosecond), ""},
      {list(item_field(int64())), "[[1, 300]]", fixed_size_list(item_field(int8()), 2), ""},
      {list(item_field(int64())), "[[1]]", int64(), ""},
  };
  for (const auto& [from, text, to, expected] : kCases) {
    auto value = coerce_value(*parse_array(from, text), to);
    EXPECT_EQ(value ? to_json(*value) : "", expected) << from->display() << text << " to " << to->display();
  }
}

}  // namespace
}  // namespace tamber
