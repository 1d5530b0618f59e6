// Exact k-nearest-neighbour search (brute force): plan nodes that compute distances and keep the top k.
#pragma once

#include "platform/engine/plan.h"
#include "tamber-linalg/column_query.h"

namespace tamber {

inline constexpr std::string_view kDistance = "_distance";
const ArrowFieldPtr& distance_field();

// Adds the column "_distance" as the last one, in place of the vectors in column number `vectors`, and drops rows that
// can't be among the `count` nearest. Rows without a vector are dropped, too. NaN counts as the greatest distance, and
// lies in no range.
//
// Distances are computed in the input's own parallel tasks, while the vectors are still in the cache.
PlanNodePtr add_distances(PlanNodePtr input, size_t vectors, ColumnQuery query, uint64_t count,
                          DistanceRange range = {});

// Top-k: sorts by the last column, the distance, and keeps the first `count` rows. Ties are ordered by _rowaddr;
// without this column they keep the order of the input.
PlanNodePtr top_k_by_distance(PlanNodePtr input, uint64_t count);

}  // namespace tamber
