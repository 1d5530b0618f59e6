// Dictionaries of tables whose files are of version 0.x: each column has one, which its versions keep.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// Takes the values that new data files have added to those of the version before, which is null for a new table. Fails
// with kRetryableCommitConflict when somebody else has added others meanwhile: the same keys would stand for both.
Result<> adopt_dictionaries(const Dataset::Place& place, const Manifest* before, Manifest& next);

}  // namespace tamber
