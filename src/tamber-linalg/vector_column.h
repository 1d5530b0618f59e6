// Which columns hold vectors, and of what kind.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/schema.h"

namespace tamber {

// A column has one vector a row, a fixed-size list of numbers, or a list of any number of them.
struct VectorType {
  TypePtr column;
  TypePtr item;
  size_t dimension;
  bool in_lists;
};

// The type of a column of a table, a dotted path. Fails with kIndexError when there is no such column, or it has no
// vectors of Int8, UInt8, Float16, Float32 or Float64.
Result<VectorType> vector_type(const Schema& schema, std::string_view column);
Result<VectorType> vector_type(const TypePtr& column);

// The dimension of vectors of whatever items; nothing for other types.
std::optional<size_t> vector_dimension(const DataType& column);

// Whether numbers have a null or NaN among them. A vector with one has no distance to others.
bool has_holes(const Array& items);
// How many vectors of a column have one, those of lists included.
size_t count_vectors_with_holes(const Array& column);

}  // namespace tamber
