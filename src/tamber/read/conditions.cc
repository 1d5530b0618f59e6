/*
 * Rewrites a condition, or its negation, as a list of plain ones joined by OR, and resolves the
 * column or struct member that an expression names. Both work on the expression alone and read no
 * data.
 */
#include "tamber/read/conditions.h"

#include <algorithm>

namespace tamber {
namespace {

using Kind = Expression::Kind;

// Builds a new expression, which leaves out the `negated` of the old one. BETWEEN has its lower
// bound at 1 and its upper bound at 2.
ExpressionPtr comparison(Operator op, const Expression& condition, size_t bound = 1) {
  return binary(op, condition.args[0], condition.args[bound]);
}

}  // namespace

std::vector<ExpressionPtr> alternatives(const ExpressionPtr& condition, bool wanted) {
  const Expression& e = *condition;
  // Folds the condition's own NOT into `wanted`: asking where NOT BETWEEN is false is asking where
  // BETWEEN is true.
  wanted ^= e.negated;
  switch (e.kind) {
    case Kind::Column: return {binary(Operator::Equal, condition, literal(wanted))};  // a boolean column
    case Kind::Call:
      if (e.name == "get_field") return {binary(Operator::Equal, condition, literal(wanted))};
      if (wanted && !e.args.empty()) return {condition};
      return {};
    case Kind::Binary:
      switch (e.op) {
        case Operator::Equal:
        case Operator::NotEqual:
          if (wanted == (e.op == Operator::Equal)) return {comparison(Operator::Equal, e)};
          // x <> 5 becomes x < 5 or x > 5. Neither is true for null, just like the original.
          return {comparison(Operator::Less, e), comparison(Operator::Greater, e)};
        case Operator::Less: return {comparison(wanted ? e.op : Operator::GreaterOrEqual, e)};
        case Operator::LessOrEqual: return {comparison(wanted ? e.op : Operator::Greater, e)};
        case Operator::Greater: return {comparison(wanted ? e.op : Operator::LessOrEqual, e)};
        case Operator::GreaterOrEqual: return {comparison(wanted ? e.op : Operator::Less, e)};
        default: return {};
      }
    case Kind::Between:
      if (!wanted) return {comparison(Operator::Less, e, 1), comparison(Operator::Greater, e, 2)};
      // Copied without `negated`, which `wanted` already accounts for.
      return {std::make_shared<const Expression>(Expression{.kind = e.kind, .args = e.args})};
    case Kind::In:
      if (!wanted) return {};
      return {std::make_shared<const Expression>(Expression{.kind = e.kind, .args = e.args})};
    case Kind::IsNull: return {wanted ? is_null(e.args[0]) : is_not_null(e.args[0])};
    default: return {};
  }
}

// Nested members are resolved from the outside in by recursion. The result points into `schema`,
// which must outlive it.
const Field* field_of(const Schema& schema, const Expression& e) {
  if (e.kind == Kind::Column) {
    auto found = std::ranges::find(schema.fields, e.name, &Field::name);
    return found == schema.fields.end() ? nullptr : &*found;
  }
  if (e.kind != Kind::Call || e.name != "get_field" || e.args[1]->kind != Kind::Literal) return nullptr;
  const Field* parent = field_of(schema, *e.args[0]);
  if (!parent) return nullptr;
  auto found = std::ranges::find(parent->children, e.args[1]->value->text(0), &Field::name);
  return found == parent->children.end() ? nullptr : &*found;
}

}  // namespace tamber
