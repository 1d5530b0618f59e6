// Arrow arrays (columns) and record batches.
#pragma once

#include <span>

#include "platform/arrow/bitmap.h"
#include "platform/arrow/type.h"

namespace tamber::platform {

struct Array;
using ArrayPtr = std::shared_ptr<const Array>;

// One column in Arrow's memory layout. Immutable once shared.
//
// Buffers and children always begin at row 0, so there is no offset to forget: slicing an array slices its buffers,
// without copying values. Only bits keep an offset, inside their Bitmap.
struct Array {
  TypePtr type;
  size_t length = 0;
  Bitmap validity;                 // absent: every row is valid
  Buffer values;                   // Fixed: the values; Dictionary: the keys; Bytes and List: length + 1 offsets
  Bitmap bits;                     // Bits: the values
  Buffer bytes;                    // Bytes: what the offsets point into; the first offset may be above 0
  std::vector<ArrayPtr> children;  // Struct: one column per field, as long as this; FixedList: length × size items;
                                   // List: the items, into which the offsets point
  ArrayPtr dictionary;             // Dictionary: its values

  bool is_valid(size_t i) const { return type->id != TypeId::Null && (!validity.present() || validity[i]); }
  bool is_null(size_t i) const { return !is_valid(i); }
  size_t null_count() const {
    if (type->id == TypeId::Null) return length;
    return validity.present() ? length - validity.count() : 0;
  }

  // The first `length` fixed-width values, or the length + 1 offsets. T must have the width of the stored values.
  template <class T>
  std::span<const T> as() const {
    return {reinterpret_cast<const T*>(values.data()), length};
  }
  template <class Offset>
  std::span<const Offset> offsets() const {
    return {reinterpret_cast<const Offset*>(values.data()), length + 1};
  }
  // Value i of any Bytes layout or of FixedSizeBinary, or of a dictionary of these. Loops over many use TextColumn.
  std::string_view text(size_t i) const;

  ArrayPtr slice(size_t offset, size_t length) const;
};

// Access to the values of a text or binary column, without checking the type for each value.
template <class Offset>
class TextColumn {
 public:
  explicit TextColumn(const Array& array)
      : offsets_(reinterpret_cast<const Offset*>(array.values.data())),
        bytes_(reinterpret_cast<const char*>(array.bytes.data())) {}
  std::string_view operator[](size_t i) const {
    return {bytes_ + offsets_[i], static_cast<size_t>(offsets_[i + 1] - offsets_[i])};
  }

