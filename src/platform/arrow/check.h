// Validation of what a program made. For single arrays see check() in array.h.
#pragma once

#include "platform/arrow/array.h"

namespace tamber::platform {

// What check() in array.h does. Without `dictionaries`, it only looks at their keys: many arrays may share one that was
// checked before.
Result<> check_parts(const Array& array, bool text, bool dictionaries);

// Fails if the schema, or any field or type in it, is a null pointer.
Result<> check(const ArrowSchemaPtr& schema);
// Checks the schema, what RecordBatch::make() checks, and each column.
Result<> check(const RecordBatch& batch, bool text);

}  // namespace tamber::platform
