// "bfloat16": the upper half of a single-precision number. Arrow has no type for it, so columns keep its two bytes, the
// low one first.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// A vector's numbers as items of another type, to the nearest. FixedSizeBinary(2) is taken for bfloat16.
Result<ArrayPtr> convert_items(const ArrayPtr& numbers, const TypePtr& type);

// A column for logs, a number a line; of more than 20 the first and the last ten.
std::string bfloat16_text(const Array& column);

}  // namespace tamber
