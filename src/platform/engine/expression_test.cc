/*
 * Checks expression trees from construction to result, and the text search, patterns, regular
 * expressions and type names they rest on. Most tests build a tree with the helpers, bind it to a
 * schema and evaluate it on a small batch in memory, then compare JSON, a count of rows or the
 * kind of error. Simplification is compared as displayed text. Where results are hard to list by
 * hand, random input from a fixed seed is checked against a slower or independent method. Limits
 * on text and time are not passed as arguments: they act on evaluations while a scope object
 * lives, so the blocks around those objects matter.
 */
#include "platform/engine/expression.h"

#include <gtest/gtest.h>
#include <re2/re2.h>

#include <ctime>
#include <random>

#include "platform/arrow/builder.h"
#include "platform/arrow/text.h"
#include "platform/base/testing.h"
#include "platform/engine/batches.h"
#include "platform/engine/like.h"
#include "platform/engine/plan.h"
#include "platform/engine/project.h"
#include "platform/engine/regex.h"
#include "platform/engine/text_limit.h"
#include "platform/engine/text_search.h"
#include "platform/engine/types.h"
#include "platform/runtime/stop.h"

namespace tamber::platform {
namespace {

using enum Operator;

// The schema shared by the tests of simplifying and binding, built once on first use. Only `id`
// and the field `x` inside `p` are declared as not nullable, which lets `id IS NULL` fold to
// false. One expected error message lists these names in this order, so adding or moving a field
// changes it.
const ArrowSchema& columns() {
  static const auto schema =
      platform::schema({field("a", int32()), field("b", boolean()), field("id", int64(), false), field("s", utf8()),
                        field("t", timestamp(TimeUnit::Millisecond)), field("k", dictionary(int8(), utf8())),
                        field("p", struct_type({field("x", int32(), false)})), field("f", float32())});
  return *schema;
}

// A literal of Int32, the type of column `a`. Plain `literal(5)` gives Int64 and so also tests the
// coercion to the column's type.
ExpressionPtr literal32(int32_t value) { return literal(make_fixed(int32(), std::vector{value})); }

// Each case pairs an expression with the display text of its simplified form. The text names the
// type of each literal, so a wrong coercion shows even where the value is right.
TEST(Expression, Simplifies) {
  auto a = column("a"), b = column("b"), s = column("s");
  auto date = cast_to(literal("2024-01-31"), date32());
  // Literals take the column's type if the value fits: 2.0 becomes Int32(2), but 2.5 and 2^40 do
  // not fit Int32, so the column is cast instead. Division by zero stays as written. A repeated
  // `b` under AND is kept, while two NULLs under OR become one; that one must stay, since false OR
  // NULL is NULL. The comparisons of `a` merge into one IN although `b` stands between them.
  // `contains_tokens` ignores case and order and splits at signs: the last case is false only
  // because of `ab`.
  const std::pair<ExpressionPtr, std::string> kCases[] = {
      {binary(Less, literal32(5), a), "a > Int32(5)"},
      {binary(Greater, a, literal(5)), "a > Int32(5)"},
      {binary(Greater, a, literal(2.0)), "a > Int32(2)"},
      {binary(Greater, a, literal(2.5)), "CAST(a AS Float64) > Float64(2.5)"},
      {binary(Greater, a, literal(int64_t(1) << 40)), "CAST(a AS Int64) > Int64(1099511627776)"},
      {negation(binary(Equal, column("f"), literal(0.1))), "f != Float32(0.1)"},
      {binary(Less, column("t"), date), "t < Timestamp(Millisecond, None)(2024-01-31T00:00:00)"},
      {binary(Equal, column("k"), literal("x")), "k = Utf8(\"x\")"},
      {binary(Equal, a, null_literal()), "Boolean(NULL)"},
      {binary(Equal, binary(Add, literal(1), literal(2)), literal(3)), "Boolean(true)"},
      {binary(Equal, binary(Divide, literal(1), literal(0)), literal(3)), "Int64(1) / Int64(0) = Int64(3)"},
      {negation(binary(Less, a, literal(5))), "a >= Int32(5)"},
      {negation(negation(b)), "b"},
      {all_of({b, literal(true), all_of({b, binary(Equal, a, literal32(1))})}), "b AND b AND a = Int32(1)"},
      {all_of({b, literal(false)}), "Boolean(false)"},
      {any_of({b, null_literal(), null_literal()}), "b OR Boolean(NULL)"},
      {any_of({b, binary(Equal, literal(1), literal(1))}), "Boolean(true)"},
      {any_of({binary(Equal, a, literal(1)), b, binary(Equal, literal(2), a)}), "a IN (Int32(1), Int32(2)) OR b"},
      {all_of({binary(NotEqual, a, literal(1)), binary(NotEqual, a, literal(2))}), "a NOT IN (Int32(1), Int32(2))"},
      {is_null(column("id")), "Boolean(false)"},
      {is_not_null(column_path(std::vector<std::string>{"p", "x"})), "get_field(p, Utf8(\"x\")) IS NOT NULL"},
      {is_not_null(call("regexp_match", {s, literal("x")})), "regexp_like(s, Utf8(\"x\")) IS TRUE"},
      {call("arrow_cast", {a, literal("Int64")}), "CAST(a AS Int64)"},
      {call("contains_tokens", {literal("Au PETIT-Café42,l'ÉTÉ"), literal("été L café42 petit")}), "Boolean(true)"},
      {call("contains_tokens", {literal("a@b[c`d{e_f"), literal("f e d c b a ab")}), "Boolean(false)"},
  };
  for (const auto& [expression, expected] : kCases) {
    auto simple = simplify(expression, columns());
    ASSERT_TRUE(simple) << expression->display() << ": " << simple.error().display();
    EXPECT_EQ((*simple)->display(), expected);
    // Simplifying must reach its end in one pass: a second run may change neither the tree nor its
    // hash.
    EXPECT_TRUE(equal(**simplify(*simple, columns()), **simple)) << expected;
    EXPECT_EQ(hash(**simplify(*simple, columns())), hash(**simple));
  }
}

// Each expression must fail when it is bound, before there is a batch.
TEST(Expression, RefusesWhatDoesNotFit) {
  auto a = column("a"), s = column("s");
  // Names of columns are case-sensitive, so `A` is not found beside `a`, only suggested. The last
  // two patterns fail for different reasons: `(` is malformed, while 300 repeats of a class of
  // letters are well formed but compile to too large a program.
  const std::pair<ExpressionPtr, std::string> kCases[] = {
      {column("A"),
       "Schema error: No field named A. Valid fields are a, b, id, s, t, k, p, f. Did you mean `a`? Names with capital "
       "letters, blanks or signs go in backquotes."},
      {get_field(column("p"), "y"), "Schema error: No field named y in p."},
      {binary(Equal, s, literal(1)), "Error during planning: A condition cannot compare Utf8 with Int64"},
      {binary(Less, column("p"), column("p")), "Error during planning: Values of Struct("},
      {all_of({a, column("b")}), "Error during planning: a is no condition but Int32"},
      {binary(Add, s, literal(1)), "Error during planning: Cannot compute s + Int64(1): Utf8 and Int64"},
      {cast_to(column("p"), int32()), "Error during planning: Unsupported CAST from Struct("},
      {call("nothing", {a}), "Error during planning: Invalid function 'nothing'"},
      {call("lower", {}), "Error during planning: Function 'lower' takes 1 arguments, not 0"},
      {call("lower", {a}), "Error during planning: Function 'lower' does not take Int32"},
      {call("regexp_like", {s, literal("(")}), "Error during planning: '(' is no regular expression: "},
      {call("regexp_like", {s, literal("(\\p{L}?){300}z")}),
       "Error during planning: '(\\p{L}?){300}z' is too complex for a regular expression: "},
  };
  for (const auto& [expression, expected] : kCases) {
    auto bound = bind_expression(expression, columns());
    ASSERT_FALSE(bound) << expected;
    // Only the start is compared, because some messages go on with the full text of a struct type
    // or with details about the pattern.
    EXPECT_TRUE(bound.error().display().starts_with(expected)) << bound.error().display();
  }
}

TEST(Expression, SuggestsNamesThatLackBackquotes) {
  const auto schema = platform::schema({field("Customer", utf8()), field("Customer Name", utf8()),
                                        field("Artikel-Nr", utf8()), field("price_eur", float64())});
  // `customer` differs from a field only in case, and `artikel` is the part of a name before its
  // hyphen; both names need backquotes to be read as written. `price` is also the start of a name,
  // but `price_eur` needs no backquotes, so no hint is expected.
  for (auto [read, hint] :
       {std::pair("customer", " Did you mean `Customer`"), {"artikel", " Did you mean `Artikel-Nr`"}, {"price", ""}}) {
    auto bound = bind_expression(column(read), *schema);
    ASSERT_FALSE(bound);
    // The list of valid fields ends with `price_eur.`, ten characters long, so `rest` is what
    // follows the list. Without a question mark `find` gives npos and the whole rest is compared,
    // which for `price` must be empty.
    std::string error = bound.error().display(), rest = error.substr(error.find("price_eur.") + 10);
    EXPECT_EQ(rest.substr(0, rest.find('?')), hint) << error;
  }
}

TEST(Expression, ListsColumnsAsPaths) {
  // A chain of `get_field` calls with literal names is one path, and its parent `s` is not listed
  // by itself.
  auto nested = get_field(get_field(column("s"), "inner"), "x");
  // `b` is read three times but listed once. `a.c` is a single column with a dot in its name, so
  // its path has one part. A `get_field` whose second argument is a column names no fixed field,
  // so `d` is listed whole and `b` as a column of its own.
  auto all = any_of({binary(Equal, column("b"), literal(1)), binary(Equal, nested, column("a.c")),
                     is_null(call("get_field", {column("d"), column("b")})), is_null(column("b"))});
  EXPECT_EQ(referenced_columns(*all), (std::vector<ColumnPath>{{"a.c"}, {"b"}, {"d"}, {"s", "inner", "x"}}));
}

// Short-circuit evaluation: operands never see rows that are decided, however few rows there are.
TEST(Expression, DecidedRowsCannotFail) {
  auto schema = platform::schema({field("a", int32()), field("s", utf8())});
  // Row 0 is the trap: its `x` is no number and its 0 cannot divide. The null in row 2 checks that
  // undecided rows stay null.
  auto batch = *parse_batch(schema, R"([{"a":0,"s":"x"},{"a":2,"s":"4"},{"a":null,"s":"6"},{"a":3,"s":"8"}])");
  auto number = binary(Greater, cast_to(column("s"), int32()), literal32(5));
  auto quotient = binary(Greater, binary(Divide, literal32(6), column("a")), literal32(2));
  // The operand that can fail is written first, so these pass only if the cheap comparison runs
  // before it. For the second case the quotients of rows 1 and 3 are 6 / 2 = 3, above 2, and 6 / 3
  // = 2, not above 2.
  const std::pair<ExpressionPtr, std::string> kCases[] = {
      {all_of({number, binary(NotEqual, column("a"), literal32(0))}), "[false,false,null,true]"},
      {any_of({quotient, binary(Equal, column("a"), literal32(0))}), "[true,true,null,false]"},
  };
  for (const auto& [expression, expected] : kCases) {
    auto bound = *bind_expression(expression, *schema);
    EXPECT_EQ(to_json(*bound->evaluate(batch)->array), expected);
    // `expected[1]` is the first letter after the bracket. The first case has one true row and the
    // second has two; nulls are not selected.
    EXPECT_EQ(select(*bound, batch)->count(), 1 + (expected[1] == 't'));
  }
  // Alone, with no operand to shield row 0, the same division must fail.
  EXPECT_TRUE((*bind_expression(quotient, *schema))->evaluate(batch).error().is(kDivideByZero));
}

TEST(Expression, DictionariesAreReadByEntry) {
  auto schema = platform::schema({field("k", dictionary(int8(), utf8()))});
  // No row uses the last entry, which is no number.
  auto entries = make_text({"12", "3", "x"});
  auto keys = *parse_array(int8(), "[0, 1, 0, null, 1]");
  // The plain Int8 array lends its values and validity as the keys, so row 3 is null by its key
  // and not by an entry.
  auto column = make_dictionary(schema->fields[0]->type, 5, keys->values, entries, keys->validity);
  RecordBatch batch{schema, 5, {column}};
  auto number = cast_to(platform::column("k"), int32());
  EXPECT_EQ(to_json(*(*bind_expression(number, *schema))->evaluate(batch)->array), "[12,3,12,null,3]");
  // `concat` skips nulls, so the null row gives `!` and compares as true. Evaluating only the
  // entries and carrying the null keys over would wrongly give null here.
  auto test = binary(Equal, call("concat", {platform::column("k"), literal("!")}), literal("!"));
  EXPECT_EQ(to_json(*(*bind_expression(test, *schema))->evaluate(batch)->array), "[false,false,false,true,false]");
}

// A column of type Null has no text to search.
TEST(Expression, SearchesNoTextInNulls) {
  auto schema = platform::schema({field("n", null_type())});
  for (auto pattern : {"%a%", "a_"}) {
    // The header declares no helper for LIKE, so the node is filled in by hand.
    Expression like{.kind = Expression::Kind::Like, .args = {column("n"), literal(pattern)}};
    auto bound = *bind_expression(std::make_shared<const Expression>(like), *schema);
    EXPECT_EQ(to_json(*bound->evaluate({schema, 2, {make_nulls(null_type(), 2)}})->array), "[null,null]");
  }
}

// The first day of this timestamp's millennium is out of range for nanoseconds.
TEST(Expression, RefusesMomentsThatAreTooEarly) {
  // This is 1999-12-31 in nanoseconds since 1970. Its century began in 1901 and its millennium in
  // 1001, but 64-bit nanoseconds reach back only to 1677.
  auto moment = make_fixed(timestamp(TimeUnit::Nanosecond), std::vector{int64_t(946'598'400'000'000'000)});
  auto schema = platform::schema({field("t", moment->type)});
  for (auto [part, fits] : {std::pair("century", true), {"millennium", false}}) {
    auto bound = *bind_expression(call("date_trunc", {literal(part), column("t")}), *schema);
    EXPECT_EQ(bound->evaluate({schema, 1, {moment}}).has_value(), fits) << part;
  }
}

// Hash lookups and column searches give the same result as comparing row by row.
TEST(Expression, FindsValuesAsComparingDoes) {
  std::mt19937 random(7);
  // Makes a column with about one null in eight and otherwise one of 40 values, from -9 to 30
  // times `range`. So few values make duplicates and hits common.
  auto column_of = [&](const TypePtr& type, size_t rows, int64_t range) {
    FixedBuilder<int64_t> numbers(int64());
    for (size_t i = 0; i < rows; ++i)
      random() % 8 ? numbers.append(static_cast<int64_t>(random() % 40) * range - 9 * range) : numbers.append_null();
    return *cast(std::move(numbers).finish(), type);
  };
  for (const auto& type : {int8(), int32(), int64(), float32(), float64(), utf8(), decimal128(20, 0)}) {
    // The values lie close together for 1 and far apart for 1'000'003, where they still fit Int32:
    // 30 * 1'000'003 is about 30 million.
    for (int64_t range : {1, 1'000'003}) {
      // Multiples of 1'000'003 other than 0 do not fit Int8, so the cast could not make this
      // column.
      if (type->id == TypeId::Int8 && range > 1) continue;
      auto schema = platform::schema({field("x", type)});
      auto values = column_of(type, 1000, range), items = column_of(type, 12, range);
      std::vector<ExpressionPtr> list = {column("x")};
      // The items may hold duplicates and nulls. A null item matters: a value that equals no other
      // item then gives null instead of false.
      for (size_t i = 0; i < items->length; ++i) list.push_back(literal(items->slice(i, 1)));
      auto in = std::make_shared<const Expression>(Expression{.kind = Expression::Kind::In, .args = list});
      auto found = (*bind_expression(in, *schema))->evaluate({schema, 1000, {values}})->array;
      // The reference result is the definition of IN: each item compared with the whole column,
      // joined by OR under three-valued logic.
      Datum expected = *compare(Comparison::Equal, {values}, Datum::value(items->slice(0, 1)));
      for (size_t i = 1; i < items->length; ++i)
        expected = *logical_or(expected, *compare(Comparison::Equal, {values}, Datum::value(items->slice(i, 1))));
      EXPECT_TRUE(equal(*found, *expected.array)) << type->display() << " " << range;
    }
  }

  std::vector<std::string> texts(3000);
  for (auto& text : texts)
    for (size_t i = random() % 7; i > 0; --i) text += static_cast<char>('a' + random() % 2);
  for (std::string wanted : {"", "a", "ab", "aaa", "abab", "abba", "bbbbbb", "ababababab"}) {
    // The slice starts at row 5, so the search must respect an offset; row i of the result belongs
    // to `texts[i + 5]`. Texts have at most six letters, so the wanted text of ten can only occur
    // across neighbours and must not be found.
    Bitmap found = rows_containing(*make_text(texts)->slice(5, 2990), wanted);
    for (size_t i = 0; i < found.length(); ++i) ASSERT_EQ(found[i], texts[i + 5].contains(wanted)) << i << wanted;
  }
}

RecordBatch same_texts(size_t rows, const std::string& text) {
  return {schema({field("s", utf8())}), rows, {make_text(std::vector(rows, text))}};
}

TEST(TextLimit, BatchesAreHalvedUntilTheirTextFits) {
  auto batch = same_texts(1001, "aaaaaaaaaa");
  auto longer = column("s");
  // Each round replaces one letter by 100 of the next: 10 `a` become 1,000 `b`, then 100,000 `c`.
  // For 1001 rows that is about 100 MB, above the limit of 64 MiB, while half of the rows fit.
  for (char c : {'a', 'b'})
    longer = call("replace", {longer, literal(std::string(1, c)), literal(std::string(100, static_cast<char>(c + 1)))});
  auto is_long = *bind_expression(binary(Equal, call("length", {longer}), literal(100'000)), *batch.schema);
  {
    // The inner block ends this limit before `select` runs below. Under it, evaluating the whole
    // batch must report kTooMuchText, the error that calls for a smaller batch.
    TextLimit limit(64 << 20);
    auto all_at_once = is_long->evaluate(batch);
    ASSERT_FALSE(all_at_once);
    EXPECT_TRUE(all_at_once.error().is(kTooMuchText));
  }
  // `select` splits the batch by itself. The odd number of rows cannot be halved evenly, so a row
  // lost or counted twice at a split would show.
  EXPECT_EQ(select(*is_long, batch)->count(), 1001u);
  // Many rows may use one long entry of a dictionary.
  batch.columns[0] = cast(batch.columns[0], dictionary(int8(), utf8())).value();
  // The schema must follow the column's new type, and the expression is bound again because
  // binding resolves types.
  batch.schema = schema({field("s", batch.columns[0]->type)});
  auto upper = call("upper", {longer});
  is_long = *bind_expression(binary(Equal, call("length", {upper}), literal(100'000)), *batch.schema);
  EXPECT_EQ(select(*is_long, batch)->count(), 1001u);
  EXPECT_TRUE(count_text((size_t(1) << 30) + 1).error().is(kResourcesExhausted));
}

// The texts lie one behind the other, so the word is found across them in every row.
TEST(TextSearch, RepeatedWordsTakeNoLonger) {
  auto texts = make_text(std::vector<std::string>(300'000, "yes"));
  // Measures processor time, so waiting for other processes does not count.
  auto time = [&](size_t times, size_t found) {
    std::string wanted;
    for (size_t i = 0; i < times; ++i) wanted += "yes";
    std::clock_t begin = std::clock();
    EXPECT_EQ(rows_containing(*texts, wanted).count(), found);
    return std::clock() - begin;
  };
  std::clock_t one = time(1, 300'000);
  // `yes` repeated 10 or 1000 times is longer than any row, so nothing is found, though the joined
  // bytes match at each row. The extra twentieth of a second absorbs noise when the single search
  // is very quick.
  for (size_t times : {10, 1000}) EXPECT_LT(time(times, 0), 10 * one + CLOCKS_PER_SEC / 20) << times;
}

// A few long entries may stand for gigabytes of text.
TEST(TextLimit, CountsTheTextsOfDictionariesForEachRow) {
  constexpr size_t kRows = 1000;
  std::vector<int8_t> keys(kRows);
  // Rows alternate between two entries of 100,000 letters. The dictionary holds 200 KB, but
  // written out for 1000 rows it is 100 MB, above 64 MiB.
  for (size_t i = 0; i < kRows; ++i) keys[i] = i % 2;
  auto column = make_dictionary(dictionary(int8(), utf8()), kRows, Buffer::adopt(std::move(keys)),
                                make_text({std::string(100'000, 'a'), std::string(100'000, 'b')}));
  RecordBatch batch{schema({field("k", column->type), field("s", utf8())}),
                    kRows,
                    {column, make_text(std::vector<std::string>(kRows, "x"))}};
  auto k = platform::column("k"), s = platform::column("s");
  for (const auto& text :
       {call("lower", {k}), call("coalesce", {k, literal("x")}), call("concat", {k, s}), binary(Equal, k, s)}) {
    auto bound = *bind_expression(text, *batch.schema);
    TextLimit limit(64 << 20);
    auto all_at_once = bound->evaluate(batch);
    EXPECT_TRUE(!all_at_once && all_at_once.error().is(kTooMuchText)) << text->display();
  }
  // Only the rows of `a` sort before `b`; a longer text of `b` sorts after it.
  EXPECT_EQ(select(**bind_expression(binary(Less, call("lower", {k}), literal("b")), *batch.schema), batch)->count(),
            kRows / 2);
  // A projection gives several batches.
  auto lower = *bind_expression(call("lower", {k}), *batch.schema);
  auto stream = project(rows_in_memory(batch.schema, {batch}), {{lower, "lower"}})->execute({}).value();
  size_t rows = 0;
  // An empty result marks the end of the stream. Each part must keep within the limit, and
  // together they must give back all rows.
  while (auto part = stream->next().value()) {
    EXPECT_LE(part->columns[0]->bytes.size(), size_t(64) << 20);
    rows += part->num_rows;
  }
  EXPECT_EQ(rows, kRows);
}

// Neither a few long texts nor a large dictionary, which all batches share, make batches of single rows.
TEST(TextLimit, LeavesProjectedBatchesWhole) {
  ScopedMachineMemory large(size_t(8) << 30);
  constexpr size_t kRows = 1000;
  std::vector<std::string> texts(kRows, "a");
  // One row holds 30 MiB, so the three text functions below make about 90 MiB together, though
  // each alone stays under 64 MiB.
  texts[10].resize(30 << 20, 'a');
  // All keys are 0, so 1000 rows share one entry of 130 MiB. Passing the column through copies no
  // text per row, so its size must not cause a split, even inside a struct.
  auto entries = make_dictionary(dictionary(int8(), utf8()), kRows, Buffer::adopt(std::vector<int8_t>(kRows, 0)),
                                 make_text({std::string(130 << 20, 'b')}));
  auto both = struct_type({field("k", entries->type)});
  RecordBatch batch{
      schema({field("s", utf8()), field("p", both)}), kRows, {make_text(texts), make_struct(both, kRows, {entries})}};
  std::vector<NamedExpression> columns;
  for (const auto& made : {call("lower", {column("s")}), call("upper", {column("s")}), call("btrim", {column("s")}),
                           column_path(std::vector<std::string>{"p", "k"})})
    columns.push_back({*bind_expression(made, *batch.schema), made->display()});
  auto stream = project(rows_in_memory(batch.schema, {batch}), std::move(columns))->execute({}).value();
  EXPECT_EQ(stream->next().value()->num_rows, kRows);
}

// Otherwise a batch is halved until its rows are as few as the entries, with as much text made each time.
TEST(TextLimit, LeavesOutEntriesOfDictionariesThatNoRowUses) {
  constexpr size_t kRows = 1000;
  // The two unused entries come to 80 MiB, above the limit below, while all rows use `c`.
  // Evaluation succeeds only if `upper` leaves the unused entries out.
  auto entries = make_text({std::string(40 << 20, 'a'), std::string(40 << 20, 'b'), "c"});
  auto column =
      make_dictionary(dictionary(int8(), utf8()), kRows, Buffer::adopt(std::vector<int8_t>(kRows, 2)), entries);
  RecordBatch batch{schema({field("k", column->type)}), kRows, {column}};
  auto is_c = *bind_expression(binary(Equal, call("upper", {platform::column("k")}), literal("C")), *batch.schema);
  TextLimit limit(64 << 20);
  auto found = is_c->evaluate(batch);
  ASSERT_TRUE(found) << found.error().display();
  EXPECT_EQ(found->array->bits.count(), kRows);
}

TEST(Expression, StopsWhenItsTimeIsUp) {
  auto batch = same_texts(20, std::string(60'000, 'a'));
  auto s = column("s"), a = literal("ab");
  // The texts hold no `b`, so neither this pattern nor `ab` can match early and end the search.
  auto like = Expression{.kind = Expression::Kind::Like, .args = {s, literal("%a_b%")}};
  for (const auto& text :
       {call("lower", {s}), call("replace", {s, a, a}), call("concat", {s, a}), call("substr", {s, literal(5)}),
        call("regexp_replace", {s, a, a, literal("g")}), call("regexp_match", {s, a}), call("strpos", {s, a}),
        call("regexp_like", {s, a}), std::make_shared<const Expression>(like)}) {
    auto bound = *bind_expression(text, *batch.schema);
    // The first run has no time limit and must succeed, so that the failure below can only come
    // from the clock.
    EXPECT_TRUE(bound->evaluate(batch)) << text->display();
    // No time is left from the start, so each function must notice the stop while it works. The
    // scope ends with each round and leaves the next first run unlimited.
    CancellationScope under(Stop::within(std::chrono::nanoseconds(0)));
    auto late = bound->evaluate(batch);
    EXPECT_TRUE(!late && late.error().is(kTimedOut)) << text->display();
  }
}

TEST(Regex, TakesLettersOfAllLanguagesManyTimes) {
  // Classes of letters are large, and repeating them up to 64 times multiplies the program. These
  // must still compile, unlike the 300 repeats refused above.
  for (const char* pattern : {R"(^\p{L}{1,64}$)", R"(^[\p{L}\p{N}_.+-]{1,64}@[\p{L}\p{N}-]{1,63}$)"}) {
    auto compiled = Regex::compile(pattern);
    EXPECT_TRUE(compiled) << compiled.error().display();
  }
}

TEST(Regex, ReplacesLikeTheLibrary) {
  std::mt19937 random(3);
  // Most of these patterns can match empty text, where replacing is easy to get wrong: at the
  // ends, right after another match, and beside `ä`, whose two bytes must not be split.
  for (const char* pattern : {"a*", "(a)|b", "^a", "b*$", "(a*)(ä?)", "\\b", ""})
    for (int round = 0; round < 200; ++round) {
      std::string text;
      for (unsigned i = random() % 6; i > 0; --i) text += std::array{"a", "b", "ä", " "}[random() % 4];
      bool all = random() % 2;
      re2::RE2 program(pattern);
      // With groups, the replacement is group 1 and an escaped backslash; otherwise it is the
      // whole match. In `(a)|b` a match of `b` leaves group 1 unset, which must insert nothing.
      const char* with = program.NumberOfCapturingGroups() ? "<\\1\\\\>" : "<\\0>";
      // RE2 replaces in place, so `expected` starts as the text and stays so without a match.
      // `found` must then hold the unchanged text too.
      std::string expected = text, found;
      all ? re2::RE2::GlobalReplace(&expected, program, with) : re2::RE2::Replace(&expected, program, with);
      ASSERT_TRUE(Regex::compile(pattern)->replace(text, with, all, found));
      ASSERT_EQ(found, expected) << '"' << text << "\" and " << pattern;
    }
}

TEST(LikePattern, Matches) {
  struct Case {
    std::string_view pattern, yes, no;
  };
  // `!` is the escape sign, so `a!%%` is `a`, a real percent sign and then anything. `_` takes one
  // character, not one byte, as `é` shows. One letter cannot serve two parts of a pattern: `a%a`
  // refuses `a`. `%ab` on `aab` needs a second try after the first `a` leads nowhere.
  constexpr Case kCases[] = {
      {"", "", "a"},
      {"_", "é", "ab"},
      {"%ab", "aab", "aba"},
      {"a%a", "aa", "a"},
      {"%a_c%", "xabcabc", "xac"},
      {"%_b", "bb", "b"},
      {"a!%%", "a%b", "ab"},
      {"!!_", "!x", "x"},
      {"%é_", "éé", "é"},
      {"%aab%aab", "aabxaab", "aabxab"},
  };
  for (auto [pattern, yes, no] : kCases) {
    EXPECT_TRUE(LikePattern(pattern, U'!', false).matches(yes)) << pattern;
    EXPECT_FALSE(LikePattern(pattern, U'!', false).matches(no)) << pattern;
  }
  // Bounded by pattern times text.
  std::string many(5'000, '%'), text(100'000, 'a');
  // Gives `a%a%…` with 2,500 wildcards, followed by a `b` that the text lacks. Trying all ways to
  // share out the text would not end in reasonable time.
  for (size_t i = 0; i < many.size(); i += 2) many[i] = 'a';
  EXPECT_FALSE(LikePattern(many + "b", {}, false).matches(text));
}

TEST(Types, ParsesWhatItDisplays) {
  // The display text of each type must parse back to an equal type, including a negative scale and
  // a time zone.
  for (const auto& type : {int8(), large_utf8(), date32(), float16(), time64(TimeUnit::Nanosecond), decimal128(10, -2),
                           timestamp(TimeUnit::Second), timestamp(TimeUnit::Microsecond, "+02:00"),
                           fixed_size_binary(16), dictionary(int32(), utf8())})
    EXPECT_TRUE(parse_type(type->display()) && *parse_type(type->display()) == *type) << type->display();
  EXPECT_EQ(*parse_type("FixedSizeList(3, Float32)"), *fixed_size_list(item_field(float32()), 3));
  std::string deep;
  // A million characters of open lists must be refused, not followed by recursion until the stack
  // overflows.
  for (int i = 0; i < 200'000; ++i) deep += "List(";
  EXPECT_EQ(parse_type(deep), nullptr);
  // Refused are sizes too large alone or multiplied, as 9999 * 9999 is about 100 million, unknown
  // names, trailing letters and a missing bracket. Time32 has no nanoseconds, Decimal128 holds at
  // most 38 digits, and a timestamp must state its zone, if only as None.
  for (auto text : {"FixedSizeList(200000000, Int64)", "FixedSizeList(9999, FixedSizeList(9999, Int8))", "", "int",
                    "Int32x", "Time32(Nanosecond)", "Decimal128(39, 0)", "List(", "Timestamp(Second)"})
    EXPECT_EQ(parse_type(text), nullptr) << text;
}

}  // namespace
}  // namespace tamber::platform
