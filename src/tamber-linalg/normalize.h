// Vectors scaled to length 1: how vectors that are compared by their angle get on with the other distances.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// A column of vectors of Float16, Float32 or Float64, fixed-size lists, with every vector divided by its length. Nulls
// are not kept: what lies under them is scaled like the rest. A vector of zeros becomes one of NaN.
Result<ArrayPtr> normalize_vectors(const Array& vectors);

// The same for the items of one vector.
Result<ArrayPtr> normalize_vector(const Array& items);

}  // namespace tamber
