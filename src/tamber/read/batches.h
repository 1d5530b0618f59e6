// Leaving out rows by the least and the greatest value of their batch, which data files of version 0.x record (page
// statistics, zone maps).
#pragma once

#include "platform/engine/expression.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

// Ranges of a fragment's rows, ascending, that have every row for which the condition is true. Nothing where its files
// don't tell, or can't be asked: then that is any row.
std::optional<std::vector<RowRange>> prune_by_statistics(const FileFragment& fragment, const ExpressionPtr& condition);

}  // namespace tamber
