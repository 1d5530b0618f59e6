// Columns and batches of them, as Arrow lays them out in memory.
#pragma once

#include <span>

#include "platform/arrow/bitmap.h"
#include "platform/arrow/type.h"

namespace tamber::platform {

struct Array;
using ArrayPtr = std::shared_ptr<const Array>;

// One column: its type, its length and what its layout needs. Immutable once shared.
//
// Buffers and children always begin at row 0 of the array, so nobody has an offset to forget: slicing a column slices
// what it holds, without copying values. Only bits keep an offset, inside their Bitmap.
struct Array {
  TypePtr type;
  size_t length = 0;
  Bitmap validity;                 // absent: every row is valid
  Buffer values;                   // Fixed: the values; Dictionary: the keys; Bytes and List: length + 1 offsets
  Bitmap bits;                     // Bits: the values
  Buffer bytes;                    // Bytes: what the offsets point into; the first offset may be above 0
  std::vector<ArrayPtr> children;  // Struct: a column a field, as long as this; FixedList: length × size items;
                                   // List: the items, of which the offsets tell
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
  // Value i of any Bytes layout or of FixedSizeBinary. Loops over many use TextColumn.
  std::string_view text(size_t i) const;

  ArrayPtr slice(size_t offset, size_t length) const;
};

// A text or binary column's values without the look at its type for each.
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

// Whether row i has a value: a dictionary's row is also null where its key points at a null.
Bitmap logical_validity(const Array& array);

// Arrays from their parts, which must fit; use check() for parts from outside.
ArrayPtr make_fixed(TypePtr type, size_t length, Buffer values, Bitmap validity = {});
template <class T>
ArrayPtr make_fixed(TypePtr type, std::vector<T> values, Bitmap validity = {}) {
  size_t length = values.size();
  return make_fixed(std::move(type), length, Buffer::adopt(std::move(values)), std::move(validity));
}
ArrayPtr make_boolean(Bitmap values, Bitmap validity = {});
ArrayPtr make_bytes(TypePtr type, size_t length, Buffer offsets, Buffer bytes, Bitmap validity = {});
ArrayPtr make_list(TypePtr type, size_t length, Buffer offsets, ArrayPtr items, Bitmap validity = {});
ArrayPtr make_fixed_list(TypePtr type, size_t length, ArrayPtr items, Bitmap validity = {});
ArrayPtr make_struct(TypePtr type, size_t length, std::vector<ArrayPtr> children, Bitmap validity = {});
ArrayPtr make_dictionary(TypePtr type, size_t length, Buffer keys, ArrayPtr dictionary, Bitmap validity = {});
ArrayPtr make_text(const std::vector<std::string>& values, TypePtr type = utf8());

// The same values under other nulls; `validity` replaces, it does not combine.
ArrayPtr with_validity(const Array& array, Bitmap validity);
// The same values called by another type of the same layout; children keep theirs.
ArrayPtr with_type(const Array& array, TypePtr type);
// The same, children too: for types that differ in names, nullability and metadata of nested fields only, which is what
// same_layout() tells.
ArrayPtr retyped(const Array& array, const TypePtr& type);
bool same_layout(const DataType& left, const DataType& right);

// `length` nulls of any type, nested ones included; a length of 0 gives the empty array.
ArrayPtr make_nulls(const TypePtr& type, size_t length);

// Deep equality of rows: types equal, nulls equal whatever lies beneath, floats by value with NaN equal to itself,
// dictionaries by what their keys mean.
bool equal(const Array& left, const Array& right);
// The same for one row of each; types must be equal.
bool equal_rows(const Array& left, size_t i, const Array& right, size_t j);

// Checks everything that a reader of the array relies on: buffer sizes, offsets ascending and inside, keys in range,
// children's lengths. With `text`, also that each text is UTF-8. Arrays from files, the network and JavaScript pass
// through here before anything else sees them.
Result<> check(const Array& array, bool text);

// The bytes that these rows take, whatever larger buffers they are slices of.
size_t sliced_size(const Array& array);

// A copy that keeps none of the old buffers alive.
ArrayPtr deep_copy(const Array& array);

// Columns of one length under a schema. A value: copies share the columns.
struct RecordBatch {
  ArrowSchemaPtr schema;
  size_t num_rows = 0;  // explicit, since a batch may have rows and no columns
  std::vector<ArrayPtr> columns;

  // Checks columns against the schema: count, lengths, types, no null where none may be. Without columns `num_rows`
  // must be given.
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
// A batch seen as one struct column, and back. The struct has no nulls of its own.
ArrayPtr to_struct(const RecordBatch& batch);
RecordBatch from_struct(const Array& array, Metadata schema_metadata = {});
bool equal(const RecordBatch& left, const RecordBatch& right);
size_t sliced_size(const RecordBatch& batch);

// Batches, pulled by one consumer. An empty optional is the end, and stays so; after an error there is nothing more.
// Dropping a stream stops all work behind it.
class BatchStream {
 public:
  virtual ~BatchStream() = default;
  virtual const ArrowSchemaPtr& schema() const = 0;
  virtual Result<std::optional<RecordBatch>> next() = 0;
};
using BatchStreamPtr = std::unique_ptr<BatchStream>;

BatchStreamPtr stream_of(ArrowSchemaPtr schema, std::vector<RecordBatch> batches);
Result<std::vector<RecordBatch>> collect(BatchStream& stream);

}  // namespace tamber::platform
