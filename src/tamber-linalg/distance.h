// Distance functions of vectors (SIMD kernels): L2, cosine, dot product and Hamming.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// The distance metric. Smaller is nearer; all distances are float32. The numbers and names are stored in files.
enum class DistanceType : uint8_t {
  L2 = 0,       // squared L2 distance, without the root
  Cosine = 1,   // 1 minus the cosine of the angle; NaN for a vector of zeros
  Dot = 2,      // 1 minus the dot product
  Hamming = 3,  // the number of different bits, for vectors of bytes
};
std::string_view to_text(DistanceType type);
// Ignores case. "euclidean" means L2.
Result<DistanceType> parse_distance_type(std::string_view text);

// The order of floating-point additions, which decides the last bits of a distance. `Rows`: as for the rows of a
// matrix, with a shorter order for Float32 and Int8 vectors of 8 or 16 items. `Pairs`: as for single pairs of vectors.
// `Fast`: any order, for callers that only rank vectors.
enum class SummationOrder : uint8_t { Rows, Pairs, Fast };

// A query vector that is compared with many others. A value, cheap to copy; any number of threads may use it at once.
// The order of additions is fixed for each type and dimension, so the same vectors give the same bits on every machine.
class QueryVector {
 public:
  // `values`: the vector's items, of type Float16, Float32, Float64 or Int8, or UInt8 for Hamming. Fails for other
  // combinations, and for a vector without items.
  static Result<QueryVector> make(DistanceType type, const Array& values, SummationOrder sums = SummationOrder::Rows);

  // A query for another vector of the same type, dimension and metric. Float32 and Float64 items are not copied:
  // `vector` must outlive the result.
  QueryVector for_vector(const void* vector) const;

  // Writes the distances of `count` vectors, which lie one after the other and have the query's type and dimension.
  // Allocates nothing; limited by memory bandwidth.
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

  Buffer values_;  // converted to the type used for the calculation
  size_t dimension_ = 0;
  size_t vector_bytes_ = 0;
  float norm_ = 0;  // for Cosine
  Compare compare_ = nullptr;
  void (*prepare_)(QueryVector& query, Buffer values) = nullptr;
};

}  // namespace tamber
