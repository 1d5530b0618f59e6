// Predicate pushdown to scalar indexes: finds the rows that a filter may let through, without reading the table.
#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"
#include "tamber-core/row_ids.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// Rows by address. Has every row that fulfils the condition, and maybe others: a fragment that no index covers is in it
// as a whole.
struct CandidateRows {
  RowIdTreeMap rows;
  RoaringBitmap exact;  // fragments whose candidates all fulfil the condition, so they need no test
};

// Nothing if no index helps, or if it would return many more than `max_rows` rows, so that a full scan is faster. The
// same after an index failed, which is logged.
std::optional<CandidateRows> find_rows(const Dataset& dataset, const ExpressionPtr& filter, uint64_t max_rows,
                                       const TaskContext& context);

}  // namespace tamber
