// Sources and adapters for streams of batches.
#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// Plan node for rows that are in memory already.
PlanNodePtr rows_in_memory(ArrowSchemaPtr schema, std::vector<RecordBatch> batches);

// Reads a stream by number of rows, whatever the size of its batches.
class RowReader {
 public:
  explicit RowReader(BatchStream& rows) : rows_(rows) {}
  // The next `count` rows, fewer where the stream ends.
  Result<RecordBatch> read(size_t count);
  // Whether the stream has ended. If not, its next batch is lost: only use this to check for surplus rows.
  Result<bool> at_end();

 private:
  BatchStream& rows_;
  RecordBatch rest_;
};

// Rebatches a stream: the same rows in batches of exactly `batch_size` rows, except the last.
BatchStreamPtr rebatch(BatchStreamPtr rows, size_t batch_size);

}  // namespace tamber::platform
