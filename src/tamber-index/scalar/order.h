// The order of values in index files: nulls first, floats by the IEEE total order, all others as compare() has them.
//
// Indexes sort and search integers in place of floats, so that one order of rows serves all types.
#pragma once

#include "platform/arrow/compute.h"
#include "platform/engine/expression.h"
#include "platform/engine/plan.h"
#include "tamber-core/error.h"
#include "tamber-index/query.h"

namespace tamber {

// Whether values of this type have an order.
bool has_order(const TypePtr& type);
// What an index of a column keeps: the values of a dictionary, all others as they are.
const TypePtr& indexed_type(const TypePtr& column);

// Floats as integers of the same order; other columns as they are. from_sort_keys() takes them back.
ArrayPtr sort_keys(const ArrayPtr& values);
ArrayPtr from_sort_keys(const ArrayPtr& keys, const TypePtr& type);

// The rows to be indexed, a column and _rowid, sorted, with sort keys in place of the column.
PlanNodePtr sorted_for_index(PlanNodePtr rows);

// Sort keys, but with one key for both zeros, one for all positive NaNs and one for all negative ones. Sorted values
// have sorted search keys.
ArrayPtr search_keys(const ArrayPtr& values);

// What to look for among search keys: ranges, ascending and apart from each other.
struct KeyRanges {
  struct Range {
    std::optional<uint32_t> lower = {}, upper = {};  // rows of `bounds`
    bool with_lower = true, with_upper = true;
  };
  ArrayPtr bounds;
  std::vector<Range> ranges;
};
// Of a Range or In query for values of this type.
Result<KeyRanges> key_ranges(const IndexQuery& query, const TypePtr& type);

// Sorted search keys, the nulls first, ready to be looked through for ranges of some bounds. Both must outlive it.
class KeySearch {
 public:
  static Result<KeySearch> make(const Array& keys, size_t nulls, const Array& bounds);

  RowRange find(const KeyRanges::Range& range) const { return {first(range), last(range)}; }
  // The first row that is not below the range, and the first one above it.
  size_t first(const KeyRanges::Range& range) const;
  size_t last(const KeyRanges::Range& range) const;

 private:
  KeySearch(RowOrder order, size_t nulls, size_t rows) : order_(std::move(order)), nulls_(nulls), rows_(rows) {}

  RowOrder order_;
  size_t nulls_, rows_;
};

// What to ask an index with an order for the rows of which a condition is true: comparisons with values, BETWEEN, IN,
// IS NULL and IS NOT NULL.
std::optional<IndexQuery> order_query(const Expression& condition, const DataType& column);

}  // namespace tamber
