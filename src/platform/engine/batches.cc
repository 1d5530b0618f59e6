#include "platform/engine/batches.h"

#include <fmt/format.h>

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
        return BatchWork([batch = (*batches)[at++]]() -> Result<RecordBatch> { return batch; });
      }
      std::shared_ptr<const std::vector<RecordBatch>> batches;
      size_t at = 0;
    };
    return std::make_unique<Tasks>(batches_);
  }

 private:
  ArrowSchemaPtr schema_;
  std::shared_ptr<const std::vector<RecordBatch>> batches_;
};

}  // namespace

PlanNodePtr rows_in_memory(ArrowSchemaPtr schema, std::vector<RecordBatch> batches) {
  return std::make_shared<const Batches>(std::move(schema), std::move(batches));
}

}  // namespace tamber::platform
