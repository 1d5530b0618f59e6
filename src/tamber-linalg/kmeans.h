// K-means clustering.
#pragma once

#include "platform/base/error.h"
#include "tamber-linalg/nearest.h"

namespace tamber {

struct KMeansOptions {
  size_t clusters;
  bool by_dot = false;                // compare by dot product, not by squared difference
  std::span<const float> start = {};  // centroids to begin with; vectors drawn at random when there are none
  size_t max_iterations = 50;
};

struct KMeans {
  std::vector<float> centroids;
  double loss;  // the sum of all distances in the last round
};

// Moves centroids to the middle of the vectors that they are nearest to, until the sum of all distances hardly changes.
// Uses all cores. Clusters that nothing is near to take half of a large one.
Result<KMeans> train_kmeans(std::span<const float> vectors, size_t dimension, const KMeansOptions& options);

}  // namespace tamber
