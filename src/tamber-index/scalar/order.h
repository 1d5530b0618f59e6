// Sort order of values in index files: nulls first, floats by IEEE 754 total order, all other types as in compare().
//
// Floats are mapped to integers that sort the same way, so that one comparison serves all types.
#pragma once

#include "platform/arrow/compute.h"
#include "platform/engine/expression.h"
#include "platform/engine/plan.h"
#include "tamber-core/error.h"
#include "tamber-index/query.h"

namespace tamber {

// Whether values of this type can be sorted.
bool is_sortable(const TypePtr& type);
// The type that an index of this column stores: for dictionary columns, the type of the values.
const TypePtr& indexed_type(const TypePtr& column);

// Maps floats to integers that sort the same way; other columns are returned unchanged. from_sort_keys() is the
// inverse.
ArrayPtr sort_keys(const ArrayPtr& values);
ArrayPtr from_sort_keys(const ArrayPtr& keys, const TypePtr& type);

// Sorts the input, a column and _rowid, for an index, with sort keys in place of the column.
PlanNodePtr sort_for_index(PlanNodePtr rows);

// Sort keys with equal values made equal: one key for both zeros, one for all positive NaNs and one for all negative
// NaNs. Sorted values have sorted search keys.
ArrayPtr search_keys(const ArrayPtr& values);

// The search keys that match a query: ascending ranges that don't overlap.
struct KeyRanges {
  struct Range {
    std::optional<uint32_t> lower = {}, upper = {};  // row numbers in `bounds`
    bool with_lower = true, with_upper = true;
  };
  ArrayPtr bounds;
  std::vector<Range> ranges;
};
// Translates a Range or In query on values of this type.
Result<KeyRanges> key_ranges(const IndexQuery& query, const TypePtr& type);

// Binary search over sorted search keys with the nulls first. `keys` and `bounds` must outlive it.
class KeySearch {
 public:
  static Result<KeySearch> make(const Array& keys, size_t nulls, const Array& bounds);

  RowRange find(const KeyRanges::Range& range) const { return {first(range), last(range)}; }
  // The first row not below the range, and the first row above it.
  size_t first(const KeyRanges::Range& range) const;
  size_t last(const KeyRanges::Range& range) const;

 private:
  KeySearch(RowOrder order, size_t nulls, size_t rows) : order_(std::move(order)), nulls_(nulls), rows_(rows) {}

  RowOrder order_;
  size_t nulls_, rows_;
};

// Predicate pushdown for indexes with sorted values: comparisons with literals, BETWEEN, IN, IS NULL and IS NOT NULL.
std::optional<IndexQuery> order_query(const Expression& condition, const DataType& column);

}  // namespace tamber
