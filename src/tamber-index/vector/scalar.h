// Scalar quantization (SQ): stores each item as one byte.
#pragma once

#include "tamber-index/vector/quantizer.h"
#include "tamber-linalg/distance.h"

namespace tamber {

// Items between these bounds are rounded to one of 256 steps; others are clamped.
struct ScalarBounds {
  double lower, upper;
};

// Trains the bounds: the minimum and maximum of all items, none of which may be null. For L2, a few outliers are
// clamped instead: they would make the steps too coarse for all other vectors.
Result<ScalarBounds> find_bounds(const Array& items, size_t dimension, DistanceType type);

Result<QuantizerPtr> scalar_quantizer(DistanceType type, const TypePtr& item, size_t dimension, ScalarBounds bounds);

}  // namespace tamber
