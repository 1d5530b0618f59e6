// Converts columns to text and JSON and back: for examples, small amounts of rows, messages and tests.
#pragma once

#include "platform/arrow/array.h"

namespace tamber::platform {

// Parses a column from JSON, one element per row: `parse_array(list(item_field(int32())), "[[1, null], null, []]")`.
// Structs are objects. Dates, times and binary values are texts, 64-bit numbers and decimals may be. Durations can't be
// parsed.
Result<ArrayPtr> parse_array(const TypePtr& type, std::string_view json);

// Parses a batch from a JSON array of objects.
Result<RecordBatch> parse_batch(const ArrowSchemaPtr& schema, std::string_view json);

// To JSON, on one line.
std::string to_json(const Array& array);
std::string to_json(const RecordBatch& batch);

// One value as text: 1, 2.5, hello, 2024-01-31. The same as a cast to text. "null" for a null.
std::string value_text(const Array& array, size_t row);

}  // namespace tamber::platform
