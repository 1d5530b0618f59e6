// Columns of large values, as programs read them.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// The version for programs to read: of values that lie beside the pages of their column (key "tamber-encoding:blob") it
// gives the place, a struct of position and size, and their bytes stay where they are. Writes need the version itself.
Result<Dataset> describe_blobs(const Dataset& dataset);

}  // namespace tamber
