#include "tamber-query/planner.h"

#include <fmt/format.h>

#include <chrono>

#include "platform/base/log.h"
#include "platform/base/unicode.h"
#include "platform/sql/parser.h"
#include "tamber-query/literal.h"
#include "tamber-query/translate.h"

namespace tamber {
namespace {

// Error messages give positions in the complete statement, so parse the text as part of one.
constexpr std::string_view kFilterStatement = "SELECT 1 FROM t WHERE ";
constexpr std::string_view kValueStatement = "SELECT ";

constexpr ErrorKind kInvalidSql{"InvalidSql", "{message}", ErrorDomain::Engine, &sql::kSyntaxError};

bool is_one_of(const sql::SqlToken& token, std::initializer_list<std::string_view> words) {
  return token.kind == sql::SqlToken::Kind::Word &&
         std::ranges::any_of(words, [&](auto word) { return equal_ignoring_case(token.text, word); });
}
bool joins_queries(const sql::SqlToken& token) { return is_one_of(token, {"UNION", "EXCEPT", "INTERSECT", "MINUS"}); }

Result<> check_rest(const sql::Parsed& parsed, std::string_view text, TrailingText trailing) {
  const auto& rest = parsed.rest;
  if (rest.kind == sql::SqlToken::Kind::End) return {};
  if (rest.kind == sql::SqlToken::Kind::Sign && rest.text == ":")
    return fail(kInvalidInput, "JSON access is not supported");
  auto ignored = text.substr(rest.begin);
  if (trailing == TrailingText::Refuse)
    return fail(sql::kSyntaxError, fmt::format("Expected: end of expression, found: {} {}",
                                               text.substr(rest.begin, rest.end - rest.begin), parsed.rest_position));
  log_warning(log_target::kQueryPlanner, "Only the beginning of '{}' is an expression; ignoring '{}'", text, ignored);
  return {};
}

// Whether an expression is a string literal, or a function of string literals only.
bool is_constant_text(const ExpressionPtr& value) {
  if (value->kind == Expression::Kind::Literal) return is_text(value->value->type->id);
  return value->kind == Expression::Kind::Call && !value->args.empty() &&
         std::ranges::all_of(value->args, is_constant_text);
}

// Whether a condition tests only string literals somewhere, such as "Country" <> 'DE' where `Country` was meant: double
// quotes make a string, not a column name.
bool tests_only_texts(const ExpressionPtr& condition) {
  switch (condition->kind) {
    case Expression::Kind::And:
    case Expression::Kind::Or:
    case Expression::Kind::Not: return std::ranges::any_of(condition->args, tests_only_texts);
    case Expression::Kind::Binary:
    case Expression::Kind::IsNull:
    case Expression::Kind::Between:
    case Expression::Kind::Like:
    case Expression::Kind::In:
    case Expression::Kind::Call: return std::ranges::all_of(condition->args, is_constant_text);
    default: return false;
  }
}

}  // namespace

Planner::Planner(ArrowSchemaPtr schema)
    : schema_(std::move(schema)),
      now_(std::chrono::duration_cast<std::chrono::nanoseconds>(std::chrono::system_clock::now().time_since_epoch())
               .count()) {}

Result<ExpressionPtr> Planner::parse_filter(std::string_view text, TrailingText trailing) const {
  auto parsed = TRY(sql::parse_expression(text, kFilterStatement.size()));
  if (joins_queries(parsed.rest)) return fail(kInvalidSql, fmt::format("Filter is not valid: {}", text));
  TRY(check_rest(parsed, text, trailing));
  auto filter = TRY(coerce_literals(TRY(translate(parsed.tree, now_)), *schema_));
  if (tests_only_texts(filter))
    log_warning(log_target::kQueryPlanner,
                "'{}' tests texts and no column. Double quotes make a text; names of columns go in backquotes", text);
  // As a predicate, regexp_match() means "has a match".
  bool is_match = filter->kind == Expression::Kind::Call && filter->name == "regexp_match";
  return is_match ? is_not_null(std::move(filter)) : std::move(filter);
}

Result<ExpressionPtr> Planner::parse_expression(std::string_view text, TrailingText trailing) const {
  auto parsed = TRY(sql::parse_expression(text, kValueStatement.size()));
  const auto& rest = parsed.rest;
  bool is_named = rest.kind == sql::SqlToken::Kind::QuotedName || rest.kind == sql::SqlToken::Kind::String ||
                  (rest.kind == sql::SqlToken::Kind::Word &&
                   !is_one_of(rest, {"FROM", "WHERE", "GROUP", "HAVING", "ORDER", "LIMIT", "OFFSET", "FETCH"}));
  if (parsed.tree.kind == sql::Node::Kind::Wildcard || is_named)
    return fail(kInvalidSql, fmt::format("Expression is not valid: {}", text));
  TRY(check_rest(parsed, text, trailing));
  return coerce_literals(TRY(translate(parsed.tree, now_)), *schema_);
}

Result<ExpressionPtr> Planner::optimize(const ExpressionPtr& expression) const {
  return simplify(expression, *schema_);
}

Result<BoundExpressionPtr> Planner::bind(const ExpressionPtr& expression) const {
  return bind_expression(expression, *schema_);
}

}  // namespace tamber
