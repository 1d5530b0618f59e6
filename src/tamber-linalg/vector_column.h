// Recognizes vector columns, and tells their item type and dimension.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/schema.h"

namespace tamber {

// One vector per row (a fixed-size list of numbers), or a list of vectors per row (multivectors).
struct VectorType {
  TypePtr column;
  TypePtr item;
  size_t dimension;
  bool in_lists;
};

// The vector type of a column, given as a dotted path. Fails with kIndexError if the column is missing, or doesn't have
// vectors of Int8, UInt8, Float16, Float32 or Float64.
Result<VectorType> vector_type(const Schema& schema, std::string_view column);
Result<VectorType> vector_type(const TypePtr& column);

// The dimension of vectors with items of any type; nullopt for other types.
std::optional<size_t> vector_dimension(const DataType& column);

// Whether the items of vectors include a null or NaN: such a vector has no distance to others.
bool has_holes(const Array& items);
// The number of vectors with a null or NaN in a column of vectors or lists of vectors.
size_t count_vectors_with_null_or_nan(const Array& column);

}  // namespace tamber
