// The functions that SQL text may call. A new one is a line in the table of its file.
#pragma once

#include <functional>

#include "platform/arrow/compute.h"

namespace tamber::platform {

// What is known of an argument when a function is chosen.
struct Argument {
  TypePtr type;      // never a dictionary
  ArrayPtr literal;  // the value when it is one: patterns are prepared once
};

// A function chosen for its arguments.
struct Function {
  using Run = std::function<Result<ArrayPtr>(std::span<const Datum> arguments, size_t rows)>;

  std::vector<TypePtr> arguments;  // what they are cast to first
  TypePtr type;                    // of the result
  // Gives the result's rows: one when all arguments are single values.
  Run run;
  // Null for a null in any argument. Such functions are never given a single value that is null, and run once for each
  // entry of a dictionary where that is less.
  bool strict = true;
};

struct FunctionEntry {
  std::string_view name;
  Result<Function> (*choose)(std::string_view name, std::span<const Argument> arguments);
};

// Fails with kPlanError when there is none of this name, or none for these arguments.
Result<Function> choose_function(std::string_view name, std::span<const Argument> arguments);

std::span<const FunctionEntry> text_functions();
std::span<const FunctionEntry> number_functions();
std::span<const FunctionEntry> moment_functions();
std::span<const FunctionEntry> list_functions();
std::span<const FunctionEntry> choice_functions();

// -- For those who write functions ---------------------------------------------------------------------------------

Result<> check_count(std::string_view name, std::span<const Argument> arguments, size_t least, size_t most);
std::unexpected<Error> unfit_argument(std::string_view name, const Argument& argument);
// The type that an argument has as text; fails when it is none.
Result<TypePtr> text_type(std::string_view name, const Argument& argument);

// Rows where all arguments are valid; absent when all rows are.
Bitmap all_valid(std::span<const Datum> arguments);

// One argument row by row, be it a column or one value.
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

// A condition on text, made from a pattern.
using TextTest = std::function<bool(std::string_view)>;
using PrepareTest = std::function<Result<TextTest>(std::string_view pattern)>;
// test(text, pattern) for each row; a literal pattern is prepared now, others for each row.
Result<Function::Run> text_condition(const Argument& pattern, PrepareTest prepare);
// Whether a text contains this one: faster than such a test for each row.
Function::Run text_search(std::string wanted);

}  // namespace tamber::platform
