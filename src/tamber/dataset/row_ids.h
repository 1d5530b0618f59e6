// Loads the stable row ids of a version. They are cached.
#pragma once

#include "tamber-core/row_id_index.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

// Null if the table has no stable row ids.
Result<RowIdIndexPtr> load_row_ids(const Dataset& dataset);
Result<RowIdSequencePtr> load_row_ids(const FileFragment& fragment);

}  // namespace tamber
