// Plan nodes for searches in vector and full-text indexes.
#pragma once

#include "tamber/dataset/index.h"

namespace tamber {

// The index on a vector column for this distance type, or for any type if none is given. Nothing if there is none.
Result<std::optional<TableIndex>> find_vector_index(const Dataset& dataset, std::string_view column,
                                                    std::optional<DistanceType> distance);

// Makes a plan that ranks these rows by brute force, and returns what rank_rows() does. Null if they are too many.
using CompareRows = std::function<Result<PlanNodePtr>(const RowIdTreeMap& rows)>;

// Top-k candidates from an index: _rowaddr and the score, unordered, and somewhat more than were asked for. `allowed`
// is a prefilter: a plan with the addresses of the rows to search, column "_rowaddr"; null allows all. If the
// partitions of the query have too few rows, a vector index searches more of them, up to `max_partitions`. If few rows
// are allowed, that would be most of the index, and miss some: `compare` ranks them instead.
PlanNodePtr rank_rows(TableIndex index, RankQuery query, PlanNodePtr allowed, uint64_t max_partitions = UINT64_MAX,
                      CompareRows compare = {});

// Drops rows whose vector, the first column, has a null or NaN inside.
PlanNodePtr drop_holes(PlanNodePtr rows);

// Runs plans until one returns at least `count` rows, and returns the rows of that one, or else of the last. For
// searches that consider more candidates with each attempt. There is at least one plan, and all have the same columns.
PlanNodePtr first_with(std::vector<PlanNodePtr> plans, uint64_t count);

// DISTINCT: the addresses that a plan returns, column "_rowaddr", each once, ascending.
PlanNodePtr distinct_rows(PlanNodePtr rows);

}  // namespace tamber
