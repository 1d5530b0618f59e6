#pragma once

#include "platform/arrow/array.h"

namespace tamber::platform {

// Garbage-collects dictionaries: the same rows, under dictionaries without the entries that none of them uses. So
// whoever gets these rows learns nothing of others. Nested dictionaries too. The rest keeps its order, and arrays that
// shared a dictionary still share one.
Result<std::vector<ArrayPtr>> compact_dictionaries(std::vector<ArrayPtr> arrays);

}  // namespace tamber::platform
