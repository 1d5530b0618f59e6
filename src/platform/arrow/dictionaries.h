#pragma once

#include "platform/arrow/array.h"

namespace tamber::platform {

// Dictionary compaction: removes the entries that no row uses, so that a result never contains values of other rows.
// Nested dictionaries too. The remaining entries keep their order, and arrays that shared a dictionary still share one.
Result<std::vector<ArrayPtr>> compact_dictionaries(std::vector<ArrayPtr> arrays);

}  // namespace tamber::platform
