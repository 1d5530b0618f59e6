// Product quantization (PQ): a vector is cut into parts, and each part replaced by the number of the word that is most
// like it.
#pragma once

#include "tamber-index/vector/quantizer.h"
#include "tamber-linalg/distance.h"
#include "tamber-linalg/kmeans.h"

namespace tamber {

struct ProductParams {
  uint32_t parts = 16;  // divides the dimension
  uint32_t bits = 8;    // of the number of a word: 4 or 8
};

// The words of all parts, learned from vectors: 2^bits for the first part, then those of the second … `vectors` are
// singles, without the middle of their partition where an index takes it away. `empty` is that of the worst part.
Result<KMeans> train_words(std::span<const float> vectors, size_t dimension, const ProductParams& params,
                           size_t max_iterations = 50);

// Distances are those of the words. L2 and cosine encode what is left of a vector without the middle of its partition,
// and need `partitions`; dot encodes the vector itself. Every index by cosine has vectors of length 1. Fails for a
// codebook that does not fit.
Result<QuantizerPtr> product_quantizer(DistanceType type, const TypePtr& item, size_t dimension,
                                       const ProductParams& params, ArrayPtr words,
                                       std::shared_ptr<const Centroids> partitions);

// Subtracts from each vector the middle of its partition.
void subtract_middles(const float* vectors, size_t count, const uint32_t* partitions, const Centroids& middles,
                      float* rest);

}  // namespace tamber
