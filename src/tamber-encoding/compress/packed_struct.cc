/*
 * Stores structs of fixed-width members row by row, as if each row were one fixed-size binary
 * value. The writer interleaves the members and leaves chunking to flat_chunks(); the reader lets
 * a flat reader fetch the rows and then spreads them over the children. Both sides take the place
 * of a member from the widths of those before it.
 */
#include "tamber-encoding/compress/kinds.h"
#include "tamber-encoding/packed_rows.h"

namespace tamber {
namespace {

// The size of a row in bytes; 0 if a member is not of fixed width in whole bytes.
size_t row_width(const DataType& type) {
  // Members follow each other without alignment: an int32 and an int64 make 12 bytes. A struct
  // without members also gives 0 and is refused by the callers.
  size_t width = 0;
  for (const auto& field : type.fields) {
    if (layout_of(*field->type) != Layout::Fixed) return 0;
    width += *byte_width(*field->type);
  }
  return width;
}

class PackedStructReader : public ValueReader {
 public:
  PackedStructReader(TypePtr type, ValueReaderPtr rows) : type_(std::move(type)), rows_(std::move(rows)) {}

  Result<> read_chunk(std::span<const std::span<const uint8_t>> parts, size_t count, RowRange wanted,
                      ValueBuilder& to) const override {
    size_t stride = row_width(*type_);
    ValueBuilder rows(fixed_size_binary(static_cast<int32_t>(stride)));
    // Only the wanted rows are fetched, into a builder of their own, so the copies below start at
    // its first byte.
    TRY(rows_->read_chunk(parts, count, wanted, rows));
    const uint8_t* field = rows.values.data();
    for (ValueBuilder& child : to.children) {
      // Copies one member at a time, stepping by `stride` through the rows. For an int32 and an
      // int64, `field` starts at byte 0 and then at byte 4.
      size_t width = *byte_width(*child.type), before = child.values.size();
      child.values.resize(before + wanted.size() * width);
      copy_values(wanted.size(), width, field, stride, child.values.data() + before, width);
      field += width;
    }
    return {};
  }

 private:
  TypePtr type_;
  ValueReaderPtr rows_;
};

}  // namespace

Result<ChunkedValues> packed_struct_chunks(const Array& values, size_t most) {
  size_t stride = row_width(*values.type);
  if (stride == 0)
    return fail(kNotSupported, "Packed struct encoder currently only implemented for fixed-width data blocks");
  MutableBuffer rows(values.length * stride);
  uint8_t* field = rows.data();
  encodings::PackedStructFixedWidthMiniBlock description;
  for (const ArrayPtr& child : values.children) {
    // Levels store the nulls of the struct, but not those of its members. The values of null structs are arbitrary.
    for (size_t i = 0; child->validity.present() && i < values.length; ++i)
      if (values.is_valid(i) && child->is_null(i))
        return fail(kInvalidInput, "Packed struct encoder cannot pack nullable fixed-width data blocks");
    size_t width = *byte_width(*child->type);
    copy_values(values.length, width, child->values.data(), width, field, stride);
    field += width;
    description.add_bits_per_values(static_cast<uint32_t>(width * 8));
  }
  auto type = fixed_size_binary(static_cast<int32_t>(stride));
  // The flat description is moved into the packed one first, and only then does the packed one
  // take its place in `chunked`.
  ChunkedValues chunked = TRY(flat_chunks(*make_fixed(type, values.length, std::move(rows).freeze()), most));
  *description.mutable_flat() = std::move(chunked.description);
  *chunked.description.mutable_packed_struct_fixed_width_mini_block() = std::move(description);
  return chunked;
}

Result<ValueReaderPtr> open_packed_struct(const encodings::PackedStructFixedWidthMiniBlock& packed,
                                          const TypePtr& type) {
  size_t width = type->id == TypeId::Struct ? row_width(*type) : 0;
  // A width above 0 means that all members are of fixed width, so the loop can ask for their byte
  // widths. An int32 and an int64 must be described as 32 and 64 bits.
  bool fits = width > 0 && packed.bits_per_values_size() == static_cast<int>(type->fields.size());
  for (int i = 0; fits && i < packed.bits_per_values_size(); ++i)
    fits = packed.bits_per_values(i) == *byte_width(*type->fields[i]->type) * 8;
  if (!fits) return damaged("its packed structs are not of type " + type->display());
  return std::make_unique<PackedStructReader>(
      type, TRY(open_flat(packed.flat(), fixed_size_binary(static_cast<int32_t>(width)))));
}

}  // namespace tamber
