// Packed structs: a row-major encoding of structs with fixed-width members, without padding.
#pragma once

#include <cstring>

#include "platform/arrow/array.h"
#include "tamber-core/schema.h"

namespace tamber {

// The members of all packed structs of a file, in the order in which they are stored.
class PackedMembers {
 public:
  PackedMembers(const Schema& schema, bool (*is_packed)(const Field&));

  // The type of the struct as it is stored, with all members. Reads decode this, and then select().
  TypePtr stored_type(const Field& field) const;
  // Projects `all`, an array of the stored type, to the members that `field` has. What the file doesn't have is null.
  // Fails if that can't be, or if the file has a member with another type.
  Result<ArrayPtr> select(const Array& all, const Field& field, const TypePtr& type) const;

 private:
  std::map<int32_t, std::vector<Field>> members_;
};

// The size of a row in bytes; nullopt if a member is not of fixed width in whole bytes.
inline std::optional<size_t> packed_width(const platform::DataType& type) {
  size_t sum = 0;
  for (const auto& member : type.fields) {
    auto width = member->type->id == platform::TypeId::Dictionary ? std::nullopt : byte_width(*member->type);
    if (!width || *width == 0) return std::nullopt;
    sum += *width;
  }
  return type.id == platform::TypeId::Struct && sum > 0 ? std::optional(sum) : std::nullopt;
}

// Strided copy of `count` values of `width` bytes. A step is the distance between the starts of two values: the width
// in a column, the row size in packed rows.
inline void copy_values(size_t count, size_t width, const uint8_t* from, size_t from_step, uint8_t* to,
                        size_t to_step) {
  auto copy = [&](auto fixed) {
    for (size_t i = 0; i < count; ++i) std::memcpy(to + i * to_step, from + i * from_step, fixed);
  };
  // memcpy() with a constant size compiles to one instruction.
  if (width == 4) return copy(std::integral_constant<size_t, 4>());
  if (width == 8) return copy(std::integral_constant<size_t, 8>());
  copy(width);
}

}  // namespace tamber
