// Helpers for Arrow list arrays and vector columns.
#pragma once

#include "platform/arrow/compute.h"

namespace tamber::platform {

// The same List or LargeList array with only the items that its offsets cover, and offsets that begin at 0.
ArrayPtr trimmed(const Array& list);
// The same, also without the items under null rows, which Arrow allows: those rows become empty.
Result<ArrayPtr> without_hidden_items(const Array& list);

// Makes a fixed-size list array of `dimension` items per row from a flat array.
Result<ArrayPtr> make_vectors(ArrayPtr items, int32_t dimension);
// Converts integer vectors to floating point: Int8, Int16 and Int32 become Float32; UInt8, UInt32 and Int64 become
// Float64. Float vectors are returned unchanged.
Result<ArrayPtr> vectors_to_float(const ArrayPtr& vectors);

}  // namespace tamber::platform
