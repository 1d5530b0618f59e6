/*
 * Defines the order of values in sorted indexes and searches by it. Floats become integers of the
 * same size, so that comparing integers orders them; other types stay as they are. Sort keys keep
 * every bit and can be reversed, while search keys also make equal what a query treats as equal. A
 * condition becomes a query in order_query(), the query becomes ranges of search keys in
 * key_ranges(), and KeySearch finds the rows of each range in a sorted array.
 */
#include "tamber-index/scalar/order.h"

#include "platform/arrow/number.h"
#include "platform/engine/sort.h"

namespace tamber {
namespace {

TypePtr key_type(const TypePtr& type) {
  switch (type->id) {
    case TypeId::Float16: return int16();
    case TypeId::Float32: return int32();
    case TypeId::Float64: return int64();
    default: return type;
  }
}

// Calls visit with a value of the integer type that has the size of this float type.
template <class Visit>
void visit_key(const DataType& float_type, Visit&& visit) {
  switch (float_type.id) {
    case TypeId::Float16: return visit(int16_t());
    case TypeId::Float32: return visit(int32_t());
    default: return visit(int64_t());
  }
}

// Floats are stored as sign and magnitude. Flipping all bits but the sign of negative ones makes them sort as integers.
// It is its own inverse.
template <class Int>
Int flip_negative(Int bits) {
  // For float32, -1.0 becomes 0xC07FFFFF and -2.0 becomes 0xBFFFFFFF, which is less, as it should
  // be. The sign bit stays, so a second call takes the same branch and restores the bits.
  return bits < 0 ? bits ^ std::numeric_limits<Int>::max() : bits;
}

// The key of positive infinity for each size. Its complement is the key of negative infinity,
// since flipping clears the exponent bits and sets those of the mantissa.
template <class Int>
constexpr Int kInfinity = sizeof(Int) == 2   ? 0x7c00
                          : sizeof(Int) == 4 ? 0x7f800000
                                             : static_cast<Int>(0x7ff0000000000000);

// In the order of sort keys, -0.0 comes directly before 0.0 (its key is -1), and NaNs lie outside the infinities.
template <class Int>
Int search_key(Int key) {
  // NaNs of either sign keep their own end of the order. Joining them in one key would break the
  // rule that an array sorted by sort keys is also sorted by its search keys, on which searches in
  // stored pages rely.
  if (key > kInfinity<Int>) return std::numeric_limits<Int>::max();
  if (key < ~kInfinity<Int>) return std::numeric_limits<Int>::min();
  return key == -1 ? 0 : key;
}

// Converts each slot, those under nulls included, and hands the validity on unchanged, so nulls
// stay where they were.
template <class Change>
ArrayPtr changed(const Array& values, const DataType& float_type, TypePtr to, Change change) {
  MutableBuffer result(values.length * *byte_width(*to));
  visit_key(float_type, [&]<class Int>(Int) {
    auto from = values.as<Int>();
    for (size_t i = 0; i < values.length; ++i) result.as<Int>()[i] = change(from[i]);
  });
  return make_fixed(std::move(to), values.length, std::move(result).freeze(), values.validity);
}

// The search keys of negative and of positive NaNs.
ArrayPtr nan_keys(const TypePtr& type) {
  ArrayPtr keys;
  visit_key(*type, [&]<class Int>(Int) {
    keys = make_fixed(key_type(type), std::vector{std::numeric_limits<Int>::min(), std::numeric_limits<Int>::max()});
  });
  return keys;
}

// Whether any search key stands for a NaN.
bool any_nan(const ArrayPtr& keys, const TypePtr& type) {
  bool any = false;
  visit_key(*type, [&]<class Int>(Int) {
    for (Int key : keys->as<Int>())
      any |= key == std::numeric_limits<Int>::min() || key == std::numeric_limits<Int>::max();
  });
  return any;
}

// Replaces the first column by its sort keys.
class KeysNode final : public MapNode {
 public:
  // Expects the value in the first column and the row address in the second. The declared type is
  // the key type, so for floats it differs from that of the input.
  explicit KeysNode(PlanNodePtr input) : MapNode(std::move(input)) {
    auto& fields = input_->schema()->fields;
    type_ = indexed_type(fields[0]->type);
    schema_ = platform::schema({fields[0]->with_type(key_type(type_)), fields[1]});
  }
  std::string describe() const override { return "SortKeys: " + schema_->fields[0]->name; }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [type = type_, schema = schema_](RecordBatch batch) -> Result<RecordBatch> {
      // Batches of a dictionary column are cast to plain values first, as keys are made from
      // values and not from dictionary codes.
      ArrayPtr values = *batch.columns[0]->type == *type ? batch.columns[0] : TRY(cast(batch.columns[0], type));
      return RecordBatch{schema, batch.num_rows, {sort_keys(values), batch.columns[1]}};
    };
  }

