// K-means clustering.
#pragma once

#include "platform/base/error.h"
#include "tamber-linalg/centroids.h"

namespace tamber {

struct KMeansOptions {
  size_t clusters;
  size_t max_iterations = 50;
};

struct KMeans {
  std::vector<float> centroids;
  double loss;  // the sum of all distances in the last round
};

// Begins with vectors drawn at random and moves them to the middle of the vectors that they are nearest to, until the
// sum of all distances hardly changes. Uses all cores. Clusters that nothing is near to take half of a large one.
Result<KMeans> train_kmeans(std::span<const float> vectors, size_t dimension, const KMeansOptions& options);

}  // namespace tamber
