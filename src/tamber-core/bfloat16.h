// bfloat16: the upper 16 bits of a float32. Arrow has no type for it, so columns store it as two bytes, little-endian.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// Converts the items of vectors to another type, rounding to nearest. FixedSizeBinary(2) means bfloat16.
Result<ArrayPtr> convert_items(const ArrayPtr& numbers, const TypePtr& type);

// Formats a column for logs, one number per line; of more than 20 only the first and last ten.
std::string bfloat16_text(const Array& column);

}  // namespace tamber
