// Distances of one query to the rows of a column.
#pragma once

#include "tamber-linalg/distance.h"

namespace tamber {

// From `lower` up to, but without, `upper`.
struct DistanceRange {
  std::optional<float> lower = {};
  std::optional<float> upper = {};
};

// A query ready for columns of vectors, or of lists of vectors. In lists, each vector of the query looks for its
// nearest, and a row's distance is 1 minus the sum of how similar these are; for Hamming, the sum of their distances. A
// value; any number of threads may use it at once.
class ColumnQuery {
 public:
  // `key` holds the items of one vector, or for lists of one or more vectors end to end. Its type is that of the
  // column's items.
  static Result<ColumnQuery> make(DistanceType type, const TypePtr& column, const Array& key);

  DistanceType distance_type() const { return type_; }

  // One distance a row, whatever lies under nulls; `distances` has room for all. Returns which rows have a distance:
  // those that are not null and, for lists, hold a vector.
  Bitmap distances(const Array& column, float* distances) const;

 private:
  float distance_to_list(const uint8_t* vectors, size_t count) const;

  ColumnQuery() = default;

  DistanceType type_ = DistanceType::L2;
  std::vector<QueryVector> vectors_;
};

}  // namespace tamber
