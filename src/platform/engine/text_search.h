#pragma once

#include "platform/arrow/array.h"

namespace tamber::platform {

// Substring search in linear time, unlike std::string::find(). Starts at `from`; npos if there is no match.
size_t find_text(std::string_view text, std::string_view wanted, size_t from = 0);

// The rows of a text column that contain `wanted`, in one pass over all their bytes. Undefined for null rows.
Bitmap rows_containing(const Array& texts, std::string_view wanted);

}  // namespace tamber::platform
