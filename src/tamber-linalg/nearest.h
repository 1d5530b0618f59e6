// Exact search for the nearest vectors.
#pragma once

#include "platform/engine/plan.h"
#include "tamber-linalg/column_query.h"

namespace tamber {

inline constexpr std::string_view kDistance = "_distance";
const ArrowFieldPtr& distance_field();

// The rows of the input that may be among the `count` nearest to the query, by their vectors, in the column at position
// `vectors`. A column "_distance" takes the place of the vectors and comes last. Rows without a vector are left out; a
// distance that is no number counts as the greatest, and lies in no range.
//
// Vectors are compared where they are read, as part of the input's own work on all cores.
PlanNodePtr add_distances(PlanNodePtr input, size_t vectors, ColumnQuery query, uint64_t count,
                          DistanceRange range = {});

// The `count` rows with the least distances, their last column, the nearest first. Of rows that are equally far the
// first ones are taken.
PlanNodePtr nearest_first(PlanNodePtr input, uint64_t count);

}  // namespace tamber
