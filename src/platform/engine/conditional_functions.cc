/*
 * Binds and runs the SQL functions coalesce, nullif, greatest and least. At binding, each checks
 * its argument count, finds a type common to its arguments and returns a Function with parameter
 * types, result type and the code to run. That code only decides which argument wins in each row;
 * pick_rows() then gathers the winners into one array.
 */
#include "platform/engine/function.h"
#include "platform/engine/text_limit.h"
#include "platform/engine/types.h"

namespace tamber::platform {
namespace {

// Reads arguments[0] unconditionally, so callers check the argument count first.
Result<TypePtr> shared_type(std::string_view name, std::span<const Argument> arguments) {
  TypePtr type = arguments[0].type;
  for (const auto& argument : arguments.subspan(1)) {
    type = common_type(type, argument.type);
    if (!type) return unfit_argument(name, argument);
  }
  return type;
}

// Selects for each row the argument that pick(row) returns, or null. Counts a scalar's text for each row that gets it.
template <class Pick>
Result<ArrayPtr> pick_rows(std::span<const Datum> values, size_t rows, Pick&& pick) {
  std::vector<ArrayPtr> columns;
  for (const Datum& value : values) columns.push_back(value.array);
  // This one-row null array sits at index values.size(), where rows without a pick point.
  columns.push_back(make_nulls(columns[0]->type, 1));
  std::vector<RowRef> chosen(rows);
  for (size_t i = 0; i < rows; ++i) {
    std::optional<size_t> column = pick(i);
    // A repeated text is stored once but copied to each row that picks it: 100 bytes over a
    // million rows become 100 MB. Counting happens before interleave() builds the output, so an
    // error stops the work early.
    if (column && values[*column].repeated) TRY(count_text(columns[*column]->bytes.size()));
    chosen[i] = column ? RowRef{uint32_t(*column), values[*column].repeated ? 0 : uint32_t(i)}
                       : RowRef{uint32_t(values.size()), 0};
  }
  return interleave(columns, chosen);
}

bool is_valid(const Datum& value, size_t row) { return value.array->is_valid(value.repeated ? 0 : row); }

Result<Function> choose_coalesce(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 1, SIZE_MAX));
  auto type = TRY(shared_type(name, arguments));
  auto run = [](std::span<const Datum> values, size_t rows) {
    return pick_rows(values, rows, [&](size_t i) -> std::optional<size_t> {
      // For (null, 5, 7) this returns index 1. If no argument is valid, the row becomes null.
      for (size_t j = 0; j < values.size(); ++j)
        if (is_valid(values[j], i)) return j;
      return {};
    });
  };
  return Function{std::vector(arguments.size(), type), type, run, false};
}

// Null when both are equal, else the first as it is.
Result<Function> choose_nullif(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 2));
  auto run = [common = TRY(shared_type(name, arguments))](std::span<const Datum> values,
                                                          size_t rows) -> Result<ArrayPtr> {
    // The common type serves the comparison alone. The result is picked from the uncast first
    // argument and so keeps its type.
    Datum left{TRY(cast(values[0].array, common)), values[0].repeated};
    Datum right{TRY(cast(values[1].array, common)), values[1].repeated};
    Bitmap same = selected(*TRY(TRY(compare(Comparison::Equal, left, right)).expand(rows)));
    return pick_rows(values.first(1), rows,
                     [&](size_t i) { return same[i] ? std::nullopt : std::optional<size_t>(0); });
  };
  return Function{{arguments[0].type, arguments[1].type}, arguments[0].type, run, false};
}

// The greatest or least of the arguments that are not null.
template <int direction>
Result<Function> choose_extreme(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 1, SIZE_MAX));
  auto type = TRY(shared_type(name, arguments));
  auto run = [](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    Datum best = values[0];
    for (size_t j = 1; j < values.size(); ++j) {
      auto order = TRY(row_order(*best.array, *values[j].array));
      // Where both are null, index 0 is picked, which is null again, so a row is null only if all
      // its arguments are.
      auto merged = TRY(pick_rows(std::array{best, values[j]}, rows, [&](size_t i) -> std::optional<size_t> {
        if (!is_valid(values[j], i)) return 0;
        if (!is_valid(best, i)) return 1;
        // For best 3 and next 5 the order is negative: greatest multiplies by 1 and takes the 5,
        // least multiplies by -1 and keeps the 3. Ties keep the earlier argument.
        return order(best.repeated ? 0 : i, values[j].repeated ? 0 : i) * direction < 0 ? 1 : 0;
      }));
      best = {merged};
    }
    // With a single argument the loop never runs, so a scalar still has to be expanded to one
    // value per row here.
    return best.expand(rows);
  };
  return Function{std::vector(arguments.size(), type), type, run, false};
}

constexpr FunctionEntry kFunctions[] = {
    {"coalesce", choose_coalesce},
    {"nullif", choose_nullif},
    {"greatest", choose_extreme<1>},
    {"least", choose_extreme<-1>},
};

}  // namespace

std::span<const FunctionEntry> conditional_functions() { return kFunctions; }

}  // namespace tamber::platform
