/*
 * Builds, prints, compares and hashes expression trees and finds the columns they read. The
 * factory functions make nodes as shared constant objects, so one subtree can belong to several
 * expressions. all_of() and any_of() also simplify what they build. equal() and hash() belong
 * together: expressions that are equal must hash alike. BoundExpression::select() at the end is
 * the general way to turn a computed condition into a bitmap of rows.
 */
#include "platform/engine/expression.h"

#include <fmt/format.h>

#include <set>

#include "platform/arrow/appender.h"
#include "platform/arrow/text.h"
#include "platform/base/unicode.h"
#include "platform/engine/plan.h"
#include "platform/engine/text_limit.h"
#include "platform/engine/types.h"

namespace tamber::platform {
namespace {

using Kind = Expression::Kind;

std::string_view sign(Operator op) {
  // Indexed by the operator's number, so the order must follow the enum Operator.
  constexpr std::string_view kSigns[] = {"+", "-", "*", "/", "%", "||", "=", "!=", "<", "<=", ">", ">="};
  return kSigns[static_cast<size_t>(op)];
}

// Operator precedence. An operand with a lower one needs brackets.
int precedence(const Expression& e) {
  switch (e.kind) {
    case Kind::Or: return 1;
    case Kind::And: return 2;
    case Kind::Not: return 3;
    case Kind::IsNull:
    case Kind::IsTrue:
    case Kind::IsFalse:
    case Kind::Between:
    case Kind::Like:
    case Kind::In: return 4;
    // Depends on the order of the operators: comparisons bind loosest, then + and -, then the
    // remaining ones, which include ||.
    case Kind::Binary: return e.op >= Operator::Equal ? 4 : e.op <= Operator::Subtract ? 5 : 6;
    case Kind::Negate: return 7;
    default: return 8;
  }
}

// Expects a one-row array. The type is printed along with the value, so equal numbers of different
// types stay distinguishable; only an untyped null is a bare NULL.
std::string literal_text(const Array& value) {
  if (value.type->id == TypeId::Null) return "NULL";
  if (value.is_null(0)) return value.type->display() + "(NULL)";
  auto text = is_nested(value.type->id) ? to_json(value) : value_text(value, 0);
  return is_text(value.type->id) ? fmt::format("{}(\"{}\")", value.type->display(), text)
                                 : fmt::format("{}({})", value.type->display(), text);
}

// The result depends on the order of the calls, so swapping two arguments normally changes the
// hash.
void combine(size_t& seed, size_t hash) { seed ^= hash + 0x9E3779B97F4A7C15 + (seed << 6) + (seed >> 2); }

ExpressionPtr make(Expression expression) { return std::make_shared<const Expression>(std::move(expression)); }

// Joins operands into one AND or OR node, lifting nested nodes of the same kind: (a AND b) AND c
// becomes AND(a, b, c). One level is enough for nodes built here, as they are already flat. No
// operands give the neutral value, true for AND and false for OR, and a single one is returned
// without a wrapper.
ExpressionPtr chain(Kind kind, std::vector<ExpressionPtr> operands) {
  bool nested = std::ranges::any_of(operands, [&](const auto& operand) { return operand->kind == kind; });
  if (nested) {
    std::vector<ExpressionPtr> flat;
    for (auto& operand : operands) {
      if (operand->kind == kind)
        flat.insert(flat.end(), operand->args.begin(), operand->args.end());
      else
        flat.push_back(std::move(operand));
    }
    operands = std::move(flat);
  }
  if (operands.empty()) return literal(kind == Kind::And);
  return operands.size() == 1 ? operands[0] : make({.kind = kind, .args = std::move(operands)});
}

// `path` holds the names of the fields taken from this expression, the innermost first.
void collect_columns(const Expression& e, std::vector<std::string_view>& path, std::set<ColumnPath>& columns) {
  if (e.kind == Kind::Column) {
    ColumnPath names = {e.name};
    // For get_field(get_field(a, 'b'), 'c') the walk meets c, then b, then the column, so
    // reversing the path gives a, b, c.
    names.insert(names.end(), path.rbegin(), path.rend());
    columns.insert(std::move(names));
    path.clear();
    return;
  }
  // Only a field name given as a non-null Utf8 literal extends the path. Anything else clears it,
  // because the node then needs the whole value of what lies below, not one field.
  bool is_field = e.kind == Kind::Call && e.name == "get_field" && e.args.size() > 1 &&
                  e.args[1]->kind == Kind::Literal && e.args[1]->value->type->id == TypeId::Utf8 &&
                  e.args[1]->value->is_valid(0);
  if (is_field)
    path.push_back(e.args[1]->value->text(0));
  else
    path.clear();
  for (const auto& arg : e.args) collect_columns(*arg, path, columns);
}

}  // namespace

std::string Expression::display() const {
  auto shown = [&](size_t i) {
    // Operators are left-associative, so an equal one needs brackets on the right.
    bool brackets = precedence(*args[i]) < precedence(*this) + (i > 0 && kind == Kind::Binary ? 1 : 0);
    return brackets ? "(" + args[i]->display() + ")" : args[i]->display();
  };
  auto list = [&](size_t from, std::string_view separator) {
    std::string text;
    for (size_t i = from; i < args.size(); ++i) {
      if (i > from) text += separator;
      text += shown(i);
    }
    return text;
  };
  std::string_view negation = negated ? "NOT " : "";
  switch (kind) {
    case Kind::Column: return name;
    case Kind::Literal: return literal_text(*value);
    case Kind::Binary: return fmt::format("{} {} {}", shown(0), sign(op), shown(1));
    case Kind::And: return list(0, " AND ");
    case Kind::Or: return list(0, " OR ");
    case Kind::Not: return "NOT " + shown(0);
    case Kind::Negate: return "-" + shown(0);
    case Kind::IsNull: return fmt::format("{} IS {}NULL", shown(0), negation);
    case Kind::IsTrue: return fmt::format("{} IS {}TRUE", shown(0), negation);
    case Kind::IsFalse: return fmt::format("{} IS {}FALSE", shown(0), negation);
    case Kind::Between: return fmt::format("{} {}BETWEEN {} AND {}", shown(0), negation, shown(1), shown(2));
    case Kind::Like: {
      auto text = fmt::format("{} {}{} {}", shown(0), negation, ignore_case ? "ILIKE" : "LIKE", shown(1));
      if (escape) {
        text += " ESCAPE '";
        append_character(text, *escape);
        text += "'";
      }
      return text;
    }
    case Kind::In: return fmt::format("{} {}IN ({})", shown(0), negation, list(1, ", "));
    // CAST brings its own brackets, so the operand is shown without the precedence check.
    case Kind::Cast: return fmt::format("CAST({} AS {})", args[0]->display(), type->display());
    case Kind::Call: return fmt::format("{}({})", name, list(0, ", "));
  }
  return {};
}

bool equal(const Expression& left, const Expression& right) {
  if (&left == &right) return true;
  if (left.kind != right.kind || left.op != right.op || left.negated != right.negated ||
      left.ignore_case != right.ignore_case || left.escape != right.escape || left.name != right.name ||
      left.args.size() != right.args.size())
    return false;
  // The kinds are known to match by now, so if the left node has a type or value, the right one is
  // expected to have it too and is dereferenced unchecked.
  if (left.type && *left.type != *right.type) return false;
  if (left.value && !(*left.value->type == *right.value->type && equal(*left.value, *right.value))) return false;
  return std::ranges::equal(left.args, right.args, [](const auto& a, const auto& b) { return equal(*a, *b); });
}

size_t hash(const Expression& e) {
  // The flag takes bit 0, the operator the bits above it and the kind bits 8 and up, so they don't
  // overlap. ignore_case, escape and the target type of a cast are left out: such expressions
  // collide, and equal() tells them apart. A field added here must also be compared in equal().
  size_t result = static_cast<size_t>(e.kind) << 8 | static_cast<size_t>(e.op) << 1 | size_t(e.negated);
  combine(result, std::hash<std::string>()(e.name));
  if (e.value) {
    std::string key;
    append_row_key(*e.value, 0, key);
    combine(result, std::hash<std::string>()(key));
  }
  for (const auto& arg : e.args) combine(result, hash(*arg));
  return result;
}

ExpressionPtr column(std::string name) { return make({.kind = Kind::Column, .name = std::move(name)}); }
ExpressionPtr literal(ArrayPtr value) { return make({.kind = Kind::Literal, .value = std::move(value)}); }
ExpressionPtr literal(int64_t value) { return literal(make_fixed(int64(), std::vector{value})); }
ExpressionPtr literal(double value) { return literal(make_fixed(float64(), std::vector{value})); }
ExpressionPtr literal(bool value) {
  BitmapBuilder bit;
  bit.append(value);
  return literal(make_boolean(std::move(bit).finish()));
}
ExpressionPtr literal(std::string_view value) { return literal(make_text({std::string(value)})); }
ExpressionPtr null_literal() { return literal(make_nulls(null_type(), 1)); }
ExpressionPtr binary(Operator op, ExpressionPtr left, ExpressionPtr right) {
  return make({.kind = Kind::Binary, .op = op, .args = {std::move(left), std::move(right)}});
}
ExpressionPtr all_of(std::vector<ExpressionPtr> operands) { return chain(Kind::And, std::move(operands)); }
ExpressionPtr any_of(std::vector<ExpressionPtr> operands) { return chain(Kind::Or, std::move(operands)); }
ExpressionPtr negation(ExpressionPtr operand) { return make({.kind = Kind::Not, .args = {std::move(operand)}}); }
ExpressionPtr is_null(ExpressionPtr operand) { return make({.kind = Kind::IsNull, .args = {std::move(operand)}}); }
// Sets the negated flag instead of wrapping the node in NOT, so it prints as "x IS NOT NULL".
ExpressionPtr is_not_null(ExpressionPtr operand) {
  return make({.kind = Kind::IsNull, .negated = true, .args = {std::move(operand)}});
}
ExpressionPtr cast_to(ExpressionPtr operand, TypePtr type) {
  return make({.kind = Kind::Cast, .args = {std::move(operand)}, .type = std::move(type)});
}
ExpressionPtr call(std::string function, std::vector<ExpressionPtr> args) {
  return make({.kind = Kind::Call, .name = std::move(function), .args = std::move(args)});
}
// The name becomes the literal second argument that collect_columns() looks for.
ExpressionPtr get_field(ExpressionPtr parent, std::string_view name) {
  return call("get_field", {std::move(parent), literal(name)});
}
// Needs at least one name. {a, b, c} becomes get_field(get_field(a, 'b'), 'c'), which
// referenced_columns() turns back into the same path.
ExpressionPtr column_path(const ColumnPath& path) {
  auto result = column(path[0]);
  for (const auto& name : std::span(path).subspan(1)) result = get_field(std::move(result), name);
  return result;
}

// The set removes duplicates and sorts the paths. A column used both whole and by field is listed
// twice, as {a} and {a, b}.
std::vector<ColumnPath> referenced_columns(const Expression& expression) {
  std::vector<std::string_view> path;
  std::set<ColumnPath> columns;
  collect_columns(expression, path, columns);
  return {columns.begin(), columns.end()};
}

// An untyped NULL passes the type check as well and is cast to boolean like any other condition.
Result<Bitmap> BoundExpression::select(const RecordBatch& batch) const {
  // Numbers are not accepted as conditions, though they could be cast to booleans.
  if (TypeId id = plain_type(type_)->id; id != TypeId::Boolean && id != TypeId::Null)
    return fail(kPlanError, "Filter predicate must return BOOLEAN values, got " + type_->display());
  return selected(*TRY(cast(TRY(compute(*this, batch)), boolean())));
}

}  // namespace tamber::platform
