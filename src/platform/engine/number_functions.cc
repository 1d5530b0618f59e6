/*
 * Implements numeric functions of SQL. Those that return a double share the template choose(),
 * which has its arguments cast to float64 and applies a map fixed at compile time to each row.
 * abs() stands apart: it keeps the type of its argument, so that large integers and decimals lose
 * no digits.
 */
#include <cmath>

#include "platform/arrow/number.h"
#include "platform/engine/function.h"

namespace tamber::platform {
namespace {

using Map = double (*)(double value, double parameter);

// From one number, or two, to a double.
template <Map map, size_t least = 1, size_t most = least>
Result<Function> choose(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, least, most));
  for (const auto& argument : arguments)
    if (!is_numeric(argument.type->id) && argument.type->id != TypeId::Null) return unfit_argument(name, argument);
  auto run = [](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    // With a single argument, back() is that same argument, so `has_parameter` keeps it from being
    // used as the parameter. The map gets 0 instead, which makes round(x) round to whole numbers.
    NumberRows<double> numbers(values[0]), parameters(values.back());
    bool has_parameter = values.size() > 1;
    std::vector<double> results(rows);
    // Null rows are computed as well and hidden by the validity. Values outside a function's
    // domain follow the C++ library: the square root of -1 is NaN, not an error.
    for (size_t i = 0; i < rows; ++i) results[i] = map(numbers[i], has_parameter ? parameters[i] : 0);
    return make_fixed(float64(), std::move(results), all_valid(values));
  };
  return Function{std::vector(arguments.size(), float64()), float64(), run};
}

// Rounds to `digits` decimal places; halves away from zero.
double round_to(double value, double digits) {
  // Negative digits round to the left of the point: 1234 with -2 digits is scaled by 0.01 to
  // 12.34, rounded to 12 and scaled back to 1200.
  double scale = std::pow(10.0, std::trunc(digits));
  double scaled = value * scale;
  // If scaling overflows, the value is returned unchanged. If the scale itself underflows to 0,
  // the result is 0.
  return std::isfinite(scaled) && scale > 0 ? std::round(scaled) / scale : scale > 0 ? value : 0;
}

Result<Function> choose_abs(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 1, 1));
  auto type = arguments[0].type->id == TypeId::Null ? int64() : arguments[0].type;
  if (!is_numeric(type->id) || type->id == TypeId::Decimal256) return unfit_argument(name, arguments[0]);
  auto run = [](std::span<const Datum> values, size_t) -> Result<ArrayPtr> {
    const ArrayPtr& numbers = values[0].array;
    TypeId id = numbers->type->id;
    if (is_integer(id) && !is_signed_integer(id)) return numbers;
    // negate() reports the overflow of the smallest integer.
    std::vector<uint32_t> negative;
    auto find = [&]<class T>(T) {
      auto all = numbers->as<T>();
      // For floats the sign bit is tested too, since -0.0 is not less than 0. Null rows are left
      // out, because whatever number lies beneath them could make negate() report an overflow.
      for (size_t i = 0; i < all.size(); ++i)
        if (widened(all[i]) < 0 || (is_float_value<T> && std::signbit(static_cast<double>(all[i]))))
          if (numbers->is_valid(i)) negative.push_back(static_cast<uint32_t>(i));
    };
    // Types that visit_number() doesn't handle are read as 128-bit integers. Decimal256 would not
    // fit, but it was refused when the function was chosen.
    if (!visit_number(*numbers->type, find)) find(Int128());
    if (negative.empty()) return numbers;
    auto negated = TRY(negate({TRY(take(*numbers, negative))})).array;
    // Each row names a source and a position in it, source 0 being the original and 1 the negated
    // values. For 3, -4, 5, -6 the negated values are 4 and 6, and the rows are {0, 0}, {1, 0},
    // {0, 2}, {1, 1}.
    std::vector<RowRef> rows(numbers->length);
    for (uint32_t i = 0; i < rows.size(); ++i) rows[i] = {0, i};
    for (uint32_t i = 0; i < negative.size(); ++i) rows[negative[i]] = {1, i};
    return interleave(std::vector{numbers, negated}, rows);
  };
  return Function{{type}, type, run};
}

constexpr FunctionEntry kFunctions[] = {
    {"abs", choose_abs},
    {"round", choose<round_to, 1, 2>},
    {"ceil", choose<[](double x, double) { return std::ceil(x); }>},
    {"floor", choose<[](double x, double) { return std::floor(x); }>},
    {"sqrt", choose<[](double x, double) { return std::sqrt(x); }>},
    {"exp", choose<[](double x, double) { return std::exp(x); }>},
    {"ln", choose<[](double x, double) { return std::log(x); }>},
    {"log10", choose<[](double x, double) { return std::log10(x); }>},
    {"power", choose<[](double x, double y) { return std::pow(x, y); }, 2>},
};

}  // namespace

std::span<const FunctionEntry> number_functions() { return kFunctions; }

}  // namespace tamber::platform