 private:
  const Offset* offsets_;
  const char* bytes_;
};

// The key of row i of a dictionary column. Inline, since loops call it for each row.
inline size_t key_at(const Array& array, size_t i) {
  return visit_width(*byte_width(*array.type->key),
                     [&](auto width) -> size_t { return array.as<decltype(width)>()[i]; });
}

// Whether row i has a value: a dictionary's row is also null where its key points at a null.
Bitmap logical_validity(const Array& array);

// Constructors. They don't validate the parts; use check() for parts from outside.
ArrayPtr make_fixed(TypePtr type, size_t length, Buffer values, Bitmap validity = {});
// Doubles aren't converted for a column of floats, nor integers: check() refuses such an array, as it has no values.
template <class T>
ArrayPtr make_fixed(TypePtr type, std::vector<T> values, Bitmap validity = {}) {
  size_t length = values.size();
  const bool fits = !type || (byte_width(*type) == sizeof(T) &&
                              (std::is_floating_point_v<T> == is_floating(type->id) || sizeof(T) == 2 ||  // a Float16
                               type->id == TypeId::FixedSizeBinary));
  if (!fits) values.clear();
  return make_fixed(std::move(type), length, Buffer::adopt(std::move(values)), std::move(validity));
}
ArrayPtr make_boolean(Bitmap values, Bitmap validity = {});
ArrayPtr make_bytes(TypePtr type, size_t length, Buffer offsets, Buffer bytes, Bitmap validity = {});
ArrayPtr make_list(TypePtr type, size_t length, Buffer offsets, ArrayPtr items, Bitmap validity = {});
ArrayPtr make_fixed_list(TypePtr type, size_t length, ArrayPtr items, Bitmap validity = {});
ArrayPtr make_struct(TypePtr type, size_t length, std::vector<ArrayPtr> children, Bitmap validity = {});
ArrayPtr make_dictionary(TypePtr type, size_t length, Buffer keys, ArrayPtr dictionary, Bitmap validity = {});
ArrayPtr make_text(const std::vector<std::string>& values, TypePtr type = utf8());

// The same values with another validity bitmap, which replaces the old one.
ArrayPtr with_validity(const Array& array, Bitmap validity);
// The same values (not copied) under another type of the same layout; children keep their types.
ArrayPtr with_type(const Array& array, TypePtr type);
// The same, for children too. The types may differ only in names, nullability and metadata of nested fields: see
// same_layout().
ArrayPtr retyped(const Array& array, const TypePtr& type);
bool same_layout(const DataType& left, const DataType& right);

// `length` nulls of any type, nested ones included; a length of 0 gives the empty array.
ArrayPtr make_nulls(const TypePtr& type, size_t length);

// Deep equality of rows: types must be equal, nulls are equal whatever their values, floats are compared by value with
// NaN equal to itself, dictionaries by their entries.
bool equal(const Array& left, const Array& right);
// The same for one row of each; types must be equal.
bool equal_rows(const Array& left, size_t i, const Array& right, size_t j);

// Validation: buffer sizes, ascending offsets within bounds, keys in range, lengths of children. With `text`, also
// UTF-8. Required for every untrusted array: from files, the network and JavaScript.
Result<> check(const Array& array, bool text);

// Size in bytes of these rows alone, even if their buffers are slices of larger ones.
size_t sliced_size(const Array& array);
// The same without dictionaries, which other arrays may share, and without validity.
size_t least_size(const Array& array);

// A copy with buffers of its own, so that the old ones can be freed.
ArrayPtr deep_copy(const Array& array);

// Columns of equal length with a schema. A value type: copies share the columns.
struct RecordBatch {
  ArrowSchemaPtr schema;
  size_t num_rows = 0;  // explicit, since a batch may have rows and no columns
  std::vector<ArrayPtr> columns;

  // Checks columns against the schema: count, lengths, types, no nulls in columns that are not nullable. Without
  // columns `num_rows` must be given.
  static Result<RecordBatch> make(ArrowSchemaPtr schema, std::vector<ArrayPtr> columns,
                                  std::optional<size_t> num_rows = {});

  template <class T>
  std::span<const T> column(size_t i) const {
    return columns[i]->as<T>();
  }
  // The first column of this name, or null.
  const Array* find(std::string_view name) const;

  RecordBatch slice(size_t offset, size_t length) const;
  RecordBatch project(std::span<const size_t> positions) const;
};

RecordBatch make_empty(const ArrowSchemaPtr& schema);
// Converts a batch to one struct column and back, without copying. The struct has no nulls of its own.
ArrayPtr to_struct(const RecordBatch& batch);
RecordBatch from_struct(const Array& array, Metadata schema_metadata = {});
bool equal(const RecordBatch& left, const RecordBatch& right);
size_t sliced_size(const RecordBatch& batch);
// What the batch adds at least to any collection of batches: the same without dictionaries, which they may share.
size_t least_size(const RecordBatch& batch);

// Stream of batches, pulled by one consumer. nullopt is the end; it is repeated, and follows an error, too. Destroying
// a stream cancels all work behind it.
class BatchStream {
 public:
  virtual ~BatchStream() = default;
  virtual const ArrowSchemaPtr& schema() const = 0;
  [[nodiscard]] virtual Result<std::optional<RecordBatch>> next() = 0;
};
using BatchStreamPtr = std::unique_ptr<BatchStream>;

BatchStreamPtr stream_of(ArrowSchemaPtr schema, std::vector<RecordBatch> batches);
Result<std::vector<RecordBatch>> collect(BatchStream& stream);

}  // namespace tamber::platform
