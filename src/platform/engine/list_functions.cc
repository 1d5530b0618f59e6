/*
 * Implements SQL functions on lists, and named_struct. Each choose function checks the argument
 * types, settles the types they are cast to and returns a Function whose `run` handles a whole
 * batch. ListRows hides the differences between the list layouts by giving each row's range of
 * positions in the child array, which holds the items of all rows one after another.
 * Implementations work on those positions, so they never need to build a separate array per row.
 */
#include <fmt/format.h>

#include "platform/arrow/appender.h"
#include "platform/engine/function.h"
#include "platform/engine/plan.h"
#include "platform/engine/types.h"
#include "platform/engine/value_set.h"

namespace tamber::platform {
namespace {

// The range of each row's items in the list's child.
class ListRows {
 public:
  // Keeps only a reference, so the datum's array must outlive this object. A step of 0 maps every
  // row to the single value of a scalar.
  explicit ListRows(const Datum& datum) : array_(*datum.array), step_(datum.repeated ? 0 : 1) {}
  std::pair<size_t, size_t> operator[](size_t row) const {
    size_t i = row * step_;
    // A row's items lie between its offset and the next one: offsets 0, 2, 5 give row 1 the range
    // 2 to 5, end excluded.
    if (array_.type->id == TypeId::List) return {array_.offsets<int32_t>()[i], array_.offsets<int32_t>()[i + 1]};
    if (array_.type->id == TypeId::LargeList) return {array_.offsets<int64_t>()[i], array_.offsets<int64_t>()[i + 1]};
    // Fixed-size lists have no offsets. With size 3, row 2 has the items 6 to 9, end excluded.
    return {i * array_.type->size, (i + 1) * array_.type->size};
  }
  const ArrayPtr& items() const { return array_.children[0]; }

 private:
  const Array& array_;
  size_t step_;
};

bool is_list(const Argument& argument) { return is_list(argument.type->id); }

// The list's type with items of this type.
TypePtr with_item(const TypePtr& type, const TypePtr& item) {
  // Keeping the type as it is also keeps the name and nullability of its item field.
  if (*type->item()->type == *item) return type;
  if (type->id == TypeId::FixedSizeList) return fixed_size_list(item_field(item), type->size);
  return type->id == TypeId::LargeList ? large_list(item_field(item)) : list(item_field(item));
}

Result<Function> choose_length(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 1, 1));
  if (!is_list(arguments[0])) return unfit_argument(name, arguments[0]);
  auto run = [](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    ListRows lists(values[0]);
    std::vector<int64_t> lengths(rows);
    // Null rows get a length too, but the validity below hides it.
    for (size_t i = 0; i < rows; ++i) lengths[i] = static_cast<int64_t>(lists[i].second - lists[i].first);
    return make_fixed(int64(), std::move(lengths), all_valid(values));
  };
  return Function{{arguments[0].type}, int64(), run};
}

// Item i of a list, counted from 1, or from the end when negative; null when there is none.
Result<Function> choose_element(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 2));
  if (!is_list(arguments[0])) return unfit_argument(name, arguments[0]);
  // An untyped NULL index is accepted and cast to int64 like the integers.
  if (!is_integer(arguments[1].type->id) && arguments[1].type->id != TypeId::Null)
    return unfit_argument(name, arguments[1]);
  auto run = [](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    ListRows lists(values[0]);
    NumberRows<int64_t> indices(values[1]);
    Bitmap valid = all_valid(values);
    std::vector<int64_t> items(rows);
    BitmapBuilder exists(rows);
    for (size_t i = 0; i < rows; ++i) {
      auto [begin, end] = lists[i];
      auto count = static_cast<int64_t>(end - begin);
      // Turns both ways of counting into a position from 0. In a list of 3, index 3 and index -1
      // both give 2, -3 gives 0, and -4 gives -1, which is out of range. Index 0 names no item.
      int64_t index = indices[i] < 0 ? indices[i] + count : indices[i] - 1;
      bool found = (!valid.present() || valid[i]) && indices[i] != 0 && index >= 0 && index < count;
      if (found) items[i] = static_cast<int64_t>(begin) + index;
      exists.append(found);
    }
    // The positions refer to the child of all rows, hence `begin` is added above. A missing item
    // or a null argument has a null position, which becomes a null result.
    return take(*lists.items(), *make_fixed(int64(), std::move(items), std::move(exists).finish()));
  };
  return Function{{arguments[0].type, int64()}, arguments[0].type->item()->type, run};
}

