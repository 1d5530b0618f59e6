#include "tamber-index/workers.h"

#include "platform/runtime/task.h"

namespace tamber {

Result<> run_workers(const PlanNode& rows, const TaskContext& context, size_t threads,
                     const std::function<Result<>(const NextBatch& next)>& work) {
  auto stream = TRY(rows.execute(context));
  std::mutex mutex;
  bool failed = false;
  NextBatch next = [&]() -> Result<std::optional<RecordBatch>> {
    std::lock_guard lock(mutex);
    if (failed) return std::nullopt;
    return stream->next();
  };
  std::vector<Task<>> workers;
  for (size_t i = 0; i < threads; ++i)
    workers.emplace_back(jobs(), [&]() -> Result<> {
      auto result = catching([&] { return work(next); });
      if (!result) {
        std::lock_guard lock(mutex);
        failed = true;
      }
      return result;
    });
  Result<> result;
  for (auto& worker : workers)
    if (auto ended = worker.wait(); !ended && result) result = std::move(ended);
  return result;
}

}  // namespace tamber
