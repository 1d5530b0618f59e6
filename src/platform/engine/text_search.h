#pragma once

#include "platform/arrow/array.h"

namespace tamber::platform {

// The rows of a text column that contain a text, in one pass over all their bytes. Nulls are undefined.
Bitmap rows_containing(const Array& texts, std::string_view wanted);

}  // namespace tamber::platform
