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
//
// Slots are a ring buffer: result i goes to slot i % kBatchesAhead, and taken_ <= begun_ <= taken_ + kBatchesAhead, so
// that slot is free. Only the owner of `asking_` raises begun_, only the consumer raises taken_. `ready` hands a slot
// over: 1 to the consumer, 0 back. Back-pressure: no task begins while enough results wait (may_begin()).
//
// A helper holds a permit while it runs. helper_limit_.count may exceed the limit for a moment, until who sees that
// gives its permit back.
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
    std::optional<Result<BatchStep>> result = {};
    size_t bytes = 0;
  };
  struct Helper {
    std::atomic<bool> running = false;
    std::optional<Task<>> task = {};
  };

  Result<std::optional<RecordBatch>> take() {
    if (rest_) return keep_rest(catching(std::exchange(rest_, nullptr)));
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
    return keep_rest(std::move(result));
  }

  Result<std::optional<RecordBatch>> keep_rest(Result<BatchStep> result) {
    BatchStep step = TRY(std::move(result));
    rest_ = std::move(step.rest);
    return std::move(step.batch);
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

    slot.result = work ? catching([&]() -> Result<BatchStep> {
      TRY(stop_.check());
      return (**work)();
    })
                       : std::unexpected(std::move(work).error());
    if (work) *work = std::nullopt;  // frees what the task holds before the consumer sees its result
    if (!*slot.result) ended_ = true;
    slot.bytes = *slot.result ? sliced_size((*slot.result)->batch) : 0;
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
  BatchWork rest_;     // of the task that the last batch came from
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

// One task behind another one, as one task.
BatchWork append(BatchWork first, BatchWork second) {
  if (!first) return second;
  if (!second) return first;
  return [first = std::move(first), second = std::move(second)]() mutable -> Result<BatchStep> {
    BatchStep step = TRY(first());
    step.rest = append(std::move(step.rest), std::move(second));
    return step;
  };
}

BatchWork map_work(BatchWork work, std::shared_ptr<const MapBatch> map) {
  return [work = std::move(work), map = std::move(map)]() mutable -> Result<BatchStep> {
    BatchStep input = TRY(work());
    BatchStep output = TRY((*map)(std::move(input.batch)));
    if (input.rest) output.rest = append(std::move(output.rest), map_work(std::move(input.rest), std::move(map)));
    return output;
  };
}

class MapTasks final : public BatchTasks {
 public:
  MapTasks(BatchTasksPtr input, MapBatch map)
      : input_(std::move(input)), map_(std::make_shared<const MapBatch>(std::move(map))) {}

  Result<std::optional<BatchWork>> next() override {
    auto work = TRY(input_->next());
    if (!work) return std::nullopt;
    return map_work(*std::move(work), map_);
  }
  size_t at_once() const override { return input_->at_once(); }

 private:
  BatchTasksPtr input_;
  std::shared_ptr<const MapBatch> map_;
};

class ChainedTasks final : public BatchTasks {
 public:
  explicit ChainedTasks(std::vector<BatchTasksPtr> sources) : sources_(std::move(sources)) {
    for (const auto& source : sources_) at_once_ = std::max(at_once_, source->at_once());
  }

  Result<std::optional<BatchWork>> next() override {
    for (; at_ < sources_.size(); sources_[at_++] = nullptr)
      if (auto work = TRY(sources_[at_]->next())) return work;
    return std::nullopt;
  }
  size_t at_once() const override { return at_once_; }

 private:
  std::vector<BatchTasksPtr> sources_;
  size_t at_once_ = 1;  // maximum of the sources
  size_t at_ = 0;
};

// The rows [at, end) of a read, at most `at_once` of them a batch.
struct PartReader {
  size_t at, end, at_once;
  ReadRows read;

  Result<BatchStep> operator()() {
    size_t count = std::min(at_once, end - at);
    auto batch = read(at, count);
    auto is_too_large = [&] { return batch.error().is(kBatchTooLarge) || batch.error().is(kKeyOverflow); };
    while (!batch && is_too_large() && count > 1) {
      count = at_once = count / 2;
      batch = read(at, count);
    }
    BatchStep step = TRY(std::move(batch));
    at += count;
    if (at == end) return step;
    // Every 16th part. A member that counts them would make all scans 5 % slower.
    if (at / at_once % 16 == 0) at_once *= 2;
    step.rest = std::move(*this);
    return step;
  }
};

class MapStream final : public BatchStream {
 public:
  MapStream(ArrowSchemaPtr schema, BatchStreamPtr input, MapBatch map)
      : schema_(std::move(schema)), input_(std::move(input)), map_(std::move(map)) {}
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    while (input_) {
      auto step = pull();
      if (!step || !*step) input_ = nullptr;
      if (!step) return std::unexpected(std::move(step).error());
      if (!*step) break;
      rest_ = std::move((*step)->rest);
      if ((*step)->batch.num_rows > 0) return std::move((*step)->batch);
    }
    return std::nullopt;
  }

 private:
  Result<std::optional<BatchStep>> pull() {
    TRY(Stop::current().check());
    if (rest_) return TRY(std::exchange(rest_, nullptr)());
    auto batch = TRY(input_->next());
    if (!batch) return std::nullopt;
    return TRY(map_(*std::move(batch)));
  }

  ArrowSchemaPtr schema_;
  BatchStreamPtr input_;  // null at the end
  MapBatch map_;
  BatchWork rest_;  // of the last batch of the input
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

BatchTasksPtr map_tasks(BatchTasksPtr tasks, MapBatch map) {
  return std::make_unique<MapTasks>(std::move(tasks), std::move(map));
}

BatchTasksPtr chain_tasks(std::vector<BatchTasksPtr> sources) {
  return std::make_unique<ChainedTasks>(std::move(sources));
}

BatchWork read_in_parts(size_t rows, ReadRows read) { return PartReader{0, rows, rows, std::move(read)}; }

Result<BatchStreamPtr> MapNode::execute(const TaskContext& context) const {
  if (auto shared = TRY(tasks(context))) return run_parallel(schema(), std::move(shared));
  auto input = TRY(input_->execute(context));
  return std::make_unique<MapStream>(schema(), std::move(input), TRY(start(context)));
}

Result<BatchTasksPtr> MapNode::tasks(const TaskContext& context) const {
  auto input = TRY(input_->tasks(context));
  if (!input) return nullptr;
  return map_tasks(std::move(input), TRY(start(context)));
}

}  // namespace tamber::platform
