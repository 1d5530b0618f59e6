// Blob columns: large values that lie beside the pages of their column (key "tamber-encoding:blob").
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// The same version with a schema for reading: a blob column is a struct of position and size, so that a scan doesn't
// load the values themselves. Writes need the original version.
Result<Dataset> describe_blobs(const Dataset& dataset);

}  // namespace tamber
