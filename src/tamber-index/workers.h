// Rows that several threads take in, each for itself, while an index is built.
#pragma once

#include "platform/engine/plan.h"

namespace tamber {

// Gives the next batch, or says that there is none; also once another thread has failed.
using NextBatch = std::function<Result<std::optional<RecordBatch>>()>;

// Runs the work on as many threads as there are cores, and returns the first failure.
Result<> share_rows(const PlanNode& rows, const TaskContext& context,
                    const std::function<Result<>(const NextBatch& next)>& work);

}  // namespace tamber
