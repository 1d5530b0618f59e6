#pragma once

#include "platform/arrow/array.h"

namespace tamber::platform {

// Where a text stands in another one from `from` on, or npos. Takes time linear in both, unlike std::string's find().
size_t find_text(std::string_view text, std::string_view wanted, size_t from = 0);

// The rows of a text column that contain a text, in one pass over all their bytes. Nulls are undefined.
Bitmap rows_containing(const Array& texts, std::string_view wanted);

}  // namespace tamber::platform
