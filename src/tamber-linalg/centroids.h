// Many vectors against many: the nearest centroid of each vector, as matrix products in registers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tamber {

// Some vectors, "centroids", laid out to be compared with many others. Distances are squared differences. Immutable;
// any thread may use it.
class Centroids {
 public:
  static constexpr uint32_t kNone = UINT32_MAX;

  // `values` holds whole vectors, one after the other.
  Centroids(std::span<const float> values, size_t dimension);

  size_t count() const { return count_; }
  size_t dimension() const { return dimension_; }
  const float* operator[](size_t i) const { return values_.data() + i * dimension_; }

  // For each of `count` vectors, which begin `stride` floats apart: its nearest centroid, the first of several, and the
  // distance. kNone and 0 for a vector with an item that is no number. Works on the calling thread.
  void nearest(const float* vectors, size_t count, size_t stride, uint32_t* which, float* distances) const;

  // One vector's distance to one of them.
  float distance(const float* vector, size_t which) const;
  // Its products with all of them.
  void products(const float* vector, float* products) const;
  // Its distances to all of them.
  void distances(const float* vector, float* distances) const;

 private:
  void confirm(const float* vector, const float* scores, uint32_t& which, float& distance) const;
  // For each centroid, what `add` makes of its items and those of a vector, one after the other.
  template <class Add>
  void sum_items(const float* vector, float* to, Add add) const;

  size_t count_, dimension_, padded_;
  std::vector<float> values_;
  std::vector<float> panels_;  // 16 centroids side by side, item by item
  std::vector<float> norms_;   // half of each squared length; what fills the last panel is infinitely far
  float longest_ = 0;          // the greatest of them
};

}  // namespace tamber
