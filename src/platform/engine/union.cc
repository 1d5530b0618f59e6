/*
 * Puts the batches of several plan nodes together and keeps duplicate rows. If all inputs offer
 * parallel tasks, these are chained and run in parallel; otherwise a UnionStream reads the inputs
 * one after another. Either way each batch gets the first input's schema, while its columns stay
 * as they are, so the inputs must already agree in their columns.
 */
#include "platform/engine/union.h"

namespace tamber::platform {
namespace {

// For inputs without parallel tasks.
class UnionStream final : public BatchStream {
 public:
  UnionStream(ArrowSchemaPtr schema, std::vector<BatchStreamPtr> inputs)
      : schema_(std::move(schema)), inputs_(std::move(inputs)) {}
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    // at_ moves on only when an input has ended, and its stream is dropped at once rather than
    // with the union.
    for (; at_ < inputs_.size(); inputs_[at_++] = nullptr)
      if (auto batch = TRY(inputs_[at_]->next())) {
        batch->schema = schema_;
        return batch;
      }
    return std::nullopt;
  }

 private:
  ArrowSchemaPtr schema_;
  std::vector<BatchStreamPtr> inputs_;
  size_t at_ = 0;
};

class UnionNode final : public PlanNode {
 public:
  explicit UnionNode(std::vector<PlanNodePtr> inputs) : inputs_(std::move(inputs)) {}
  std::string describe() const override { return "Union"; }
  const ArrowSchemaPtr& schema() const override { return inputs_[0]->schema(); }
  std::span<const PlanNodePtr> inputs() const override { return inputs_; }

  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    if (auto shared = TRY(tasks(context))) return run_parallel(schema(), std::move(shared));
    std::vector<BatchStreamPtr> streams;
    for (const auto& input : inputs_) streams.push_back(TRY(input->execute(context)));
    return std::make_unique<UnionStream>(schema(), std::move(streams));
  }
  Result<BatchTasksPtr> tasks(const TaskContext& context) const override {
    std::vector<BatchTasksPtr> all;
    for (const auto& input : inputs_) {
      auto tasks = TRY(input->tasks(context));
      // A single input without tasks leaves the whole union without them, and execute() then falls
      // back to streams.
      if (!tasks) return nullptr;
      // Captures its own copy of the schema pointer, so the tasks don't refer to this node.
      all.push_back(map_tasks(std::move(tasks), [schema = schema()](RecordBatch batch) -> Result<RecordBatch> {
        batch.schema = schema;
        return batch;
      }));
    }
    return chain_tasks(std::move(all));
  }

 private:
  std::vector<PlanNodePtr> inputs_;
};

}  // namespace

PlanNodePtr union_all(std::vector<PlanNodePtr> inputs) {
  // A single input needs no node. There must be at least one, because schema() reads the first.
  if (inputs.size() == 1) return std::move(inputs[0]);
  return std::make_shared<const UnionNode>(std::move(inputs));
}

}  // namespace tamber::platform
