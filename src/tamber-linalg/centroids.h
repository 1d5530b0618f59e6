// Nearest-centroid assignment: compares many vectors with many centroids as a blocked matrix product.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tamber {

// Vectors in a layout that is fast to compare with many others. Distances are squared L2 distances. Immutable; any
// thread may use it.
class Centroids {
 public:
  static constexpr uint32_t kNone = UINT32_MAX;

  // `values`: the vectors, one after the other.
  Centroids(std::span<const float> values, size_t dimension);

  size_t count() const { return count_; }
  size_t dimension() const { return dimension_; }
  const float* operator[](size_t i) const { return values_.data() + i * dimension_; }

  // Finds the nearest centroid of each vector and its distance; of several equally near ones the first. `stride` is the
  // number of floats from one vector to the next. Distances are finite: a sum over them stays useful when a square
  // overflows. Gives kNone and 0 for a vector with a NaN or infinity. Runs on the calling thread.
  void nearest(const float* vectors, size_t count, size_t stride, uint32_t* which, float* distances) const;

  // The distance of a vector to one centroid.
  float distance(const float* vector, size_t which) const;
  // The dot products of a vector with all centroids.
  void products(const float* vector, float* products) const;
  // The distances of a vector to all centroids.
  void distances(const float* vector, float* distances) const;

 private:
  void rerank(const float* vector, const float* scores, uint32_t& which, float& distance) const;
  // For each centroid, folds the items of both vectors with `add`, one after the other.
  template <class Add>
  void sum_items(const float* vector, float* to, Add add) const;

  size_t count_, dimension_, padded_;
  std::vector<float> values_;
  std::vector<float> panels_;  // 16 centroids side by side, item by item
  std::vector<float> norms_;   // half of each squared length; infinite for the padding of the last panel
  float longest_ = 0;          // maximum of `norms_`
};

}  // namespace tamber