 private:
  TypePtr type_;
  ArrowSchemaPtr schema_;
};

// Returns null unless the literal is a non-null value of exactly the column's type; callers then
// leave the condition to others. No conversion is tried, so an int32 literal is not used for an
// int64 column.
ArrayPtr value_of(const Expression& literal, const DataType& column) {
  if (literal.kind != Expression::Kind::Literal || *literal.value->type != column || literal.value->is_null(0))
    return nullptr;
  return literal.value;
}

}  // namespace

bool is_sortable(const TypePtr& type) {
  // An empty array is enough to learn whether the type has an order at all.
  ArrayPtr none = make_nulls(type, 0);
  return row_order(*none, *none).has_value();
}

const TypePtr& indexed_type(const TypePtr& column) { return column->id == TypeId::Dictionary ? column->value : column; }

PlanNodePtr sort_for_index(PlanNodePtr rows) {
  // The sort sees keys instead of values, so its result has to pass through from_sort_keys()
  // before it is stored.
  return sort_plan(std::make_shared<const KeysNode>(std::move(rows)), {SortKey{0}});
}

ArrayPtr sort_keys(const ArrayPtr& values) {
  if (!is_floating(values->type->id)) return values;
  return changed(*values, *values->type, key_type(values->type), [](auto bits) { return flip_negative(bits); });
}

ArrayPtr from_sort_keys(const ArrayPtr& keys, const TypePtr& type) {
  if (!is_floating(type->id)) return keys;
  return changed(*keys, *type, type, [](auto key) { return flip_negative(key); });
}

ArrayPtr search_keys(const ArrayPtr& values) {
  if (!is_floating(values->type->id)) return values;
  return changed(*values, *values->type, key_type(values->type),
                 [](auto bits) { return search_key(flip_negative(bits)); });
}

// Returns the bounds as one array of search keys and the ranges as row numbers in it. The ranges
// ascend and do not overlap, which BTree::find() needs to list each page once.
Result<KeyRanges> key_ranges(const IndexQuery& query, const TypePtr& type) {
  for (const ArrayPtr& values : {query.values, query.range.lower, query.range.upper})
    if (values && *values->type != *type)
      return fail(kInvalidInput, "an index of " + type->display() + " is asked for " + values->type->display());
  bool floats = is_floating(type->id);

  KeyRanges result;
  if (query.kind == IndexQuery::Kind::In) {
    // Equal items must give one range only, or their rows would be found twice. The keys are
    // sorted and only the first of equal ones is taken: 7, 3, 7 becomes 3, 7, 7 with ranges for
    // rows 0 and 1.
    ArrayPtr keys = search_keys(query.values);
    // All NaNs are equal.
    if (floats && any_nan(keys, type)) keys = TRY(concat(std::array{keys, nan_keys(type)}));
    RecordBatch column = {schema({field("", keys->type)}), keys->length, {keys}};
    ArrayPtr sorted = TRY(take(*keys, TRY(sort_rows(column, std::array{SortKey{0}})).as<uint32_t>()));
    auto order = TRY(row_order(*sorted, *sorted));
    for (uint32_t i = 0; i < sorted->length; ++i)
      if (i == 0 || order(i - 1, i) != 0) result.ranges.push_back({i, i});
    result.bounds = sorted;
    return result;
  }
  if (query.kind != IndexQuery::Kind::Range)
    return fail(kNotSupported, "an index with an order answers comparisons only");

  auto& [lower, upper, with_lower, with_upper] = query.range;
  std::vector<ArrayPtr> bounds;
  // Appends a one-row array and returns its index, which is also its row number once the arrays
  // are joined. An absent limit stays absent.
  auto bound = [&](const ArrayPtr& value) -> std::optional<uint32_t> {
    if (!value) return std::nullopt;
    bounds.push_back(search_keys(value));
    return bounds.size() - 1;
  };
  KeyRanges::Range range = {bound(lower), bound(upper), with_lower, with_upper};
  if (floats) {
    // In queries NaN is greater than every number. In files, negative NaNs come before all numbers and positive ones
    // after them.
    auto is_nan = [&](std::optional<uint32_t> row) { return row && any_nan(bounds[*row], type); };
    // NaNs match if the upper end is open or an included NaN, and the lower end is not an excluded
    // NaN. So x > 5 finds them, while x < NaN finds numbers only.
    bool from_nan = is_nan(range.lower), to_nan = !range.upper || is_nan(range.upper);
    bool with_nans = to_nan && (!range.upper || with_upper) && (!from_nan || with_lower);
    uint32_t least = bounds.size(), greatest = least + 1;
    // These are two rows, the negative NaN first, hence greatest = least + 1. They must be
    // appended last: an array after them would have a row number other than its index in `bounds`.
    bounds.push_back(nan_keys(type));
    if (with_nans) result.ranges.push_back({least, least});
    if (!range.lower) range.lower = least, range.with_lower = false;
    if (to_nan) range.upper = greatest, range.with_upper = false;
    // Numbers lie strictly between both NaN keys. For x > 5, with 5 in row 0, the ranges are row 1
    // alone, from row 0 to before row 2, and row 2 alone. If the lower limit is NaN, no number can
    // match.
    if (!from_nan) result.ranges.push_back(range);
    if (with_nans) result.ranges.push_back({greatest, greatest});
  } else {
    result.ranges.push_back(range);
  }
  // Without limits, as for IS NOT NULL on a column that is not of floats, there is nothing to
  // join, but the searches still need an array of the right type.
  result.bounds = bounds.empty() ? make_nulls(type, 0) : TRY(concat(bounds));
  return result;
}

