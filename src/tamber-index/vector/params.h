// Parameters of vector indexes.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>

#include "platform/engine/plan.h"
#include "tamber-linalg/distance.h"

namespace tamber {

// HNSW parameters: each partition has a graph.
struct GraphParams {
  uint16_t max_level = 7;          // number of levels
  uint32_t m = 20;                 // links per vector on each level; twice as many on the lowest
  uint32_t ef_construction = 150;  // number of candidates when a vector is linked
};

// IVF: vectors are partitioned by their nearest centroid, and a search reads only the partitions nearest to the query.
// Vectors are stored flat, product-quantized or scalar-quantized.
struct VectorParams {
  enum class Codes : uint8_t { Flat, Product, Scalar };

  DistanceType distance = DistanceType::L2;
  Codes codes = Codes::Product;
  std::optional<GraphParams> graph = {};
  uint32_t partitions = 256;
  uint32_t sub_vectors = 16;          // PQ: how many parts a vector is split into, each with its own code
  uint32_t bits = 8;                  // PQ: bits per code, 4 or 8
  uint32_t iterations = 50;           // k-means: most iterations for the centroids
  uint32_t codebook_iterations = 50;  // PQ: the same for the codebook
  uint32_t sample_rate = 256;         // training vectors per centroid
  // Pre-trained centroids and codebook, as fixed-size lists with the column's item type. Null: trained on a sample.
  ArrayPtr centroids = {};  // one per partition
  bool retrain = false;     // trains all the same, with these centroids as the start of k-means
  ArrayPtr codebook = {};   // PQ: all codewords of the first part, then those of the second …
  // Precomputed partitions, by row id, which override the nearest centroid. Rows that are missing here are left out.
  std::shared_ptr<const std::unordered_map<uint64_t, uint32_t>> precomputed_partitions = {};
  // Precomputed codes, made elsewhere with these centroids and this codebook: they are indexed instead of the column's
  // vectors. In any order, with the columns "_rowid" (UInt64), "__ivf_part_id" (UInt32) and the codes, which PQ calls
  // "__pq_code" and stores as lists of UInt8.
  PlanNodePtr precomputed_codes = {};
  bool older_files = false;  // uses the legacy file layout
};

}  // namespace tamber
