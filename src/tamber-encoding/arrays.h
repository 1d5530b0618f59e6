// Arrays from what pages of several versions hold alike.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// Values of fixed width that lie back to back, booleans, or vectors of either. There may be more behind them.
ArrayPtr array_over(const TypePtr& type, size_t rows, Buffer values);

// A dictionary column. Rows whose entry is null become null rows, and keys take the column's own width. Keys outside of
// the dictionary are an error.
Result<ArrayPtr> dictionary_column(const Array& keys, const ArrayPtr& items, const TypePtr& type);

}  // namespace tamber
