#include <fmt/format.h>

#include <cmath>

#include "platform/arrow/compute.h"
#include "platform/arrow/number.h"

namespace tamber::platform {
namespace {

std::unexpected<Error> unsupported(const DataType& left, const DataType& right) {
  return fail(kInvalidArgument,
              fmt::format("Invalid arithmetic operation: {} and {}", left.display(), right.display()));
}

constexpr std::string_view sign_of(Arithmetic how) {
  constexpr std::string_view signs[] = {"+", "-", "*", "/", "%"};
  return signs[static_cast<size_t>(how)];
}

// Computes one row. False on integer overflow and division by zero.
template <Arithmetic how, class T>
bool apply(T a, T b, T& out) {
  if constexpr (is_float_value<T>) {
    auto x = widened(a), y = widened(b);
    if constexpr (how == Arithmetic::Add) out = T(x + y);
    if constexpr (how == Arithmetic::Subtract) out = T(x - y);
    if constexpr (how == Arithmetic::Multiply) out = T(x * y);
    if constexpr (how == Arithmetic::Divide) out = T(x / y);
    if constexpr (how == Arithmetic::Remainder) out = T(std::fmod(x, y));
    return true;
  } else {
    if constexpr (how == Arithmetic::Add) return !__builtin_add_overflow(a, b, &out);
    if constexpr (how == Arithmetic::Subtract) return !__builtin_sub_overflow(a, b, &out);
    if constexpr (how == Arithmetic::Multiply) return !__builtin_mul_overflow(a, b, &out);
    if (b == 0) return false;
    // The smallest integer divided by -1 overflows.
    if (std::is_signed_v<T> && b == T(-1))
      return how == Arithmetic::Divide ? !__builtin_sub_overflow(T(0), a, &out) : (out = 0, true);
    out = how == Arithmetic::Divide ? T(a / b) : T(a % b);
    return true;
  }
}

template <Arithmetic how, class T>
Result<ArrayPtr> compute_rows(const Datum& left, const Datum& right, size_t rows, TypePtr type,
                              const Bitmap& validity) {
  const T* a = reinterpret_cast<const T*>(left.array->values.data());
  const T* b = reinterpret_cast<const T*>(right.array->values.data());
  MutableBuffer out(rows * sizeof(T));
  T* to = out.as<T>();
  bool all_fit = true;
  auto loop = [&](auto at_a, auto at_b) {
    for (size_t i = 0; i < rows; ++i) {
      to[i] = T();
      all_fit &= apply<how>(a[at_a(i)], b[at_b(i)], to[i]);
    }
  };
  auto each = [](size_t i) { return i; };
  auto first = [](size_t) { return size_t(0); };
  if (left.repeated && right.repeated)
    loop(first, first);
  else if (left.repeated)
    loop(first, each);
  else if (right.repeated)
    loop(each, first);
  else
    loop(each, each);
  if (!all_fit) {
    // Values under nulls are undefined and may overflow, so check only valid rows.
    for (size_t i = 0; i < rows; ++i) {
      T x = a[left.repeated ? 0 : i], y = b[right.repeated ? 0 : i], ignored;
      if ((validity.present() && !validity[i]) || apply<how>(x, y, ignored)) continue;
      if constexpr (!is_float_value<T>) {
        if ((how == Arithmetic::Divide || how == Arithmetic::Remainder) && y == 0) return fail(kDivideByZero, "");
        if constexpr (sizeof(T) <= 8)
          return fail(kArithmeticOverflow, fmt::format("Overflow happened on: {} {} {}", x, sign_of(how), y));
      }
      return fail(kArithmeticOverflow, fmt::format("Overflow happened in row {}", i));
    }
  }
  return make_fixed(std::move(type), rows, std::move(out).freeze(), validity);
}

template <class T>
Result<ArrayPtr> compute_rows(Arithmetic how, const Datum& left, const Datum& right, size_t rows, TypePtr type,
                              const Bitmap& validity) {
  switch (how) {
    case Arithmetic::Add: return compute_rows<Arithmetic::Add, T>(left, right, rows, type, validity);
    case Arithmetic::Subtract: return compute_rows<Arithmetic::Subtract, T>(left, right, rows, type, validity);
    case Arithmetic::Multiply: return compute_rows<Arithmetic::Multiply, T>(left, right, rows, type, validity);
    case Arithmetic::Divide: return compute_rows<Arithmetic::Divide, T>(left, right, rows, type, validity);
    case Arithmetic::Remainder: break;
  }
  return compute_rows<Arithmetic::Remainder, T>(left, right, rows, type, validity);
}

// The type of the result; null if the operation is not defined for these types.
TypePtr result_type(Arithmetic how, const TypePtr& left, const TypePtr& right) {
  bool sum = how == Arithmetic::Add || how == Arithmetic::Subtract;
  if (*left == *right) {
    if (is_integer(left->id) || is_floating(left->id)) return left;
    if (sum && (left->id == TypeId::Decimal128 || left->id == TypeId::Duration)) return left;
    if (how == Arithmetic::Subtract && left->id == TypeId::Timestamp) return duration(left->unit);
    return nullptr;
  }
  if (!sum || left->unit != right->unit) return nullptr;
  if (left->id == TypeId::Timestamp && right->id == TypeId::Duration) return left;
  if (how == Arithmetic::Add && left->id == TypeId::Duration && right->id == TypeId::Timestamp) return right;
  return nullptr;
}

}  // namespace

Result<Datum> arithmetic(Arithmetic how, const Datum& left, const Datum& right) {
  const TypePtr& a = left.array->type;
  const TypePtr& b = right.array->type;
  bool repeated = left.repeated && right.repeated;
  size_t rows = repeated ? 1 : left.repeated ? right.array->length : left.array->length;
  if (a->id == TypeId::Null || b->id == TypeId::Null)
    return Datum{make_nulls(a->id == TypeId::Null ? b : a, rows), repeated};
  TypePtr type = result_type(how, a, b);
  if (!type) return unsupported(*a, *b);
  if ((left.repeated && left.array->is_null(0)) || (right.repeated && right.array->is_null(0)))
    return Datum{make_nulls(type, rows), repeated};
  Bitmap validity =
      bitmap_and(left.repeated ? Bitmap() : left.array->validity, right.repeated ? Bitmap() : right.array->validity);
  Result<ArrayPtr> result = unsupported(*a, *b);
  if (a->id == TypeId::Decimal128)
    result = compute_rows<Int128>(how, left, right, rows, type, validity);
  else
    visit_number(*a, [&]<class T>(T) { result = compute_rows<T>(how, left, right, rows, type, validity); });
  return Datum{TRY(std::move(result)), repeated};
}

Result<Datum> negate(const Datum& value) {
  const TypePtr& type = value.array->type;
  if (type->id == TypeId::Null) return value;
  if (is_floating(type->id)) {
    // Not 0 - x, which would lose the sign of a zero.
    return arithmetic(Arithmetic::Multiply, value,
                      Datum::value(TRY(cast(make_fixed(int8(), std::vector<int8_t>{-1}), type))));
  }
  if (!is_signed_integer(type->id) && type->id != TypeId::Decimal128 && type->id != TypeId::Duration)
    return fail(kInvalidArgument, "Invalid arithmetic operation: negation of " + type->display());
  MutableBuffer zero;
  zero.pad(*byte_width(*type));
  return arithmetic(Arithmetic::Subtract, Datum::value(make_fixed(type, 1, std::move(zero).freeze())), value);
}

}  // namespace tamber::platform
