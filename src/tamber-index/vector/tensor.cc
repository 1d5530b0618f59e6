/*
 * Converts between arrays of vectors and their two stored forms: tensors with a type, a shape and
 * raw bytes, and plain lists of floats. Reading checks the stored sizes before it builds an array,
 * and read_centroids picks the form that is present.
 */
#include "tamber-index/vector/tensor.h"

#include <fmt/format.h>

#include "platform/arrow/list.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

// Used in both directions; from_tensor refuses types that are not listed.
constexpr std::pair<TypeId, index::Tensor::DataType> kTensorTypes[] = {{TypeId::Float16, index::Tensor::FLOAT16},
                                                                       {TypeId::Float32, index::Tensor::FLOAT32},
                                                                       {TypeId::Float64, index::Tensor::FLOAT64},
                                                                       {TypeId::UInt8, index::Tensor::UINT8}};

}  // namespace

void to_tensor(const Array& vectors, index::Tensor& tensor) {
  const Array& items = *vectors.children[0];
  for (auto [item, type] : kTensorTypes)
    if (item == items.type->id) tensor.set_data_type(type);
  // The shape is rows, then items per row: 256 vectors of 128 floats give [256, 128] and 131072
  // bytes.
  tensor.add_shape(static_cast<uint32_t>(vectors.length));
  tensor.add_shape(vectors.type->size);
  tensor.set_data(items.values.data(), items.length * *byte_width(*items.type));
}

Result<ArrayPtr> from_tensor(const index::Tensor& tensor) {
  TypePtr item;
  for (auto [id, type] : kTensorTypes)
    if (type == tensor.data_type()) item = simple_type(id);
  if (!item) return fail(kIndexError, fmt::format("tensor type {} is not supported", int(tensor.data_type())));
  auto shape = [&] { return fmt::format("[{}]", fmt::join(tensor.shape(), ", ")); };
  if (tensor.shape_size() != 2) return fail(kIndexError, "only accept 2-D tensor shape, got: " + shape());
  uint64_t rows = tensor.shape(0), size = tensor.shape(1), width = *byte_width(*item);
  // The size is limited because it is cast to int32_t below. A float32 tensor of shape [2, 3] must
  // have exactly 24 bytes.
  if (size == 0 || size > INT32_MAX || rows * size * width != tensor.data().size())
    return fail(kIndexError,
                fmt::format("Tensor shape {} does not match to data len: {}", shape(), tensor.data().size() / width));
  return make_vectors(make_fixed(item, rows * size, Buffer::copy_of(tensor.data())), static_cast<int32_t>(size));
}

Result<ArrayPtr> from_items(const google::protobuf::RepeatedField<float>& items, uint64_t dimension) {
  // 12 items of dimension 4 make 3 vectors; a remainder is an error.
  if (dimension == 0 || dimension > INT32_MAX || items.empty() || items.size() % dimension != 0)
    return fail(kIndexError, fmt::format("{} items make no vectors of dimension {}", items.size(), dimension));
  return make_vectors(make_fixed(float32(), std::vector(items.begin(), items.end())), static_cast<int32_t>(dimension));
}

Result<ArrayPtr> read_centroids(const index::Ivf& ivf) {
  if (ivf.has_centroids_tensor()) return from_tensor(ivf.centroids_tensor());
  // The list has no dimension of its own, but there is one length per partition: 1024 floats and 8
  // lengths give 128. Without lengths, 0 avoids the division and makes from_items fail.
  return from_items(ivf.centroids(), ivf.lengths().empty() ? 0 : ivf.centroids_size() / ivf.lengths_size());
}

}  // namespace tamber
