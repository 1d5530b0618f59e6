// Scalar functions of SQL. To add one, add a line to the table in its file.
#pragma once

#include <functional>

#include "platform/arrow/compute.h"

namespace tamber::platform {

// What is known of an argument when a function is resolved.
struct Argument {
  TypePtr type;      // never a dictionary
  ArrayPtr literal;  // the value if it is a literal, so that patterns are compiled once
};

// A function resolved for the types of its arguments.
struct Function {
  using Run = std::function<Result<ArrayPtr>(std::span<const Datum> arguments, size_t rows)>;

  std::vector<TypePtr> arguments;  // types to which the arguments are cast first
  TypePtr type;                    // of the result
  // Returns one value per row, or a single one if all arguments are scalars.
  Run run;
  // Returns null if any argument is null. Such functions are never called with a null scalar, and run once per
  // dictionary entry instead of once per row where that is less.
  bool strict = true;
};

struct FunctionEntry {
  std::string_view name;
  Result<Function> (*choose)(std::string_view name, std::span<const Argument> arguments);
};

// Finds a function by name and arguments. Fails with kPlanError if the name is unknown or the arguments don't fit.
Result<Function> choose_function(std::string_view name, std::span<const Argument> arguments);

std::span<const FunctionEntry> text_functions();
std::span<const FunctionEntry> number_functions();
std::span<const FunctionEntry> datetime_functions();
std::span<const FunctionEntry> list_functions();
std::span<const FunctionEntry> conditional_functions();

// -- Helpers for implementing functions ----------------------------------------------------------------------------

Result<> check_count(std::string_view name, std::span<const Argument> arguments, size_t least, size_t most);
std::unexpected<Error> unfit_argument(std::string_view name, const Argument& argument);
// The text type of an argument; fails if it is not text.
Result<TypePtr> text_type(std::string_view name, const Argument& argument);

// Rows where all arguments are valid; absent when all rows are.
Bitmap all_valid(std::span<const Datum> arguments);

// Access to an argument by row, whether it is a column or a scalar.
class TextRows {
 public:
  explicit TextRows(const Datum& datum) : array_(*datum.array), step_(datum.repeated ? 0 : 1) {}
  std::string_view operator[](size_t i) const { return array_.text(i * step_); }

 private:
  const Array& array_;
  size_t step_;
};
template <class T>
class NumberRows {
 public:
  explicit NumberRows(const Datum& datum) : values_(datum.array->as<T>().data()), step_(datum.repeated ? 0 : 1) {}
  T operator[](size_t i) const { return values_[i * step_]; }

 private:
  const T* values_;
  size_t step_;
};

// A predicate on text, compiled from a pattern.
using TextTest = std::function<bool(std::string_view)>;
using PrepareTest = std::function<Result<TextTest>(std::string_view pattern)>;
// Tests each row's text against its pattern. A literal pattern is compiled once, others for each row.
Result<Function::Run> text_condition(const Argument& pattern, PrepareTest prepare);
// Substring search over a whole column, faster than a TextTest for each row.
Function::Run text_search(std::string wanted);

}  // namespace tamber::platform
