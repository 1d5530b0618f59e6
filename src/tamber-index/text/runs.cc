#include "tamber-index/text/runs.h"

#include <fmt/format.h>

#include <mutex>

namespace tamber {

namespace {

// One thread per core, or fewer where the budget is small: the words of its first rows alone take a thread some
// megabytes.
size_t count_workers(const TaskContext& context) {
  constexpr size_t kLeastMemory = 8 << 20;
  size_t most = context.memory ? context.memory->limit() / kLeastMemory : SIZE_MAX;
  return std::clamp<size_t>(most, 1, compute_width());
}

}  // namespace

Result<PostingRuns> build_runs(const PlanNode& rows, const TaskContext& context, uint64_t max_memory,
                               const std::function<Result<std::unique_ptr<RunBuilder>>()>& make) {
  // Without a budget, all threads together hold no more than this.
  max_memory = std::min(max_memory, (uint64_t(1) << 30) / compute_width());
  PostingRuns runs;
  std::mutex mutex;  // of `runs`

  auto spill = [&](RunBuilder& builder) -> Result<> {
    std::unique_lock lock(mutex);
    if (!runs.scratch) runs.scratch.emplace(TRY(ScratchFolder::create(context)));
    IndexFolder folder = runs.scratch->folder("runs");
    size_t place = runs.sources.size();
    runs.sources.emplace_back();
    lock.unlock();
    auto run = TRY(builder.write_run(PostingBuffer::File{folder, std::to_string(place)}));
    lock.lock();
    runs.sources[place] = std::move(run);
    return {};
  };
  // The last run of a worker stays in memory, unless it doesn't fit in there twice while it is copied, or others have
  // spilled theirs.
  auto keep = [&](RunBuilder& builder, std::unique_ptr<MemoryReservation> memory) -> Result<> {
    size_t size = builder.memory();
    std::unique_lock lock(mutex);
    bool spilled = runs.scratch.has_value();
    lock.unlock();
    if (spilled || !memory->resize(2 * size)) return spill(builder);
    auto run = TRY(builder.write_run({}));
    memory->resize(size);
    lock.lock();
    runs.memory.push_back(std::move(memory));
    runs.sources.push_back(std::move(run));
    return {};
  };
  TRY(run_workers(rows, context, count_workers(context), [&](const NextBatch& next) -> Result<> {
    auto builder = TRY(make());
    auto memory = std::make_unique<MemoryReservation>(context.memory);
    while (auto batch = TRY(next())) {
      TRY(builder->add(*batch));
      if (builder->memory() < max_memory && memory->resize(builder->memory())) continue;
      TRY(spill(*builder));
      builder = TRY(make());
      memory->resize(0);
    }
    return builder->empty() ? Result<>() : keep(*builder, std::move(memory));
  }));
  return runs;
}

}  // namespace tamber
