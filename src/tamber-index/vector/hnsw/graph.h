// HNSW (hierarchical navigable small world): a graph over the vectors of a partition that links near ones, so that a
// search walks to the nearest instead of comparing all. The upper levels have few vectors and long links.
#pragma once

#include <functional>

#include "tamber-index/vector/params.h"
#include "tamber-index/vector/quantizer.h"

namespace tamber {

// A graph as stored in a file: one row per vector and level, with its neighbours and their distances, and a JSON object
// that says which rows belong to which level.
struct StoredGraph {
  RecordBatch rows;
  std::string description;
};
const ArrowSchemaPtr& graph_schema();

// The parsed JSON object.
struct GraphDescription {
  uint32_t entry = 0;  // entry point of every search
  GraphParams params = {};
  std::vector<uint64_t> level_offsets = {};  // first row of each level, and the end
};
Result<GraphDescription> parse_graph_description(std::string_view text);

struct ScoredVector {
  uint32_t position;
  float distance;
};

// Builds the graph of a partition, on all cores. The partition must not be empty.
Result<StoredGraph> build_graph(const Quantizer& quantizer, const Codes& codes, const GraphParams& params);

// A graph that is searched in its stored form, without conversion. Immutable; any thread may use it.
class Graph {
 public:
  // Validates everything that a search relies on. `count`: the number of vectors.
  static Result<Graph> open(StoredGraph stored, uint32_t count);

  // Approximate nearest-neighbour search. Returns up to `width` (ef_search) vectors, nearest first. Vectors that are
  // not allowed are still used to navigate, but not returned.
  std::vector<ScoredVector> search(const Scorer& scorer, const Codes& codes, size_t width,
                                   const std::function<bool(uint32_t)>& allowed) const;

  size_t memory() const { return memory_; }

 private:
  // Part of the stored rows. Level 0 has all vectors in order; on other levels, vectors are found by binary search over
  // their ids.
  struct Level {
    std::span<const uint32_t> ids;
    std::span<const int32_t> offsets;
  };
  std::span<const uint32_t> neighbours(size_t level, uint32_t vector) const;

  RecordBatch rows_;
  std::vector<Level> levels_;
  std::span<const uint32_t> neighbours_;
  uint32_t count_ = 0;
  uint32_t entry_ = 0;
  size_t memory_ = 0;
};

}  // namespace tamber
