// Vector indexes (IVF): flat, product-quantized and scalar-quantized vectors, parted by their nearest centroid.
#pragma once

#include "tamber-index/index.h"

namespace tamber {

extern const IndexKind kVectorIndex;

}  // namespace tamber
