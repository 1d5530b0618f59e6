/*
 * Tests the parser through parse_expression: how operators group, how trees print, which messages
 * and positions errors have, and where the limits lie. Most tests are tables of an input and the
 * expected text. grouped() makes the shape of a tree visible, which print() alone doesn't show,
 * and parsed() gives a tree or an error as one string.
 */
#include "platform/sql/parser.h"

#include <gtest/gtest.h>

namespace tamber::platform::sql {
namespace {

// A case that fails unexpectedly thus shows the parser's message in the failed comparison.
std::string parsed(std::string_view text) {
  auto result = parse_expression(text, 0);
  return result ? print(result->tree) : result.error().message();
}

// Each group in brackets of its own.
std::string grouped(const Node& node) {
  // Replaces each argument in a copy by a Refused node with its bracketed text, which prints as it
  // stands. For a + b * c, the inner call gives "(b * c)" and the outer one "(a + (b * c))". Nodes
  // without arguments get no brackets.
  Node copy = node;
  if (copy.kind != Node::Kind::Refused)
    for (Node& arg : copy.args) {
      Node inner = arg;
      arg = Node{Node::Kind::Refused, grouped(inner)};
    }
  return node.args.empty() ? print(copy) : "(" + print(copy) + ")";
}

// Covers operators whose order is easy to get wrong: || binds tighter than "-", and the AND of
// BETWEEN isn't the logical one. In the XOR case, no operator binds tighter than the one before
// it, so all group to the left.
TEST(SqlParser, Groups) {
  constexpr std::pair<std::string_view, std::string_view> kCases[] = {
      {"a = 1 OR b = 2 AND c = 3", "((a = 1) OR ((b = 2) AND (c = 3)))"},
      {"NOT a = 1 AND b", "((NOT (a = 1)) AND b)"},
      {"a + b * c - d || e", "((a + (b * c)) - (d || e))"},
      {"-a * b::int", "((-a) * (b::INT))"},
      {"a IS NULL = b", "((a IS NULL) = b)"},
      {"a LIKE b || c ESCAPE '!'", "(a LIKE (b || c) ESCAPE '!')"},
      {"a NOT BETWEEN 1 AND 2 + 3 AND c", "((a NOT BETWEEN 1 AND (2 + 3)) AND c)"},
      {"a = 1 = b IS NOT TRUE", "(((a = 1) = b) IS NOT TRUE)"},
      {"a XOR b & c << 2 | d", "((((a XOR b) & c) << 2) | d)"},
      {"s.x[1]['y'].z", "(((s.x[1])['y']).z)"},
  };
  for (auto [text, expected] : kCases) {
    auto result = parse_expression(text, 0);
    // Must be an ASSERT, since the next line dereferences the result.
    ASSERT_TRUE(result) << text << ": " << result.error().display();
    EXPECT_EQ(grouped(result->tree), expected) << text;
  }
}

// The output is normalised, not identical: known keywords become upper case, "==" becomes "=" and
// comments vanish. Parts that the parser skips as a whole, such as a subquery or an aggregate with
// DISTINCT, keep their source text.
TEST(SqlParser, PrintsWhatItRead) {
  constexpr std::pair<std::string_view, std::string_view> kCases[] = {
      {"a==1", "a = 1"},
      {"  a /* b */ != -- c\n 1.5e3", "a <> 1.5e3"},
      {"`My Col` = \"it\"\"s\" or x'0aF' = 'it''s'", "`My Col` = \"it\"\"s\" OR X'0aF' = 'it''s'"},
      {"été > col$1", "été > col$1"},
      {"try_cast(a as decimal(10, 2)) <=> a::timestamp without time zone",
       "TRY_CAST(a AS DECIMAL(10,2)) <=> a::TIMESTAMP WITHOUT TIME ZONE"},
      {"date '2024-01-31' - date", "DATE '2024-01-31' - date"},
      {"case when a then 1 else b end", "CASE WHEN a THEN 1 ELSE b END"},
      {"case = 1 and order > trim", "case = 1 AND order > trim"},
      {"a not in (1,2)", "a NOT IN (1, 2)"},
      {"a in (select b from c)", "a IN (select b from c)"},
      {"[1, -2, 'x']", "[1, -2, 'x']"},
      {"a is not distinct from b", "a IS NOT DISTINCT FROM b"},
      {"extract(year from a) = any(b)", "extract(year from a) = any(b)"},
      {"(a, b)", "(a, b)"},
      {"count(distinct a) over (order by b)", "count(distinct a) over (order by b)"},
      {"a rlike 'x' collate y", "a RLIKE 'x' COLLATE y"},
  };
  for (auto [text, expected] : kCases) EXPECT_EQ(parsed(text), expected) << text;
}

// Columns count characters, not bytes: é is one column, so the quote after it is in column 5.
// Unterminated strings and comments are reported where they begin.
TEST(SqlParser, NamesWhatIsWrongAndWhere) {
  constexpr std::pair<std::string_view, std::string_view> kCases[] = {
      {"", "Expected: an expression, found: EOF at Line: 1, Column: 1"},
      {"a = ", "Expected: an expression, found: EOF at Line: 1, Column: 5"},
      {"é = 'abc", "Unterminated string literal at Line: 1, Column: 5"},
      {"a =\n  )", "Expected: an expression, found: ) at Line: 2, Column: 3"},
      {"a = 1 /* b", "Unexpected EOF while in a multi-line comment at Line: 1, Column: 7"},
      {"a \\ b", "Unexpected character '\\' at Line: 1, Column: 3"},
      {"a IN ()", "Expected: an expression, found: ) at Line: 1, Column: 7"},
      {"f(a", "Expected: ), found: EOF at Line: 1, Column: 4"},
  };
  for (auto [text, expected] : kCases) EXPECT_EQ(parsed(text), expected) << text;
  EXPECT_TRUE(parse_expression("a", 0)->rest.kind == SqlToken::Kind::End);
  EXPECT_TRUE(parse_expression("a ; -- b", 0)->rest.kind == SqlToken::Kind::End);
  // Only a ";" directly before the end is skipped. Here another one follows, so the first remains
  // as the rest.
  EXPECT_EQ(parse_expression("a ; ;", 0)->rest.text, ";");
  // "adn" is in column 7 of the text, and 7 + 22 is 29.
  EXPECT_EQ(parse_expression("a = 1 adn b", 22)->rest_position, "at Line: 1, Column: 29");
}

std::string repeated(std::string_view text, size_t count) {
  std::string result;
  for (size_t i = 0; i < count; ++i) result += text;
  return result;
}

TEST(SqlParser, LimitsNestingButNotLength) {
  // The name inside the 49 brackets is the 50th level, the last one allowed.
  EXPECT_TRUE(parse_expression(repeated("(", 49) + "a" + repeated(")", 49), 0));
  constexpr std::string_view kLimit = "recursion limit exceeded";
  // Brackets, prefixes, CASE and calls exceed kMaxNesting. The chains beginning with "a" aren't
  // nested and exceed kMaxDepth instead. Unclosed brackets report the limit too, because it is
  // reached before the end of the text.
  for (const auto& text :
       {repeated("(", 50) + "a" + repeated(")", 50), repeated("(", 100'000), repeated("- ", 100'000),
        repeated("NOT ", 100'000), repeated("case ", 100'000) + "when", repeated("f(", 100'000),
        "a" + repeated(" + a", 100'000), "a" + repeated(" IS NULL", 100'000), "a" + repeated(".a", 8'000),
        "a" + repeated(".x[1]", 100'000), "a" + repeated("::int", 100'000)})
    EXPECT_TRUE(parsed(text).starts_with(kLimit)) << text.substr(0, 40);
  // All ORs share one node: the first a plus 100,000 AND groups. Neither limit applies to the
  // length of such a chain.
  EXPECT_EQ(parse_expression("a" + repeated(" OR a AND b", 100'000), 0)->tree.args.size(), 100'001);
}

}  // namespace
}  // namespace tamber::platform::sql
