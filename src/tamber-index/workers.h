// Parallel index builds: worker threads that each take batches from a shared input, within a memory budget.
#pragma once

#include "platform/engine/plan.h"

namespace tamber {

// Returns the next batch, or nullopt at the end and once another thread has failed.
using NextBatch = std::function<Result<std::optional<RecordBatch>>()>;

// Runs `work` on so many threads, and returns the first failure.
Result<> run_workers(const PlanNode& rows, const TaskContext& context, size_t threads,
                     const std::function<Result<>(const NextBatch& next)>& work);

}  // namespace tamber
