#pragma once

#include "platform/arrow/compute.h"
#include "platform/engine/plan.h"

namespace tamber::platform {

// Sorts the input's rows by some of its columns; rows that are equal keep their order. With `fetch` only the first rows
// are kept while reading, and come as one batch if they fit. Whatever does not fit the execution's memory is written to
// the spill directory in sorted runs, which are merged in the end.
PlanNodePtr sort_plan(PlanNodePtr input, std::vector<SortKey> keys, std::optional<uint64_t> fetch = {});

// Rows of several streams that are sorted already, as one. Of equal rows those of earlier streams come first.
BatchStreamPtr merge_sorted(ArrowSchemaPtr schema, std::vector<BatchStreamPtr> runs, std::vector<SortKey> keys);

}  // namespace tamber::platform
