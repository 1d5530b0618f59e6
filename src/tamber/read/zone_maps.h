// Zone maps: skips batches by the minimum and maximum of their values, which data files of version 0.x record.
#pragma once

#include "platform/engine/expression.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

// Predicate pushdown: ranges of a fragment's rows, ascending, outside of which the condition is true for no row.
// Nothing if its files have no statistics, or if they can't be read, which is logged: then every row must be read.
std::optional<std::vector<RowRange>> prune_by_statistics(const FileFragment& fragment, const ExpressionPtr& condition);

}  // namespace tamber
