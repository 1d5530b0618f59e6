// Packed structs: the values of their members row by row, without anything between.
#pragma once

#include <cstring>

#include "platform/arrow/array.h"
#include "tamber-core/schema.h"

namespace tamber {

// The packed structs of a file by their field ids, each with its members in the order in which rows have them.
class PackedMembers {
 public:
  PackedMembers(const Schema& schema, bool (*is_packed)(const Field&));

  // What the pages of such a struct hold: all members, whichever of them a read wants.
  TypePtr stored_type(const Field& field) const;
  // The members that `field` has, as an array of that type. `all` is of the stored type. Fails when the file lacks one
  // of them, or has it in another type.
  Result<ArrayPtr> select(const Array& all, const Field& field, const TypePtr& type) const;

 private:
  std::map<int32_t, std::vector<Field>> members_;
};

// The bytes of a row of such a struct; nothing when not all members have values of a whole number of bytes.
inline std::optional<size_t> packed_width(const platform::DataType& type) {
  size_t sum = 0;
  for (const auto& member : type.fields) {
    auto width = member->type->id == platform::TypeId::Dictionary ? std::nullopt : byte_width(*member->type);
    if (!width) return std::nullopt;
    sum += *width;
  }
  return type.id == platform::TypeId::Struct && sum > 0 ? std::optional(sum) : std::nullopt;
}

// Copies `count` values of `width` bytes. Each begins so many bytes behind the one before: the width in a column, the
// width of all members in packed rows.
inline void copy_values(size_t count, size_t width, const uint8_t* from, size_t from_step, uint8_t* to,
                        size_t to_step) {
  auto copy = [&](auto fixed) {
    for (size_t i = 0; i < count; ++i) std::memcpy(to + i * to_step, from + i * from_step, fixed);
  };
  // A copy of a known width is a single instruction.
  if (width == 4) return copy(std::integral_constant<size_t, 4>());
  if (width == 8) return copy(std::integral_constant<size_t, 8>());
  copy(width);
}

}  // namespace tamber
