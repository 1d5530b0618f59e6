// The two files of a vector index. "auxiliary.idx" has the codes and the row ids, partition after partition;
// "index.idx" the centroids, and what lies above the codes: nothing but for graphs.
#pragma once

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

// Writes an index, partition after partition. Nobody sees the files before finish().
class VectorWriter {
 public:
  static Result<VectorWriter> create(const IndexFolder& folder, const VectorModel& model);
  // Links the vectors where the index has graphs, unless they are linked.
  Result<> add(StoredPartition partition);
  Result<> finish(std::optional<double> loss);

 private:
  VectorWriter(VectorModel model, FileWriter codes, FileWriter index)
      : model_(std::move(model)), codes_(std::move(codes)), index_(std::move(index)) {}

  VectorModel model_;
  FileWriter codes_, index_;
  std::vector<uint32_t> lengths_, graph_lengths_;
  std::vector<std::string> graphs_;  // what describes them
};

// An index on disk. Any thread may read.
class VectorReader {
 public:
  static Result<VectorReader> open(const IndexFolder& folder);

  const VectorModel& model() const { return model_; }
  std::optional<double> loss() const { return loss_; }
  uint64_t num_rows() const { return codes_.file.num_rows(); }
  uint32_t size(size_t partition) const { return codes_.lengths[partition]; }
  Result<StoredPartition> read(size_t partition) const;

 private:
  // The rows of each partition in one of the files.
  struct Rows {
    FileReader file;
    FileProjection columns;
    std::vector<uint64_t> offsets;
    std::vector<uint32_t> lengths;

    static Result<Rows> open(FileReader file, size_t partitions);
    Result<RecordBatch> read(size_t partition) const;
  };
  VectorReader(VectorModel model, Rows codes) : model_(std::move(model)), codes_(std::move(codes)) {}

  VectorModel model_;
  Rows codes_;
  std::optional<Rows> graph_rows_;
  std::vector<std::string> graphs_;
  std::optional<double> loss_;
};

}  // namespace tamber
