// Tensors in the files of vector indexes: one vector per row.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-index/vector/ivf.pb.h"

namespace tamber {

void to_tensor(const Array& vectors, index::Tensor& tensor);
Result<ArrayPtr> from_tensor(const index::Tensor& tensor);

// The same from a plain list of floats, as in legacy files.
Result<ArrayPtr> from_items(const google::protobuf::RepeatedField<float>& items, uint64_t dimension);
Result<ArrayPtr> read_centroids(const index::Ivf& ivf);

}  // namespace tamber
