// K-means clustering (Lloyd's algorithm), which trains the centroids of IVF partitions and PQ codebooks.
#pragma once

#include "platform/base/error.h"
#include "tamber-linalg/centroids.h"

namespace tamber {

struct KMeansOptions {
  size_t clusters;
  size_t max_iterations = 50;
  std::span<const float> start = {};  // initial centroids; empty: vectors drawn at random
};

struct KMeans {
  std::vector<float> centroids;
  double loss;       // sum of all distances in the last iteration
  size_t empty = 0;  // the most empty clusters in any iteration
};

// Iterates until the loss hardly changes. Uses all cores. Empty clusters take over half of a large one.
Result<KMeans> train_kmeans(std::span<const float> vectors, size_t dimension, const KMeansOptions& options);

// Logs a warning if more than a tenth of the clusters were empty, and returns whether it did.
bool warn_of_empty_clusters(size_t empty, size_t clusters);

}  // namespace tamber
