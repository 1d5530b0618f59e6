// What a vector index is made of.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>

#include "tamber-linalg/distance.h"

namespace tamber {

// A graph over the vectors of each part (HNSW).
struct GraphParams {
  uint16_t max_level = 7;  // how many levels it has
  uint32_t m = 20;         // links of a vector on each level; twice as many on the lowest
  uint32_t effort = 150;   // vectors kept in sight while links are looked for
};

// The vectors are parted by the centroids that they are nearest to (IVF), and a search looks into the parts that are
// nearest to its query. In each, vectors lie as they are, or product- or scalar-quantized, and may be linked to a
// graph.
struct VectorParams {
  enum class Codes : uint8_t { Flat, Product, Scalar };

  DistanceType distance = DistanceType::L2;
  Codes codes = Codes::Product;
  std::optional<GraphParams> graph = {};
  uint32_t partitions = 256;
  uint32_t sub_vectors = 16;      // Product: how many parts of a vector have a code of their own
  uint32_t bits = 8;              // of each of these codes: 4 or 8
  uint32_t iterations = 50;       // of clustering, at most
  uint32_t word_iterations = 50;  // Product: of clustering the parts
  uint32_t sample_rate = 256;     // vectors that each centroid is learned from
  // Fixed-size lists of what the column's vectors are made of. What is given is not learned.
  ArrayPtr centroids = {};  // one a partition
  ArrayPtr codebook = {};   // Product: all words of the first part, then those of the second …
  // Where each row belongs, by its id, whatever centroid it is nearest to. Rows that are not here are left out.
  std::shared_ptr<const std::unordered_map<uint64_t, uint32_t>> partition_of = {};
  bool older_files = false;  // in the layout of the first versions
};

}  // namespace tamber
