// Product quantization (PQ): splits a vector into parts, and replaces each part by the number of the nearest codeword
// in that part's codebook.
#pragma once

#include "tamber-index/vector/quantizer.h"
#include "tamber-linalg/distance.h"
#include "tamber-linalg/kmeans.h"

namespace tamber {

struct ProductParams {
  uint32_t parts = 16;  // divides the dimension
  uint32_t bits = 8;    // per codeword number: 4 or 8
};

// Trains the codebook: 2^bits codewords for the first part, then those of the second … `vectors` are float32: residuals
// for L2 and cosine, the vectors themselves for dot. `empty` is the greatest of all parts.
Result<KMeans> train_codebook(std::span<const float> vectors, size_t dimension, const ProductParams& params,
                              size_t max_iterations = 50);

// Distances are asymmetric (ADC): the exact query against the codewords. L2 and cosine encode residuals, the difference
// of a vector and the centroid of its partition, and need `partitions`; dot encodes the vector itself. Cosine indexes
// store vectors of length 1. Fails if the codebook doesn't fit.
Result<QuantizerPtr> product_quantizer(DistanceType type, const TypePtr& item, size_t dimension,
                                       const ProductParams& params, ArrayPtr codebook,
                                       std::shared_ptr<const Centroids> partitions);

// Computes residuals: subtracts from each vector the centroid of its partition.
void subtract_centroids(const float* vectors, size_t count, const uint32_t* partitions, const Centroids& centroids,
                        float* residuals);

}  // namespace tamber
