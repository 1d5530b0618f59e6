/*
 * Splits a key into one or more query vectors and compares them with each row of a column. `make`
 * checks the key first, so `vectors_` has at least one entry when `distances` runs. Plain vectors
 * are handled by one call of the first query vector; lists go row by row through
 * `distance_to_list`.
 */
#include "tamber-linalg/column_query.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <ranges>

#include "platform/arrow/builder.h"
#include "tamber-linalg/vector_column.h"

namespace tamber {

Result<ColumnQuery> ColumnQuery::make(DistanceType type, const TypePtr& column, const Array& key) {
  ColumnQuery query;
  query.type_ = type;
  auto vectors = TRY(vector_type(column));
  if (*key.type != *vectors.item)
    return fail(kInvalidArgument,
                fmt::format("a query of {} for vectors of {}", key.type->display(), vectors.item->display()));
  // For a dimension of 3, a key of 6 items is two query vectors for lists but an error for plain
  // vectors.
  if (key.length % vectors.dimension != 0 || key.length == 0 || (!vectors.in_lists && key.length != vectors.dimension))
    return fail(kInvalidArgument, fmt::format("a query of {} items for vectors of {}", key.length, vectors.dimension));
  for (size_t at = 0; at < key.length; at += vectors.dimension)
    query.vectors_.push_back(TRY(QueryVector::make(type, *key.slice(at, vectors.dimension),
                                                   vectors.in_lists ? SummationOrder::Pairs : SummationOrder::Rows)));
  return query;
}

Bitmap ColumnQuery::distances(const Array& column, float* distances) const {
  const QueryVector& first = vectors_[0];
  if (column.type->id == TypeId::FixedSizeList) {
    first.distances(column.children[0]->values.data(), column.length, distances);
    return column.validity;
  }
  auto offsets = column.offsets<int32_t>();
  const Array& vectors = *column.children[0];
  ValidityBuilder validity;
  for (size_t row = 0; row < column.length; ++row) {
    size_t begin = offsets[row], end = offsets[row + 1];
    bool valid = column.is_valid(row) &&
                 std::ranges::any_of(std::views::iota(begin, end), [&](size_t i) { return vectors.is_valid(i); });
    // `distance_to_list` needs a vector that is not null, or its best similarity would stay NaN;
    // other rows get 0 and are marked invalid.
    distances[row] = valid ? distance_to_list(vectors, begin, end - begin) : 0;
    validity.append(valid);
  }
  return std::move(validity).finish();
}

float ColumnQuery::distance_to_list(const Array& list, size_t begin, size_t count) const {
  const uint8_t* vectors = list.children[0]->values.data() + begin * vectors_[0].vector_bytes();
  float sum = 0;
  for (const QueryVector& vector : vectors_) {
    // Distances are computed in parts that fit on the stack: 150 vectors take 64, 64 and 22.
    float some[64], best = NAN;
    for (size_t at = 0; at < count; at += std::size(some)) {
      size_t part = std::min(count - at, std::size(some));
      vector.distances(vectors + at * vector.vector_bytes(), part, some);
      for (size_t i = 0; i < part; ++i) {
        if (list.is_null(begin + at + i)) continue;
        float similarity = type_ == DistanceType::Hamming ? -some[i] : 1 - some[i];
        // The similarity with a vector of zeros is NaN: any other is better.
        if (std::isnan(best) || similarity > best) best = similarity;
      }
    }
    sum += best;
  }
  // Undoes the conversion to similarities. Best distances of 0.2 and 0.3 give 1 − (0.8 + 0.7) =
  // −0.5; Hamming distances of 3 and 5 give 8.
  return type_ == DistanceType::Hamming ? -sum : 1 - sum;
}

}  // namespace tamber
