/*
 * Serves batches held in memory as a plan node, either as one stream or as one task per batch, and
 * recuts streams to a chosen number of rows. Recutting goes through RowReader, which keeps the
 * unread tail of a batch between calls, so nothing else may read the same stream meanwhile.
 */
#include "platform/engine/batches.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"

namespace tamber::platform {
namespace {

class Batches final : public PlanNode {
 public:
  Batches(ArrowSchemaPtr schema, std::vector<RecordBatch> batches)
      : schema_(std::move(schema)), batches_(std::make_shared<const std::vector<RecordBatch>>(std::move(batches))) {}
  std::string describe() const override { return fmt::format("Memory: batches={}", batches_->size()); }
  const ArrowSchemaPtr& schema() const override { return schema_; }
  std::span<const PlanNodePtr> inputs() const override { return {}; }
  Result<BatchStreamPtr> execute(const TaskContext&) const override { return stream_of(schema_, *batches_); }
  Result<BatchTasksPtr> tasks(const TaskContext&) const override {
    struct Tasks final : BatchTasks {
      explicit Tasks(std::shared_ptr<const std::vector<RecordBatch>> batches) : batches(std::move(batches)) {}
      Result<std::optional<BatchWork>> next() override {
        if (at == batches->size()) return std::nullopt;
        // The work captures its own batch, so it still runs after `at` has moved on.
        return BatchWork([batch = (*batches)[at++]]() -> Result<RecordBatch> { return batch; });
      }
      // Shared with the node, so the batches stay alive as long as the tasks do.
      std::shared_ptr<const std::vector<RecordBatch>> batches;
      size_t at = 0;
    };
    return std::make_unique<Tasks>(batches_);
  }

 private:
  ArrowSchemaPtr schema_;
  std::shared_ptr<const std::vector<RecordBatch>> batches_;
};

class RebatchStream final : public BatchStream {
 public:
  RebatchStream(BatchStreamPtr rows, size_t batch_size)
      : rows_(std::move(rows)), reader_(*rows_), batch_size_(batch_size) {}
  const ArrowSchemaPtr& schema() const override { return rows_->schema(); }
  Result<std::optional<RecordBatch>> next() override {
    RecordBatch batch = TRY(reader_.read(batch_size_));
    if (batch.num_rows == 0) return std::nullopt;
    return batch;
  }

 private:
  // Must stay ahead of reader_, which is initialized from the stream that this pointer owns.
  BatchStreamPtr rows_;
  RowReader reader_;
  size_t batch_size_;
};

}  // namespace

PlanNodePtr rows_in_memory(ArrowSchemaPtr schema, std::vector<RecordBatch> batches) {
  return std::make_shared<const Batches>(std::move(schema), std::move(batches));
}

Result<RecordBatch> RowReader::read(size_t count) {
  std::vector<RecordBatch> parts;
  while (count > 0) {
    if (rest_.num_rows == 0) {
      auto next = TRY(rows_.next());
      if (!next) break;
      rest_ = *std::move(next);
    }
    // With batches of 5 rows and a count of 7, this takes 5, then 2, and leaves 3 in rest_ for the
    // next call.
    size_t taken = std::min(count, rest_.num_rows);
    parts.push_back(rest_.slice(0, taken));
    rest_ = rest_.slice(taken, rest_.num_rows - taken);
    count -= taken;
  }
  // The schema is passed along because there may be no parts at all once the stream has ended.
  return concat(rows_.schema(), parts);
}

Result<bool> RowReader::at_end() { return rest_.num_rows == 0 && !TRY(rows_.next()); }

BatchStreamPtr rebatch(BatchStreamPtr rows, size_t batch_size) {
  return std::make_unique<RebatchStream>(std::move(rows), batch_size);
}

}  // namespace tamber::platform
