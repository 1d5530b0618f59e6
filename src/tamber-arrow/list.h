// Lists and vectors.
#pragma once

#include "platform/arrow/compute.h"

namespace tamber {

// The same list, List or LargeList, over just the items that its offsets cover, with offsets from 0 on.
ArrayPtr trimmed(const Array& list);
// The same without the items that lie under null rows, which Arrow allows: those rows become empty.
Result<ArrayPtr> without_hidden_items(const Array& list);

// Vectors of numbers: `dimension` items a row, in one flat column.
Result<ArrayPtr> make_vectors(ArrayPtr items, int32_t dimension);
// Integer vectors as floating-point ones: Int8, Int16 and Int32 become Float32; UInt8, UInt32 and Int64 Float64. Float
// vectors come back as they are.
Result<ArrayPtr> vectors_to_float(const ArrayPtr& vectors);

}  // namespace tamber
