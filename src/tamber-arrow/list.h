// Lists and vectors.
#pragma once

#include "platform/arrow/compute.h"

namespace tamber {

// The items that the offsets cover, nothing before or behind. List and LargeList.
ArrayPtr trimmed_items(const Array& list);
// The list without items under null rows: those become empty, and the offsets begin at 0.
Result<ArrayPtr> without_hidden_items(const ArrayPtr& list);

// Vectors of numbers: `dimension` items a row, in one flat column.
Result<ArrayPtr> make_vectors(ArrayPtr items, int32_t dimension);
// Integer vectors as floating-point ones: Int8, Int16 and Int32 become Float32; UInt8, UInt32 and Int64 Float64. Float
// vectors come back as they are.
Result<ArrayPtr> vectors_to_float(const ArrayPtr& vectors);

}  // namespace tamber
