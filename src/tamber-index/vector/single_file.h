// The legacy layout of IVF_PQ indexes: one file with the codes and row ids of each partition, then a protobuf message
// that describes the index, and a footer.
#pragma once

#include "tamber-index/vector/files.h"

namespace tamber {

Result<std::unique_ptr<VectorWriter>> write_single_file(const IndexFolder& folder, const VectorModel& model);
// Returns nullopt if the folder has another layout.
Result<std::optional<VectorFiles>> open_single_file(const IndexFolder& folder);

}  // namespace tamber
