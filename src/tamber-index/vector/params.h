// What a vector index is made of.
#pragma once

#include <cstdint>
#include <optional>

#include "tamber-linalg/distance.h"

namespace tamber {

// The vectors are parted by the centroids that they are nearest to (IVF), and a search looks into the parts that are
// nearest to its query. In each, vectors lie as they are, or product- or scalar-quantized.
struct VectorParams {
  enum class Codes : uint8_t { Flat, Product, Scalar };

  DistanceType distance = DistanceType::L2;
  Codes codes = Codes::Product;
  uint32_t partitions = 256;
  uint32_t sub_vectors = 16;   // Product: how many parts of a vector have a code of their own
  uint32_t bits = 8;           // of each of these codes: 4 or 8
  uint32_t iterations = 50;    // of clustering, at most
  uint32_t sample_rate = 256;  // vectors that each centroid is learned from
};

}  // namespace tamber