// The rows whose list has an item with a set bit.
Bitmap any_item(const ListRows& lists, const Bitmap& wanted, size_t rows) {
  // `wanted` has one bit per item of the child, not per row. The scan of a row ends at its first
  // set bit, and an empty list gives false.
  BitmapBuilder result(rows);
  for (size_t i = 0; i < rows; ++i) {
    auto [begin, end] = lists[i];
    while (begin < end && !wanted[begin]) ++begin;
    result.append(begin < end);
  }
  return std::move(result).finish();
}

enum class Quantity { One, Any, All };  // of the values looked for

// Whether a list has a value, or any or all values of another list. Nulls in lists are equal to nothing.
template <Quantity quantity>
Result<Function> choose_has(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 2));
  constexpr bool is_one = quantity == Quantity::One;
  if (!is_list(arguments[0])) return unfit_argument(name, arguments[0]);
  if (!is_one && !is_list(arguments[1]) && arguments[1].type->id != TypeId::Null)
    return unfit_argument(name, arguments[1]);
  const TypePtr& item = arguments[0].type->item()->type;
  // array_has looks for the second argument itself, even if that is a list, so its whole type
  // counts. The other two look for the items of that list, so their type counts.
  const TypePtr& other = is_list(arguments[1]) && !is_one ? arguments[1].type->item()->type : arguments[1].type;
  auto common = common_type(item, other);
  if (!common) return unfit_argument(name, arguments[1]);
  // An empty list literal has items of no type.
  if (common->id == TypeId::Null) common = int64();
  auto first = with_item(arguments[0].type, common);
  // For array_has_any and array_has_all, an untyped NULL takes the type of the first list, so that
  // `run` can treat it as a list.
  auto second = is_one ? common : with_item(is_list(arguments[1]) ? arguments[1].type : first, common);
  auto run = [](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    ListRows lists(values[0]);
    const Array& items = *lists.items();
    Bitmap valid = all_valid(values);
    // The value is the same for all rows, so the whole child is compared in one call and the hits
    // are then gathered per row.
    if (is_one && values[1].repeated) {
      auto found = TRY(compare(Comparison::Equal, {lists.items()}, values[1])).array;
      return make_boolean(any_item(lists, selected(*found), rows), valid);
    }
    if (!is_one && values[1].repeated) {
      // A scalar list is a single row, but its child may hold more than its items, so only its own
      // range is used.
      auto [begin, end] = ListRows(values[1])[0];
      auto wanted = ListRows(values[1]).items()->slice(begin, end - begin);
      // One lookup in a set of the wanted values per item replaces a comparison for each pair.
      if constexpr (quantity == Quantity::Any)
        return make_boolean(any_item(lists, ValueSet(wanted).contains(items), rows), valid);
      BitmapBuilder all(rows);
      // Every row starts as true, so an empty wanted list is contained in any list. A null among
      // the wanted values equals no item, so then every row is false and the loop below doesn't
      // run.
      all.append(rows, wanted->null_count() == 0);
      Bitmap result = std::move(all).finish();
      for (size_t i = 0; i < wanted->length && wanted->null_count() == 0; ++i) {
        auto found = TRY(compare(Comparison::Equal, {lists.items()}, Datum::value(wanted->slice(i, 1)))).array;
        // Each wanted value clears the rows that lack it. For the wanted values 1 and 2, the lists
        // [1, 2, 3] and [1] both pass the first round, and only the former passes the second.
        result = bitmap_and(result, any_item(lists, selected(*found), rows));
      }
      return make_boolean(std::move(result), valid);
    }
    // The second argument is a column: compare row by row.
    auto has = [&](std::pair<size_t, size_t> range, const Array& other, size_t i) {
      for (size_t j = range.first; j < range.second; ++j)
        if (items.is_valid(j) && other.is_valid(i) && equal_rows(items, j, other, i)) return true;
      return false;
    };
    BitmapBuilder answers(rows);
    for (size_t i = 0; i < rows; ++i) {
      if constexpr (is_one) {
        // The second argument is a column here, so its row is `i` itself, while lists[i] still
        // allows the first to be a scalar.
        answers.append(has(lists[i], *values[1].array, i));
      } else {
        ListRows others(values[1]);
        auto [begin, end] = others[i];
        // The outcome that settles a row: one hit makes Any true, one miss makes All false. The
        // answer starts as the opposite, so an empty second list gives false for Any and true for
        // All.
        constexpr bool decisive = quantity == Quantity::Any;
        bool answer = !decisive;
        for (size_t j = begin; j < end && answer != decisive; ++j)
          if (has(lists[i], *others.items(), j) == decisive) answer = decisive;
        answers.append(answer);
      }
    }
    return make_boolean(std::move(answers).finish(), valid);
  };
  return Function{{first, second}, boolean(), run};
}

