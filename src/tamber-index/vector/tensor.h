// Matrices in the files of vector indexes: one vector a row.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-index/vector/ivf.pb.h"

namespace tamber {

void to_tensor(const Array& vectors, index::Tensor& tensor);
Result<ArrayPtr> from_tensor(const index::Tensor& tensor);

}  // namespace tamber
