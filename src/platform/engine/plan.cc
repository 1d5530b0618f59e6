#include "platform/engine/plan.h"

#include <algorithm>

#include "platform/base/memory_limits.h"
#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

// Limit of the results that wait for the consumer; kReadAheadLimit limits their bytes. There may be many small ones: if
// the thread with the next batch loses its core for a while, the others need work meanwhile.
constexpr size_t kBatchesAhead = 256;

// Process-wide limit of helper threads. When many streams are read at once, their consumers alone keep the cores busy.
// Helpers that mostly wait for a network have a limit of their own, so that they take no core's place.
struct HelperLimit {
  std::atomic<size_t> count = 0;
  const size_t most;
};
HelperLimit& helper_limit_for(size_t at_once) {
  // Lazy, since compute_width() reads the environment at the first call.
  static HelperLimit computing{.most = compute_width()}, waiting{.most = 128};
  return at_once > compute_width() ? waiting : computing;
}
using Permit = std::unique_ptr<std::atomic<size_t>, decltype([](std::atomic<size_t>* count) { --*count; })>;

// The consumer and its helpers pull tasks themselves: waking a thread for each would take longer than many tasks do.
class ParallelStream final : public BatchStream {
 public:
  ParallelStream(ArrowSchemaPtr schema, BatchTasksPtr tasks)
      : schema_(std::move(schema)),
        tasks_(std::move(tasks)),
        slots_(kBatchesAhead),
        helper_limit_(helper_limit_for(tasks_->at_once())),
        helpers_(std::clamp<size_t>(tasks_->at_once(), 1, kBatchesAhead) - 1) {}
  ~ParallelStream() override {
    ended_ = true;
    dropped_.request_stop();
    // A helper may be starting another one right now. Wait for that, so that the destructor of `helpers_` joins it.
    std::lock_guard asking(asking_);
  }

  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    TRY(Stop::current().check());
    // Forward the consumer's cancellation to the helpers, since it waits for them.
    std::stop_callback follow(Stop::current().asked, [this] { dropped_.request_stop(); });
    CancellationScope under(stop_);
    while (!failed_) {
      auto batch = take();
      failed_ = !batch;
      if (!batch || !*batch || (*batch)->num_rows > 0) return batch;
    }
    return std::nullopt;
  }

 private:
  // The result of a task.
  struct Slot {
    std::atomic<int> ready = 0;
    std::optional<Result<RecordBatch>> result = {};
    size_t bytes = 0;
  };
  struct Helper {
    std::atomic<bool> running = false;
    std::optional<Task<>> task = {};
  };

  Result<std::optional<RecordBatch>> take() {
    Slot& slot = slots_[taken_ % kBatchesAhead];
    while (!slot.ready && run_one()) {
    }
    if (taken_ == begun_) return std::nullopt;
    slot.ready.wait(0);
    auto result = *std::exchange(slot.result, std::nullopt);
    slot.ready = 0;
    bytes_ -= slot.bytes;
    ++taken_;
    // There is room again, so restart a helper. If the lock is taken, its owner does that.
    if (begun_ - taken_ <= helpers_.size())
      if (std::unique_lock asking(asking_, std::try_to_lock); asking) begin_helper();
    return result;
  }

  bool may_begin() const {
    size_t ahead = begun_ - taken_;
    return !ended_ && (ahead <= helpers_.size() || (ahead < kBatchesAhead && bytes_ < bytes_ahead_));
  }

  // Runs the next task. False if there is none, or if enough results wait for the consumer.
  bool run_one() {
    std::unique_lock asking(asking_);
    if (!may_begin()) return false;
    auto work = catching([this] { return tasks_->next(); });
    if (!work || !*work) ended_ = true;
    if (work && !*work) return false;
    Slot& slot = slots_[begun_++ % kBatchesAhead];
    begin_helper();
    asking.unlock();

    slot.result = work ? catching([&]() -> Result<RecordBatch> {
      TRY(stop_.check());
      return (**work)();
    })
                       : std::unexpected(std::move(work).error());
    if (work) *work = std::nullopt;  // frees what the task holds before the consumer sees its result
    if (!*slot.result) ended_ = true;
    slot.bytes = *slot.result ? sliced_size(**slot.result) : 0;
    bytes_ += slot.bytes;
    slot.ready = 1;
    slot.ready.notify_one();
    return true;
  }

  // Each helper that finds a task starts another one, so a short stream wakes few threads.
  void begin_helper() {
    if (!may_begin()) return;
    auto idle = std::ranges::find_if(helpers_, [](const Helper& helper) { return !helper.running; });
    if (idle == helpers_.end()) return;
    size_t others = helper_limit_.count++;
    Permit permit(&helper_limit_.count);
    if (others >= helper_limit_.most) return;
    idle->running = true;
    auto begun = catching([&]() -> Result<> {
      idle->task.emplace(jobs(), [this, helper = &*idle, permit = std::move(permit)]() -> Result<> {
        CancellationScope under(stop_);
        while (run_one()) {
        }
        helper->running = false;
        return {};
      });
      return {};
    });
    // Out of memory for a helper. Go on without it: the task that was just taken must not be lost.
    if (!begun) idle->running = false;
  }

  ArrowSchemaPtr schema_;
  BatchTasksPtr tasks_;
  bool failed_ = false;
  std::mutex asking_;  // guards tasks_->next() and the start of helpers
  std::vector<Slot> slots_;
  std::atomic<size_t> begun_ = 0, taken_ = 0;  // tasks started, and results consumed
  std::atomic<size_t> bytes_ = 0;              // of results that wait for the consumer
  const size_t bytes_ahead_ = kReadAheadLimit.bytes();
  std::atomic<bool> ended_ = false;  // no more tasks are started
  HelperLimit& helper_limit_;
  // One cancellation scope for all threads of this stream, since one helper may wait for what another one opened.
  std::stop_source dropped_;
  const Stop stop_{dropped_.get_token(), Stop::current().deadline};
  std::vector<Helper> helpers_;  // last member, so that its destructor joins the helpers first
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
  size_t at_once() const override { return input_->at_once(); }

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
      TRY(Stop::current().check());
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

BatchStreamPtr run_parallel(ArrowSchemaPtr schema, BatchTasksPtr tasks) {
  return std::make_unique<ParallelStream>(std::move(schema), std::move(tasks));
}

Result<BatchStreamPtr> MapNode::execute(const TaskContext& context) const {
  if (auto shared = TRY(tasks(context))) return run_parallel(schema(), std::move(shared));
  auto input = TRY(input_->execute(context));
  return std::make_unique<MapStream>(schema(), std::move(input), TRY(start(context)));
}

Result<BatchTasksPtr> MapNode::tasks(const TaskContext& context) const {
  auto input = TRY(input_->tasks(context));
  if (!input) return nullptr;
  return std::make_unique<MapTasks>(std::move(input), TRY(start(context)));
}

}  // namespace tamber::platform
