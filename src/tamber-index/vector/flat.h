// The flat "quantizer": stores vectors uncompressed.
#pragma once

#include "tamber-index/vector/quantizer.h"
#include "tamber-linalg/distance.h"

namespace tamber {

// Distances are those of an exact search, bit by bit. For vectors of Float16, Float32 or Float64, or of UInt8 with
// Hamming distance.
Result<QuantizerPtr> flat_quantizer(DistanceType type, const TypePtr& item, size_t dimension);

}  // namespace tamber
