// HNSW: a graph over the vectors of a partition in which near ones are linked, so that a search walks to the nearest
// instead of comparing all. Its upper levels have few vectors and long ways.
#pragma once

#include <functional>

#include "tamber-index/vector/params.h"
#include "tamber-index/vector/quantizer.h"

namespace tamber {

// A graph as a file keeps it: a row for each vector on each level with its neighbours and their distances, and a JSON
// object that says which rows are which level's.
struct StoredGraph {
  RecordBatch rows;
  std::string description;
};
const ArrowSchemaPtr& graph_schema();

// The object, read.
struct GraphDescription {
  uint32_t entry = 0;  // where every search begins
  GraphParams params = {};
  std::vector<uint64_t> level_offsets = {};  // the first row of each level, and the end
};
Result<GraphDescription> parse_graph_description(std::string_view text);

struct ScoredVector {
  uint32_t position;
  float distance;
};

// Links the vectors of a partition, on all cores. There is at least one.
Result<StoredGraph> build_graph(const Quantizer& quantizer, const Codes& codes, const GraphParams& params);

// A graph that is searched where it was read to. Immutable; any thread may use it.
class Graph {
 public:
  // Checks everything that a search relies on, `count` being the number of vectors.
  static Result<Graph> open(StoredGraph stored, uint32_t count);

  // Nearly the nearest vectors, the nearest first, `width` of them if there are so many. Those that are not allowed
  // show the way but are not among them.
  std::vector<ScoredVector> search(const Scorer& scorer, const Codes& codes, size_t width,
                                   const std::function<bool(uint32_t)>& allowed) const;

  size_t memory() const { return memory_; }

 private:
  // Part of the stored rows. Those of level 0 are the vectors in their order, others are found by their ascending ids.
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
