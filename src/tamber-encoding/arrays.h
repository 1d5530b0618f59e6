// Arrays over decoded page buffers, for all versions of the format.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// Whether a row is null, also where a dictionary's key points at a null.
bool has_nulls(const Array& array);

// Arrow allows any values under nulls. They may be deleted ones, which must not be stored: this removes them.
Result<std::vector<ArrayPtr>> without_hidden_values(std::vector<ArrayPtr> arrays);

// An array of fixed-width values, booleans (one bit each), or fixed-size lists of either. Shares the buffer, which may
// be longer than the rows need.
ArrayPtr array_over(const TypePtr& type, size_t rows, Buffer values);

// A dictionary-encoded column. A row is null if its key or its dictionary entry is null. Keys are converted to the key
// type of `type`. Fails if a key lies outside the dictionary.
Result<ArrayPtr> dictionary_column(const Array& keys, const ArrayPtr& items, const TypePtr& type);

}  // namespace tamber
