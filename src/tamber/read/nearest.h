// Exact search for the nearest vectors.
#pragma once

#include "platform/engine/plan.h"
#include "tamber-linalg/column_query.h"

namespace tamber {

inline constexpr std::string_view kDistance = "_distance";
const ArrowFieldPtr& distance_field();

// The `count` rows of the input whose vectors, in the column at position `vectors`, are nearest to the query, the
// nearest first. A column "_distance" takes the place of the vectors and comes last. Rows without a vector are left
// out; a distance that is no number counts as the greatest, and lies in no range. Of rows that are equally far the
// first ones are taken.
//
// Vectors are compared where they are read, as part of the input's own work on all cores, and only rows that may be
// among the nearest go any further.
PlanNodePtr nearest_rows(PlanNodePtr input, size_t vectors, ColumnQuery query, uint64_t count,
                         DistanceRange range = {});

}  // namespace tamber
