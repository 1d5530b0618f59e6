// The two files of a vector index. "auxiliary.idx" has the codes and the row ids, partition after partition;
// "index.idx" the centroids, and what lies above the codes: nothing but for graphs.
#pragma once

#include "tamber-index/folder.h"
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
std::string_view type_name(VectorParams::Codes codes);

// One partition as it was stored.
struct StoredPartition {
  Buffer row_ids = {};  // 64 bits each
  Buffer codes = {};    // as the quantizer wrote them, row by row
  size_t size() const { return row_ids.size() / sizeof(uint64_t); }
};

// Writes an index, partition after partition. Nobody sees the files before finish().
class VectorWriter {
 public:
  static Result<VectorWriter> create(const IndexFolder& folder, const VectorModel& model);
  Result<> add(const StoredPartition& partition);
  Result<> finish(std::optional<double> loss);

 private:
  VectorWriter(VectorModel model, FileWriter codes, FileWriter index)
      : model_(std::move(model)), codes_(std::move(codes)), index_(std::move(index)) {}

  VectorModel model_;
  FileWriter codes_, index_;
  std::vector<uint32_t> lengths_;
};

// An index on disk. Any thread may read.
class VectorReader {
 public:
  static Result<VectorReader> open(const IndexFolder& folder);

  const VectorModel& model() const { return model_; }
  std::optional<double> loss() const { return loss_; }
  uint64_t num_rows() const { return file_.num_rows(); }
  uint32_t size(size_t partition) const { return lengths_[partition]; }
  Result<StoredPartition> read(size_t partition) const;

 private:
  VectorReader(VectorModel model, FileReader file, FileProjection columns)
      : model_(std::move(model)), file_(std::move(file)), columns_(std::move(columns)) {}

  VectorModel model_;
  FileReader file_;
  FileProjection columns_;
  std::vector<uint64_t> offsets_;
  std::vector<uint32_t> lengths_;
  std::optional<double> loss_;
};

}  // namespace tamber
