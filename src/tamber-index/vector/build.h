// Building vector indexes: assigns vectors to partitions and quantizes them.
#pragma once

#include "tamber-index/index.h"
#include "tamber-index/vector/files.h"

namespace tamber {

// The quantized vectors of all rows, sorted by partition; read them partition by partition, from the first to the last.
// Rows whose vector is null or has a NaN or infinity are left out.
class EncodedRows {
 public:
  static Result<EncodedRows> begin(const VectorModel& model, const PlanNodePtr& rows, const TaskContext& context);

  // Appends the rows of the next partition.
  Result<> next(std::vector<uint64_t>& row_ids, std::vector<uint8_t>& codes);
  double loss() const { return loss_; }  // sum of the distances of all vectors so far to their centroids

 private:
  EncodedRows() = default;

  BatchStreamPtr stream_;
  RecordBatch batch_;
  size_t at_ = 0;
  uint32_t partition_ = 0;
  double loss_ = 0;
};

}  // namespace tamber
