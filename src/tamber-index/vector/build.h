// Vectors on their way into a vector index.
#pragma once

#include "tamber-index/index.h"
#include "tamber-index/vector/files.h"

namespace tamber {

// The codes of rows, ordered by their partition, which is asked for from the first to the last. Rows whose vectors are
// null, or hold a value that is not finite, are left out.
class EncodedRows {
 public:
  static Result<EncodedRows> begin(const VectorModel& model, const PlanNodePtr& rows, const TaskContext& context);

  // Appends those of the next partition.
  Result<> next(std::vector<uint64_t>& row_ids, std::vector<uint8_t>& codes);
  double loss() const { return loss_; }  // the distances of all vectors so far to their centroids

 private:
  EncodedRows() = default;

  BatchStreamPtr stream_;
  RecordBatch batch_;
  size_t at_ = 0;
  uint32_t partition_ = 0;
  double loss_ = 0;
};

}  // namespace tamber
