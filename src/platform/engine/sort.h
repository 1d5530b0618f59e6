#pragma once

#include "platform/arrow/compute.h"
#include "platform/engine/plan.h"

namespace tamber::platform {

// External merge sort, stable. With `fetch` (top-k), only the first rows are kept while reading, and come as one batch
// if they fit. If the memory budget is exceeded, sorted runs are written to the spill directory and merged at the end.
PlanNodePtr sort_plan(PlanNodePtr input, std::vector<SortKey> keys, std::optional<uint64_t> fetch = {});

// The same for a stream that runs already.
BatchStreamPtr sort_stream(BatchStreamPtr rows, std::vector<SortKey> keys, const TaskContext& context);

// K-way merge of sorted streams. Of equal rows, those of earlier streams come first.
BatchStreamPtr merge_sorted(ArrowSchemaPtr schema, std::vector<BatchStreamPtr> runs, std::vector<SortKey> keys);

}  // namespace tamber::platform
