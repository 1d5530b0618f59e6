// L2 normalization: scales vectors to length 1, so that L2 and dot product can stand in for the cosine distance.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// Divides each vector of a column by its length. The column must be fixed-size lists of Float16, Float32 or Float64.
// The result has no nulls: vectors under nulls are scaled like the others. A vector of zeros becomes NaNs.
Result<ArrayPtr> normalize_vectors(const Array& vectors);

// The same for the items of one vector.
Result<ArrayPtr> normalize_vector(const Array& items);

}  // namespace tamber
