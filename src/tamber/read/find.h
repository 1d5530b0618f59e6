// Finding the rows of a filter with indexes.
#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"
#include "tamber-core/row_ids.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// Rows by address: all that may fulfil a condition, whole fragments where nothing is known.
struct CandidateRows {
  RowIdTreeMap rows;
  RoaringBitmap exact;  // the fragments of which all these rows fulfil it
};

// Nothing when no index helps, or would list many more than `most` rows: then it is quicker to look at all rows. So it
// is after an index failed, which is logged.
std::optional<CandidateRows> find_rows(const Dataset& dataset, const ExpressionPtr& filter, uint64_t most,
                                       const TaskContext& context);

}  // namespace tamber
