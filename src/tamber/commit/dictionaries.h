// Dictionary columns in tables with files of version 0.x. Each column has one dictionary for the whole table, stored in
// the manifest.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// Extends the dictionaries of `next` by the values that new data files add. `before` is the previous version, or null
// for a new table. kRetryableCommitConflict if another writer has added other values since: their keys would collide.
Result<> adopt_dictionaries(const Dataset::Place& place, const Manifest* before, Manifest& next);

// Takes the dictionaries of a newer version, which may have more values.
void take_dictionaries(Schema& schema, const Schema& newer);

}  // namespace tamber
