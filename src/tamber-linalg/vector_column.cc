#include "tamber-linalg/vector_column.h"

#include <fmt/format.h>

namespace tamber {

std::optional<size_t> vector_dimension(const DataType& column) {
  const DataType& vector = column.id == TypeId::List ? *column.item()->type : column;
  if (vector.id != TypeId::FixedSizeList || vector.size < 0) return std::nullopt;
  return vector.size;
}

Result<VectorType> vector_type(const TypePtr& column) {
  bool in_lists = column->id == TypeId::List;
  const TypePtr& vector = in_lists ? column->item()->type : column;
  auto dimension = vector_dimension(*column);
  if (!dimension)
    return fail(kIndexError,
                "Data type is not a vector (FixedSizeListArray or List<FixedSizeListArray>), but " + vector->display());
  const TypePtr& item = vector->item()->type;
  static constexpr TypeId kItems[] = {TypeId::Int8, TypeId::UInt8, TypeId::Float16, TypeId::Float32, TypeId::Float64};
  if (std::ranges::find(kItems, item->id) == std::end(kItems))
    return fail(kIndexError,
                "vector element is not expected type (Float16/Float32/Float64 or UInt8): " + item->display());
  if (*dimension == 0) return fail(kIndexError, "vectors without elements cannot be compared");
  return VectorType{column, item, *dimension, in_lists};
}

Result<VectorType> vector_type(const Schema& schema, std::string_view column) {
  const Field* field = schema.field(column);
  if (!field) return fail(kIndexError, fmt::format("column {} does not exist in schema {}", column, schema.display()));
  return vector_type(field->type());
}

}  // namespace tamber
