// The two files of a vector index. "auxiliary.idx" has the codes and the row ids, partition after partition;
// "index.idx" the centroids, and what lies above the codes: nothing but for graphs.
#pragma once

#include <functional>
#include <numeric>

#include "tamber-index/folder.h"
#include "tamber-index/vector/hnsw/graph.h"
#include "tamber-index/vector/params.h"
#include "tamber-index/vector/quantizer.h"

namespace tamber {

// What an index has learned. A value, cheap to copy.
struct VectorModel {
  VectorParams params = {};
  ArrayPtr centroids = {};  // one a partition; their items have the type that queries must have
  std::shared_ptr<const Centroids> partitions = {};  // the same, to be compared with
  QuantizerPtr quantizer = {};
  std::string label = {};  // what a file of the first layout says besides, of which table and column it is

  const TypePtr& item() const { return centroids->type->item()->type; }
  size_t dimension() const { return centroids->type->size; }

  // With the quantizer still missing.
  static Result<VectorModel> make(const VectorParams& params, ArrayPtr centroids);
};

// "IVF_PQ": how users read what an index is made of.
std::string_view type_name(const VectorParams& params);

// One partition as it was stored.
struct StoredPartition {
  Buffer row_ids = {};                    // 64 bits each
  Buffer codes = {};                      // as the quantizer wrote them, row by row
  std::optional<StoredGraph> graph = {};  // where the index has them
  size_t size() const { return row_ids.size() / sizeof(uint64_t); }
};

// Writes an index, partition after partition, in the layout that its parameters ask for. Nobody sees the files before
// finish().
class VectorWriter {
 public:
  static Result<std::unique_ptr<VectorWriter>> create(const IndexFolder& folder, const VectorModel& model);
  virtual ~VectorWriter() = default;

  // Links the vectors where the index has graphs, unless they are linked.
  Result<> add(StoredPartition partition);
  virtual Result<> finish(std::optional<double> loss) = 0;

 protected:
  explicit VectorWriter(VectorModel model) : model_(std::move(model)) {}
  // One that may be empty.
  virtual Result<> write(const StoredPartition& partition) = 0;

  VectorModel model_;
  uint32_t partitions_ = 0;  // so many were added
};

// An index on disk. A value; any thread may read.
struct VectorFiles {
  VectorModel model = {};
  std::optional<double> loss = {};
  std::vector<uint32_t> lengths = {};  // of all partitions
  std::function<Result<StoredPartition>(size_t partition)> read = {};
  std::string graph = {};  // what the first graph says of itself, if there is any

  static Result<VectorFiles> open(const IndexFolder& folder);
  uint64_t num_rows() const { return std::accumulate(lengths.begin(), lengths.end(), uint64_t(0)); }
};

}  // namespace tamber