// Converts vectors of float32 to float16, rounded to nearest.
Result<Function> choose_cast_to_float16(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 1, 1));
  const TypePtr& type = arguments[0].type;
  if (type->id != TypeId::List && type->id != TypeId::FixedSizeList)
    return fail(kExecutionError, "cast_list_f16 only supports FixedSizeList/List arguments");
  const ArrowField& item = *type->item();
  if (item.type->id != TypeId::Float32 && item.type->id != TypeId::Float16)
    return fail(kExecutionError, "cast_list_f16 only supports list of float32 or float16");
  if (arguments[0].literal) return fail(kExecutionError, "cast_list_f16 only supports array arguments");
  // Only the item type changes; the field keeps its name and nullability.
  auto half = field(item.name, float16(), item.nullable);
  auto to = type->id == TypeId::List ? list(half) : fixed_size_list(half, type->size);
  auto run = [to](std::span<const Datum> values, size_t) { return cast(values[0].array, to); };
  return Function{{type}, to, run};
}

// named_struct(name, value, name, value…)
Result<Function> choose_struct(std::string_view name, std::span<const Argument> arguments) {
  if (arguments.empty() || arguments.size() % 2)
    return fail(kPlanError, fmt::format("Function '{}' takes pairs of a name and a value", name));
  std::vector<TypePtr> types;
  std::vector<ArrowFieldPtr> fields;
  for (size_t i = 0; i < arguments.size(); i += 2) {
    const auto& key = arguments[i].literal;
    // The names become part of the result's type, which must be known before any rows are, so only
    // non-null utf8 literals will do.
    if (!key || key->type->id != TypeId::Utf8 || key->is_null(0)) return unfit_argument(name, arguments[i]);
    // Names stay arguments as well, so `types` needs an entry for each of them.
    types.insert(types.end(), {utf8(), arguments[i + 1].type});
    fields.push_back(field(std::string(key->text(0)), arguments[i + 1].type));
  }
  auto type = struct_type(std::move(fields));
  auto run = [type](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    std::vector<ArrayPtr> children;
    // Starts at 1 and steps by 2 to pass over the names. Children of a struct must have equal
    // lengths, so scalars are repeated for all rows.
    for (size_t i = 1; i < values.size(); i += 2) children.push_back(TRY(values[i].expand(rows)));
    return make_struct(type, rows, std::move(children));
  };
  // Not strict: a null value makes one field null, not the whole struct.
  return Function{std::move(types), type, run, false};
}

constexpr FunctionEntry kFunctions[] = {
    {"array_length", choose_length},
    {"array_element", choose_element},
    {"array_has", choose_has<Quantity::One>},
    {"array_has_any", choose_has<Quantity::Any>},
    {"array_has_all", choose_has<Quantity::All>},
    {"_cast_list_f16", choose_cast_to_float16},
    {"named_struct", choose_struct},
};

}  // namespace

std::span<const FunctionEntry> list_functions() { return kFunctions; }

}  // namespace tamber::platform
