// How far vectors are from each other.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// What "far" means. A smaller distance is nearer, and all are single-precision floats. Numbers and texts are stored.
enum class DistanceType : uint8_t {
  L2 = 0,       // the sum of the squared differences, without a root
  Cosine = 1,   // 1 minus the cosine of the angle; NaN for a vector of zeros
  Dot = 2,      // 1 minus the dot product
  Hamming = 3,  // how many bits differ, for vectors of bytes
};
std::string_view to_text(DistanceType type);
// In any case; "euclidean" is L2.
Result<DistanceType> parse_distance_type(std::string_view text);

// Which sums a distance is made of, on which its last bits depend. Vectors of 8 or 16 singles have shorter ones when
// they are compared as the rows of a matrix. `Fast` is for those who only need to know what is nearer.
enum class Sums : uint8_t { Rows, Pairs, Fast };

// A vector that many others are compared with: a value, cheap to copy, and any number of threads may use it at once.
// The order of additions is fixed for each type and dimension, so the same vectors give the same bits everywhere.
class QueryVector {
 public:
  // `values` are the vector's items: Float16, Float32, Float64 or Int8, or UInt8 for Hamming. Fails for other pairs,
  // and for a vector without items.
  static Result<QueryVector> make(DistanceType type, const Array& values, Sums sums = Sums::Rows);

  // The same for another vector of this type and dimension. Those of Float32 and Float64 are not copied: it must stay.
  QueryVector of_same_kind(const void* vector) const;

  // Writes the distance of each of `count` vectors, which lie one after the other and have this one's type and
  // dimension. Allocates nothing, and is as fast as memory.
  void distances(const void* vectors, size_t count, float* distances) const {
    compare_(values_.data(), dimension_, norm_, vectors, count, distances);
  }

  size_t dimension() const { return dimension_; }
  size_t vector_bytes() const { return vector_bytes_; }

 private:
  using Compare = void (*)(const void* query, size_t dimension, float norm, const void* vectors, size_t count,
                           float* distances);
  struct Kernels;

  QueryVector() = default;

  Buffer values_;  // widened to the type that is computed with
  size_t dimension_ = 0;
  size_t vector_bytes_ = 0;
  float norm_ = 0;  // for Cosine
  Compare compare_ = nullptr;
  void (*prepare_)(QueryVector& query, Buffer values) = nullptr;
};

}  // namespace tamber
