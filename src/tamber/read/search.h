// Searches that an index answers, as sources of a plan.
#pragma once

#include "tamber/dataset/index.h"

namespace tamber {

// The index on a column of vectors that measures this distance, or any when none is given. Nothing when there is none.
Result<std::optional<TableIndex>> find_vector_index(const Dataset& dataset, std::string_view column,
                                                    std::optional<DistanceType> distance);

// The best rows that an index has, of those alone whose addresses `allowed` gives, column "_rowaddr"; null allows all.
// Gives _rowaddr and their scores, in no order, and somewhat more than were asked for. A vector index looks into
// further partitions when those of the query do not have enough rows, but into no more than `most_partitions`.
PlanNodePtr rank_rows(TableIndex index, RankQuery query, PlanNodePtr allowed, uint64_t most_partitions = UINT64_MAX);

// The rows of the first plan that gives `count` of them, or else of the last one: for searches that take more
// candidates each time. There is at least one plan, and all have the same columns.
PlanNodePtr first_with(std::vector<PlanNodePtr> plans, uint64_t count);

// The addresses that a plan gives, column "_rowaddr", each once and in ascending order.
PlanNodePtr distinct_rows(PlanNodePtr rows);

}  // namespace tamber
