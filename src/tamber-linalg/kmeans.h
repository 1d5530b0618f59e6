// K-means clustering (Lloyd's algorithm), which trains the centroids of IVF partitions and PQ codebooks.
#pragma once

#include "platform/base/error.h"
#include "tamber-linalg/centroids.h"

namespace tamber {

struct KMeansOptions {
  size_t clusters;
  size_t max_iterations = 50;
  std::span<const float> start = {};  // the centroids to begin with; vectors drawn at random when empty
};

struct KMeans {
  std::vector<float> centroids;
  double loss;       // the sum of all distances in the last round
  size_t empty = 0;  // the most clusters that nothing was near to in a round
};

// Moves centroids to the middle of the vectors that they are nearest to, until the sum of all distances hardly changes.
// Uses all cores. Clusters that nothing is near to take half of a large one.
Result<KMeans> train_kmeans(std::span<const float> vectors, size_t dimension, const KMeansOptions& options);

// Says in the log that more than a tenth of the clusters were empty, if so.
bool warn_of_empty_clusters(size_t empty, size_t clusters);

}  // namespace tamber
