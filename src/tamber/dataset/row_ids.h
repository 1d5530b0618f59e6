// The stable row ids of a table's version.
#pragma once

#include "tamber-core/row_id_index.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

// Null where rows are only called by their addresses.
Result<RowIdIndexPtr> load_row_ids(const Dataset& dataset);
Result<RowIdSequencePtr> load_row_ids(const FileFragment& fragment);

}  // namespace tamber
