#include "tamber-linalg/vector_column.h"

#include <fmt/format.h>

#include <atomic>

#include "platform/arrow/float16.h"
#include "platform/runtime/parallel.h"

namespace tamber {
namespace {

bool is_nan(Float16 value) { return (value.bits & 0x7fff) > 0x7c00; }
bool is_nan(std::floating_point auto value) { return value != value; }

bool any_nan(auto values) {
  constexpr size_t kBlock = 64;  // lets the compiler vectorize the loop
  size_t i = 0;
  for (; i + kBlock <= values.size(); i += kBlock) {
    int found = 0;
    for (size_t j = 0; j < kBlock; ++j) found |= is_nan(values[i + j]);
    if (found) return true;
  }
  return std::any_of(values.begin() + i, values.end(), [](auto value) { return is_nan(value); });
}

bool any_nan(const Array& items, size_t begin, size_t count) {
  switch (items.type->id) {
    case TypeId::Float16: return any_nan(items.as<Float16>().subspan(begin, count));
    case TypeId::Float32: return any_nan(items.as<float>().subspan(begin, count));
    case TypeId::Float64: return any_nan(items.as<double>().subspan(begin, count));
    default: return false;
  }
}

}  // namespace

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

bool has_holes(const Array& items) { return items.null_count() > 0 || any_nan(items, 0, items.length); }

size_t count_vectors_with_null_or_nan(const Array& column) {
  if (!vector_dimension(*column.type)) return 0;
  const Array& vectors = column.type->id == TypeId::List ? *column.children[0] : column;
  const Array& items = *vectors.children[0];
  const size_t dimension = vectors.type->size;
  const bool has_nulls = items.null_count() > 0;
  std::atomic<size_t> count = 0;
  // On all cores, since every add reads all its vectors here. Fails only if the caller is cancelled.
  constexpr size_t kItems = 1 << 18;
  (void)parallel_for(vectors.length, kItems / std::max<size_t>(dimension, 1),
                     [&](size_t begin, size_t end) -> Result<> {
                       if (!has_nulls && !any_nan(items, begin * dimension, (end - begin) * dimension)) return {};
                       for (size_t row = begin; row < end; ++row) {
                         if (vectors.is_null(row)) continue;
                         bool hole = any_nan(items, row * dimension, dimension);
                         for (size_t i = 0; !hole && i < dimension; ++i) hole = items.is_null(row * dimension + i);
                         count += hole;
                       }
                       return {};
                     });
  return count;
}

Result<VectorType> vector_type(const Schema& schema, std::string_view column) {
  const Field* field = schema.field(column);
  if (!field) return fail(kIndexError, fmt::format("column {} does not exist in schema {}", column, schema.display()));
  return vector_type(field->type());
}

}  // namespace tamber
