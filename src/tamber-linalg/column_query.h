// Distances of one query vector, or several, to all rows of a column.
#pragma once

#include "tamber-linalg/distance.h"

namespace tamber {

// A half-open range: `lower` is included, `upper` is not.
struct DistanceRange {
  std::optional<float> lower = {};
  std::optional<float> upper = {};
};

// A query for a column of vectors, or of lists of vectors (multivectors). For lists, each query vector is matched with
// its most similar vector of the list (MaxSim, late interaction), and the distance is 1 minus the sum of these
// similarities; for Hamming, the sum of the distances. A value; any number of threads may use it at once.
class ColumnQuery {
 public:
  // `key`: the items of one vector; for lists, of one or more vectors end to end. Its type must be that of the column's
  // items.
  static Result<ColumnQuery> make(DistanceType type, const TypePtr& column, const Array& key);

  DistanceType distance_type() const { return type_; }

  // Writes one distance per row, also for nulls; `distances` must have room for all rows. Returns which rows have a
  // distance: those that are not null and, for lists, have a vector that is not null.
  Bitmap distances(const Array& column, float* distances) const;

 private:
  float distance_to_list(const Array& list, size_t begin, size_t count) const;

  ColumnQuery() = default;

  DistanceType type_ = DistanceType::L2;
  std::vector<QueryVector> vectors_;
};

}  // namespace tamber
