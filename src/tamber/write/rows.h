// The rows that a write takes: batches in memory, or a stream of batches.
#pragma once

#include "platform/engine/plan.h"

namespace tamber {

// Batches and vectors of them convert to it, a schema alone does (no rows), and so does the stream that a search
// returns. Moves only. One thread at a time.
class Rows {
 public:
  template <std::derived_from<BatchStream> Stream>
  Rows(std::unique_ptr<Stream> stream) : schema_(stream ? stream->schema() : nullptr), stream_(std::move(stream)) {}
  Rows(ArrowSchemaPtr schema, std::vector<RecordBatch> batches = {})
      : schema_(std::move(schema)), batches_(std::move(batches)) {}
  // At least one: their schema is that of the first. Braces, since the schema must be read before the batches move.
  Rows(std::vector<RecordBatch> batches)
      : Rows{batches.empty() ? platform::schema({}) : batches[0].schema, std::move(batches)} {}
  Rows(RecordBatch batch) : Rows(std::vector{std::move(batch)}) {}
  // Batches that were validated before, which checked() lets through.
  static Rows trusted(ArrowSchemaPtr schema, std::vector<RecordBatch> batches) {
    Rows rows(std::move(schema), std::move(batches));
    rows.trusted_ = true;
    return rows;
  }

  const ArrowSchemaPtr& schema() const { return schema_; }

  // All rows from the first on. Batches can be read any number of times, a stream only once unless keep() was called.
  Result<BatchStreamPtr> read();

  // For writes that read the rows several times: what a stream brings is kept in memory, up to the limit of the
  // context, then in a temporary file. The first reader must read to the end before the next one begins.
  void keep(TaskContext context);

  // Validates rows that a program made: batches now, those of a stream as they are read. What the stream throws becomes
  // an error.
  static Result<Rows> checked(Rows rows);

  // The batches, if all are in memory now; else null.
  const std::vector<RecordBatch>* in_memory() const;

 private:
  class Kept;

  ArrowSchemaPtr schema_;
  std::vector<RecordBatch> batches_;
  BatchStreamPtr stream_;                // null once it is read
  std::shared_ptr<Kept> kept_;           // what the stream brings, after keep()
  bool is_stream_ = stream_ != nullptr;  // otherwise the rows are in batches_
  bool trusted_ = false;
};

}  // namespace tamber