// `nulls` must be the number of nulls at the start of `keys`; the searches begin behind them and
// do not compare them.
Result<KeySearch> KeySearch::make(const Array& keys, size_t nulls, const Array& bounds) {
  return KeySearch(TRY(row_order(keys, bounds)), nulls, keys.length);
}

// The first row within the lower limit. In null, 2, 4, 4, 9 with one null, a lower limit of 4
// gives row 2 if included and row 4 if excluded.
size_t KeySearch::first(const KeyRanges::Range& range) const {
  if (!range.lower) return nulls_;
  size_t low = nulls_;
  for (size_t high = rows_; low < high;) {
    size_t middle = (low + high) / 2;
    int order = order_(middle, *range.lower);
    if (order < 0 || (order == 0 && !range.with_lower))
      low = middle + 1;
    else
      high = middle;
  }
  return low;
}

// The row after the last one within the upper limit. In the same keys, an upper limit of 4 gives 4
// if included and 2 if excluded. It can be less than first() if nothing matches.
size_t KeySearch::last(const KeyRanges::Range& range) const {
  if (!range.upper) return rows_;
  size_t low = nulls_;
  for (size_t high = rows_; low < high;) {
    size_t middle = (low + high) / 2;
    int order = order_(middle, *range.upper);
    if (order < 0 || (order == 0 && range.with_upper))
      low = middle + 1;
    else
      high = middle;
  }
  return low;
}

// Returns nullopt for conditions that an ordered index cannot answer. The literals are sought from
// args[1] on, and args[0] is taken to be the indexed column without a check.
std::optional<IndexQuery> order_query(const Expression& condition, const DataType& indexed) {
  const DataType& column = indexed.id == TypeId::Dictionary ? *indexed.value : indexed;
  if (!column.fields.empty()) return std::nullopt;  // a list index stores the nulls among the items, not null lists
  using Kind = Expression::Kind;
  auto& args = condition.args;
  // IS NOT NULL is a range without limits: searches start behind the nulls and so find all other
  // rows.
  if (condition.kind == Kind::IsNull)
    return IndexQuery{.kind = condition.negated ? IndexQuery::Kind::Range : IndexQuery::Kind::IsNull};
  IndexQuery query{.kind = IndexQuery::Kind::Range};
  auto& range = query.range;
  if (condition.kind == Kind::Binary) {
    ArrayPtr value = value_of(*args[1], column);
    if (!value) return std::nullopt;
    switch (condition.op) {
      case Operator::Equal: range = {value, value, true, true}; break;
      case Operator::Less: range = {.upper = value}; break;
      case Operator::LessOrEqual: range = {.upper = value, .with_upper = true}; break;
      case Operator::Greater: range = {.lower = value}; break;
      case Operator::GreaterOrEqual: range = {.lower = value, .with_lower = true}; break;
      default: return std::nullopt;
    }
    return query;
  }
  // A lower limit above the upper one needs no special case, as the search then finds an empty
  // range.
  if (condition.kind == Kind::Between) {
    range = {value_of(*args[1], column), value_of(*args[2], column), true, true};
    if (!range.lower || !range.upper) return std::nullopt;
    return query;
  }
  if (condition.kind == Kind::In) {
    std::vector<ArrayPtr> values;
    for (const ExpressionPtr& item : std::span(args).subspan(1)) {
      values.push_back(value_of(*item, column));
      // One unusable item rules out the index for the whole list, since leaving it out would
      // change what the condition means.
      if (!values.back()) return std::nullopt;
    }
    auto all = concat(values);
    // Items that cannot be joined are no error here; the index just does not answer the condition.
    if (!all) return std::nullopt;
    return IndexQuery{.kind = IndexQuery::Kind::In, .values = *std::move(all)};
  }
  return std::nullopt;
}

}  // namespace tamber
