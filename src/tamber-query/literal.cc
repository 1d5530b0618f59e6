#include "tamber-query/literal.h"

#include <fmt/format.h>

#include "platform/arrow/calendar.h"

namespace tamber {
namespace {

using Kind = Expression::Kind;

constexpr int64_t kMillisecondsPerDay = kSecondsPerDay * 1000;

template <class T>
ArrayPtr one(const TypePtr& type, T value) {
  return make_fixed(type, std::vector{value});
}

ArrayPtr coerce_date(const ArrayPtr& value, const TypePtr& type) {
  if (value->is_null(0)) return make_nulls(type, 1);
  // Rounds towards zero, so a time on the last day of 1969 becomes 1970-01-01.
  if (type->id == TypeId::Date32) return one(type, static_cast<int32_t>(value->as<int64_t>()[0] / kMillisecondsPerDay));
  return one(type, value->as<int32_t>()[0] * kMillisecondsPerDay);
}

ArrayPtr coerce_time(const ArrayPtr& value, const TypePtr& type) {
  if (value->is_null(0)) return nullptr;
  int64_t from = ticks_per_second(value->type->unit), to = ticks_per_second(type->unit);
  int64_t time = value->type->id == TypeId::Time32 ? value->as<int32_t>()[0] : value->as<int64_t>()[0];
  // A time of day always fits; other values wrap around.
  time = to >= from ? static_cast<int64_t>(static_cast<uint64_t>(time) * static_cast<uint64_t>(to / from))
                    : time / (from / to);
  return type->id == TypeId::Time32 ? one(type, static_cast<int32_t>(time)) : one(type, time);
}

ArrayPtr coerce_timestamp(const ArrayPtr& value, const TypePtr& type) {
  if (value->type->unit == type->unit) return value;
  if (value->is_null(0)) return nullptr;
  int64_t from = ticks_per_second(value->type->unit), to = ticks_per_second(type->unit),
          moment = value->as<int64_t>()[0];
  if (to < from) return one(type, moment / (from / to));
  return __builtin_mul_overflow(moment, to / from, &moment) ? nullptr : one(type, moment);
}

bool is_literal(const ExpressionPtr& e) { return e->kind == Kind::Literal; }

// The type of the column or nested field that an expression refers to; null for all other expressions.
TypePtr column_type(const Expression& e, const ArrowSchema& schema) {
  if (e.kind == Kind::Column) {
    if (auto index = schema.index_of(e.name)) return schema.fields[*index]->type;
    return nullptr;
  }
  bool is_field = e.kind == Kind::Call && e.name == "get_field" && e.args.size() > 1 && is_literal(e.args[1]) &&
                  e.args[1]->value->type->id == TypeId::Utf8 && e.args[1]->value->is_valid(0);
  if (!is_field) return nullptr;
  auto parent = column_type(*e.args[0], schema);
  if (!parent || parent->id != TypeId::Struct) return nullptr;
  auto name = e.args[1]->value->text(0);
  for (const auto& field : parent->fields)
    if (field->name == name) return field->type;
  return nullptr;
}

ExpressionPtr with_args(const Expression& e, std::vector<ExpressionPtr> args) {
  auto copy = e;
  copy.args = std::move(args);
  return std::make_shared<const Expression>(std::move(copy));
}

Result<ExpressionPtr> coerce_literal(const ExpressionPtr& e, const TypePtr& type) {
  if (auto value = coerce_value(e->value, type)) return value == e->value ? e : literal(std::move(value));
  return fail(kInvalidInput, fmt::format("Received literal {} and could not convert to literal of type '{}'",
                                         e->display(), type->display()));
}

// Coerces a literal, or the literals in an arithmetic expression. The operands of a nested comparison keep their types.
Result<ExpressionPtr> coerce_operand(const ExpressionPtr& e, const TypePtr& type) {
  if (is_literal(e)) return coerce_literal(e, type);
  if (e->kind != Kind::Binary || e->op >= Operator::Equal) return e;
  auto left = TRY(coerce_operand(e->args[0], type));
  auto right = TRY(coerce_operand(e->args[1], type));
  return with_args(*e, {std::move(left), std::move(right)});
}

Result<ExpressionPtr> coerce_binary(const ExpressionPtr& e, const ArrowSchema& schema) {
  const auto& left = e->args[0];
  const auto& right = e->args[1];
  if (auto type = column_type(*left, schema)) {
    if (!is_literal(right) && right->kind != Kind::Binary) return e;
    auto coerced = TRY(coerce_operand(right, type));
    return with_args(*e, {left, std::move(coerced)});
  }
  auto type = is_literal(left) ? column_type(*right, schema) : nullptr;
  return type ? with_args(*e, {TRY(coerce_literal(left, type)), right}) : e;
}

}  // namespace

ArrayPtr coerce_value(const ArrayPtr& value, const TypePtr& column) {
  const TypePtr& type = column->id == TypeId::Dictionary ? column->value : column;
  TypeId from = value->type->id, to = type->id;
  if (from == TypeId::Null) return value;
  if (is_integer(from) || from == TypeId::Boolean || from == TypeId::Float32 || from == TypeId::Float64) {
    if (from == to) return value;
    bool converts = (is_integer(from) && is_integer(to)) || (from != TypeId::Boolean && is_floating(to));
    if (!converts || to == TypeId::Float16 || value->is_null(0)) return nullptr;
    // Not cast(), which refuses values that become infinite.
    if (from == TypeId::Float64) return one(type, static_cast<float>(value->as<double>()[0]));
    return cast(value, type).value_or(nullptr);
  }
  if (is_text(from)) return is_text(to) ? *cast(value, type) : nullptr;
  if (from == TypeId::Binary) {
    if (to == TypeId::FixedSizeBinary && (value->is_null(0) || value->text(0).size() != size_t(type->size)))
      return nullptr;
    return is_bytes(to) || to == TypeId::FixedSizeBinary ? cast(value, type).value_or(nullptr) : nullptr;
  }
  if (from == TypeId::FixedSizeBinary) {
    if (to == TypeId::FixedSizeBinary) return value->type->size == type->size ? value : nullptr;
    return to == TypeId::Binary ? cast(value, type).value_or(nullptr) : nullptr;
  }
  auto is_date = [](TypeId id) { return id == TypeId::Date32 || id == TypeId::Date64; };
  if (is_date(from)) return from == to ? value : is_date(to) ? coerce_date(value, type) : nullptr;
  auto is_time = [](TypeId id) { return id == TypeId::Time32 || id == TypeId::Time64; };
  if (is_time(from)) return *value->type == *type ? value : is_time(to) ? coerce_time(value, type) : nullptr;
  if (from == TypeId::Timestamp) return to == TypeId::Timestamp ? coerce_timestamp(value, type) : nullptr;
  if (!is_list(from) || !is_list(to)) return nullptr;
  // Coerces the items like single values; a cast alone would truncate 1.5 to 1. A list of another length than the
  // column's is allowed: it equals no row.
  const ArrayPtr& items = value->children[0];
  const TypePtr& item = type->item()->type;
  TypeId given = items->type->id, wanted = item->id;
  if (is_numeric(given) && is_numeric(wanted) && !is_floating(wanted) && given != wanted &&
      !(is_integer(given) && is_integer(wanted) && cast(items, item)))
    return nullptr;
  return cast(value, type, {.null_on_failure = true}).value_or(nullptr);
}

ExpressionPtr keep_digits(ExpressionPtr value, const std::string& sql, const TypePtr& type) {
  if (type->id != TypeId::UInt64 || value->kind != Kind::Literal || value->value->type->id != TypeId::Float64)
    return value;
  auto number = cast(make_text({sql}), type);
  return number ? literal(*std::move(number)) : value;
}

Result<ExpressionPtr> coerce_literals(const ExpressionPtr& e, const ArrowSchema& schema) {
  switch (e->kind) {
    case Kind::And:
    case Kind::Or: {
      std::vector<ExpressionPtr> args;
      args.reserve(e->args.size());
      for (const auto& arg : e->args) args.push_back(TRY(coerce_literals(arg, schema)));
      return with_args(*e, std::move(args));
    }
    case Kind::Binary: return coerce_binary(e, schema);
    case Kind::Between:
    case Kind::In: {
      // IN is coerced only for plain columns; for nested fields the common type is found later.
      if (e->kind == Kind::In && e->args[0]->kind != Kind::Column) return e;
      auto type = column_type(*e->args[0], schema);
      if (!type) return e;
      std::vector args = {e->args[0]};
      args.reserve(e->args.size());
      for (const auto& arg : std::span(e->args).subspan(1)) args.push_back(TRY(coerce_operand(arg, type)));
      return with_args(*e, std::move(args));
    }
    default: return e;
  }
}

}  // namespace tamber
