#include "platform/engine/plan.h"

#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

class AheadStream final : public BatchStream {
 public:
  AheadStream(ArrowSchemaPtr schema, BatchTasksPtr tasks)
      : schema_(std::move(schema)),
        tasks_(std::move(tasks)),
        batches_(compute_width() + 1, [this] { return begin(); }) {}

  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    while (true) {
      auto batch = TRY(batches_.next());
      if (!batch || batch->num_rows > 0) return batch;
    }
  }

 private:
  Result<std::optional<Task<RecordBatch>>> begin() {
    auto work = TRY(tasks_->next());
    if (!work) return std::nullopt;
    return Task<RecordBatch>(jobs(), *std::move(work));
  }

  ArrowSchemaPtr schema_;
  BatchTasksPtr tasks_;
  LookAhead<RecordBatch> batches_;  // last, since it uses the others until its tasks have ended
};

using Map = std::function<Result<RecordBatch>(RecordBatch)>;

class MapTasks final : public BatchTasks {
 public:
  MapTasks(BatchTasksPtr input, Map map)
      : input_(std::move(input)), map_(std::make_shared<const Map>(std::move(map))) {}

  Result<std::optional<BatchWork>> next() override {
    auto work = TRY(input_->next());
    if (!work) return std::nullopt;
    return BatchWork([work = *std::move(work), map = map_]() mutable -> Result<RecordBatch> {
      auto batch = TRY(work());
      return (*map)(std::move(batch));
    });
  }

 private:
  BatchTasksPtr input_;
  std::shared_ptr<const Map> map_;
};

class MapStream final : public BatchStream {
 public:
  MapStream(ArrowSchemaPtr schema, BatchStreamPtr input, Map map)
      : schema_(std::move(schema)), input_(std::move(input)), map_(std::move(map)) {}
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    while (input_) {
      auto batch = TRY(input_->next());
      if (!batch) break;
      auto mapped = TRY(map_(*std::move(batch)));
      if (mapped.num_rows > 0) return mapped;
    }
    input_ = nullptr;
    return std::nullopt;
  }

 private:
  ArrowSchemaPtr schema_;
  BatchStreamPtr input_;
  Map map_;
};

void describe(const PlanNode& node, size_t depth, std::string& text) {
  text += std::string(depth * 2, ' ') + node.describe() + "\n";
  for (const auto& input : node.inputs()) describe(*input, depth + 1, text);
}

}  // namespace

bool MemoryPool::reserve(size_t bytes) {
  size_t used = used_;
  do {
    if (bytes > limit_ || used > limit_ - bytes) return false;
  } while (!used_.compare_exchange_weak(used, used + bytes));
  return true;
}

void Counters::add(std::string_view name, uint64_t value) {
  std::lock_guard lock(mutex_);
  auto at = values_.find(name);
  if (at == values_.end())
    values_.emplace(name, value);
  else
    at->second += value;
}

std::map<std::string, uint64_t, std::less<>> Counters::values() const {
  std::lock_guard lock(mutex_);
  return values_;
}

std::string describe_plan(const PlanNode& plan) {
  std::string text;
  describe(plan, 0, text);
  return text;
}

BatchStreamPtr run_ahead(ArrowSchemaPtr schema, BatchTasksPtr tasks) {
  return std::make_unique<AheadStream>(std::move(schema), std::move(tasks));
}

Result<BatchStreamPtr> MapNode::execute(const TaskContext& context) const {
  if (auto shared = TRY(tasks(context))) return run_ahead(schema(), std::move(shared));
  auto input = TRY(input_->execute(context));
  return std::make_unique<MapStream>(schema(), std::move(input), TRY(start(context)));
}

Result<BatchTasksPtr> MapNode::tasks(const TaskContext& context) const {
  auto input = TRY(input_->tasks(context));
  if (!input) return nullptr;
  return std::make_unique<MapTasks>(std::move(input), TRY(start(context)));
}

}  // namespace tamber::platform
