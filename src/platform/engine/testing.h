// A source of rows for tests of query plans.
#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// Batches in memory, which several threads may work on like those of a scan.
class Batches final : public PlanNode {
 public:
  explicit Batches(std::vector<RecordBatch> batches) : batches_(std::move(batches)) {}
  std::string describe() const override { return "Batches"; }
  const ArrowSchemaPtr& schema() const override { return batches_[0].schema; }
  std::span<const PlanNodePtr> inputs() const override { return {}; }
  Result<BatchStreamPtr> execute(const TaskContext&) const override { return stream_of(schema(), batches_); }
  Result<BatchTasksPtr> tasks(const TaskContext&) const override {
    struct Tasks final : BatchTasks {
      explicit Tasks(std::vector<RecordBatch> batches) : batches(std::move(batches)) {}
      Result<std::optional<BatchWork>> next() override {
        if (at == batches.size()) return std::nullopt;
        return BatchWork([batch = batches[at++]]() -> Result<RecordBatch> { return batch; });
      }
      std::vector<RecordBatch> batches;
      size_t at = 0;
    };
    return std::make_unique<Tasks>(batches_);
  }

 private:
  std::vector<RecordBatch> batches_;
};

}  // namespace tamber::platform
