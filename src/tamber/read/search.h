// Plan nodes for searches in vector and full-text indexes.
#pragma once

#include "tamber/dataset/index.h"

namespace tamber {

// The index on a vector column for this distance type, or for any type if none is given. Nothing if there is none.
Result<std::optional<TableIndex>> find_vector_index(const Dataset& dataset, std::string_view column,
                                                    std::optional<DistanceType> distance);

// Top-k candidates from an index: _rowaddr and the score, unordered, and somewhat more than were asked for. `allowed`
// is a prefilter: a plan with the addresses of the rows to search, column "_rowaddr"; null allows all. If the
// partitions of the query have too few rows, a vector index searches more of them, up to `max_partitions`.
PlanNodePtr rank_rows(TableIndex index, RankQuery query, PlanNodePtr allowed, uint64_t max_partitions = UINT64_MAX);

// Runs plans until one returns at least `count` rows, and returns the rows of that one, or else of the last. For
// searches that consider more candidates with each attempt. There is at least one plan, and all have the same columns.
PlanNodePtr first_with(std::vector<PlanNodePtr> plans, uint64_t count);

// DISTINCT: the addresses that a plan returns, column "_rowaddr", each once, ascending.
PlanNodePtr distinct_rows(PlanNodePtr rows);

}  // namespace tamber
