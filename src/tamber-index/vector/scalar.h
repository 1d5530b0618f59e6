// Scalar quantization (SQ): one byte an item.
#pragma once

#include "tamber-index/vector/quantizer.h"
#include "tamber-linalg/distance.h"

namespace tamber {

// Between these an item becomes one of 256 steps; beyond them, the first or the last.
struct ScalarBounds {
  double lower, upper;
};

// The least and the greatest of all items, none of which may be null.
Result<ScalarBounds> find_bounds(const Array& items);

Result<QuantizerPtr> scalar_quantizer(DistanceType type, const TypePtr& item, size_t dimension, ScalarBounds bounds);

}  // namespace tamber
