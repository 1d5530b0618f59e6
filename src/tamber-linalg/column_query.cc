#include "tamber-linalg/column_query.h"

#include <fmt/format.h>

#include <cmath>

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
  const uint8_t* items = column.children[0]->children[0]->values.data();
  ValidityBuilder validity;
  for (size_t row = 0; row < column.length; ++row) {
    auto count = static_cast<size_t>(offsets[row + 1] - offsets[row]);
    bool valid = count > 0 && column.is_valid(row);
    distances[row] = valid ? distance_to_list(items + offsets[row] * first.vector_bytes(), count) : 0;
    validity.append(valid);
  }
  return std::move(validity).finish();
}

float ColumnQuery::distance_to_list(const uint8_t* vectors, size_t count) const {
  float sum = 0;
  for (const QueryVector& vector : vectors_) {
    float some[64], best = NAN;
    for (size_t at = 0; at < count; at += std::size(some)) {
      size_t part = std::min(count - at, std::size(some));
      vector.distances(vectors + at * vector.vector_bytes(), part, some);
      for (size_t i = 0; i < part; ++i) {
        float similarity = type_ == DistanceType::Hamming ? -some[i] : 1 - some[i];
        // The similarity with a vector of zeros is NaN: any other is better.
        if (std::isnan(best) || similarity > best) best = similarity;
      }
    }
    sum += best;
  }
  return type_ == DistanceType::Hamming ? -sum : 1 - sum;
}

}  // namespace tamber
