// The first layout of a product-quantized index: one file with the codes and row ids of each partition, then a message
// that describes the index, and a footer.
#pragma once

#include "tamber-index/vector/files.h"

namespace tamber {

Result<std::unique_ptr<VectorWriter>> write_single_file(const IndexFolder& folder, const VectorModel& model);
// Nothing when the folder has files of another layout.
Result<std::optional<VectorFiles>> open_single_file(const IndexFolder& folder);

}  // namespace tamber
