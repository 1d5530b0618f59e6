// File format of vector indexes. "auxiliary.idx" has the codes (quantized vectors) and row ids, partition after
// partition; "index.idx" has the centroids, and the HNSW graphs if there are any.
#pragma once

#include <functional>
#include <numeric>

#include "tamber-index/folder.h"
#include "tamber-index/vector/hnsw/graph.h"
#include "tamber-index/vector/params.h"
#include "tamber-index/vector/quantizer.h"

namespace tamber {

// The trained model: centroids and quantizer. A value, cheap to copy.
struct VectorModel {
  VectorParams params = {};
  ArrayPtr centroids = {};                           // one per partition; queries must have their item type
  std::shared_ptr<const Centroids> partitions = {};  // the same, in a layout for fast comparison
  QuantizerPtr quantizer = {};
  std::string label = {};  // first layout only: the names of table and column

  const TypePtr& item() const { return centroids->type->item()->type; }
  size_t dimension() const { return centroids->type->size; }

  // The quantizer must be set afterwards.
  static Result<VectorModel> make(const VectorParams& params, ArrayPtr centroids);
};

// The index type as users see it, such as "IVF_PQ".
std::string_view type_name(const VectorParams& params);

// One partition as it was stored.
struct StoredPartition {
  Buffer row_ids = {};                    // 64 bits each
  Buffer codes = {};                      // as the quantizer wrote them, row by row
  std::optional<StoredGraph> graph = {};  // only in HNSW indexes
  size_t size() const { return row_ids.size() / sizeof(uint64_t); }
};

// Writes an index, partition by partition, in the layout that its parameters ask for. The files are invisible until
// finish().
class VectorWriter {
 public:
  static Result<std::unique_ptr<VectorWriter>> create(const IndexFolder& folder, const VectorModel& model);
  virtual ~VectorWriter() = default;

  // Builds the HNSW graph of the partition if the index needs one and the partition has none.
  Result<> add(StoredPartition partition);
  virtual Result<> finish(std::optional<double> loss) = 0;

 protected:
  explicit VectorWriter(VectorModel model) : model_(std::move(model)) {}
  // `partition` may be empty.
  virtual Result<> write(const StoredPartition& partition) = 0;

  VectorModel model_;
  uint32_t partitions_ = 0;  // number of partitions added
};

// An index on disk. A value; any thread may read it.
struct VectorFiles {
  VectorModel model = {};
  std::optional<double> loss = {};
  std::vector<uint32_t> lengths = {};  // number of rows in each partition
  std::function<Result<StoredPartition>(size_t partition)> read = {};
  std::string graph = {};  // description of the first graph; empty without graphs

  static Result<VectorFiles> open(const IndexFolder& folder);
  uint64_t num_rows() const { return std::accumulate(lengths.begin(), lengths.end(), uint64_t(0)); }
};

}  // namespace tamber
