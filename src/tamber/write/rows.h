// Rows on their way into a table: a stream of record batches.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// Batches and vectors of them convert to it, a schema alone does, and so does the stream that a search returns. Read
// once; moves only.
class Rows {
 public:
  Rows(BatchStreamPtr stream) : stream_(std::move(stream)) {}
  Rows(ArrowSchemaPtr schema, std::vector<RecordBatch> batches = {})
      : Rows(stream_of(std::move(schema), std::move(batches))) {}
  // At least one: their schema is that of the first. Braces, since the schema must be read before the batches move.
  Rows(std::vector<RecordBatch> batches)
      : Rows{batches.empty() ? platform::schema({}) : batches[0].schema, std::move(batches)} {}
  Rows(RecordBatch batch) : Rows(std::vector{std::move(batch)}) {}

  const ArrowSchemaPtr& schema() const { return stream_->schema(); }
  BatchStream& stream() { return *stream_; }

 private:
  BatchStreamPtr stream_;
};

}  // namespace tamber
