// Rows in batches, and batches of other sizes.
#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// A source of rows that are in memory already.
PlanNodePtr rows_in_memory(ArrowSchemaPtr schema, std::vector<RecordBatch> batches);

// Takes the rows of a stream as they are wanted, however its batches are cut.
class RowReader {
 public:
  explicit RowReader(BatchStream& rows) : rows_(rows) {}
  // The next `count` rows, fewer where the stream ends.
  Result<RecordBatch> read(size_t count);
  // Whether nothing comes any more, not even a batch without rows.
  Result<bool> at_end();

 private:
  BatchStream& rows_;
  RecordBatch rest_;
};

// The same rows in batches of exactly so many, but for the last.
BatchStreamPtr cut_anew(BatchStreamPtr rows, size_t batch_size);

}  // namespace tamber::platform
