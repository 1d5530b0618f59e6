#include "platform/arrow/array.h"

#include <fmt/format.h>

#include <cmath>

#include "platform/arrow/check.h"
#include "platform/arrow/float16.h"
#include "platform/arrow/utf8.h"

namespace tamber::platform {
namespace {

template <class Fill>
ArrayPtr build(TypePtr type, size_t length, Bitmap validity, Fill fill) {
  auto array = std::make_shared<Array>();
  array->type = std::move(type);
  array->length = length;
  array->validity = std::move(validity);
  fill(*array);
  return array;
}

size_t offset_width(Layout layout) { return layout == Layout::Bytes32 || layout == Layout::List32 ? 4 : 8; }

int64_t offset_at(const Array& array, size_t i) {
  return offset_width(layout_of(*array.type)) == 4 ? array.offsets<int32_t>()[i] : array.offsets<int64_t>()[i];
}

std::unexpected<Error> damaged(const Array& array, std::string what) {
  return fail(kInvalidArgument, fmt::format("{} array of {} rows: {}", array.type->display(), array.length, what));
}

template <class Offset>
Result<> check_offsets(const Array& array, size_t within) {
  auto offsets = array.offsets<Offset>();
  bool ascending = offsets[0] >= 0;
  for (size_t i = 0; i < array.length; ++i) ascending &= offsets[i] <= offsets[i + 1];
  if (!ascending) return damaged(array, "offsets do not ascend");
  if (static_cast<uint64_t>(offsets[array.length]) > within)
    return damaged(array, fmt::format("last offset {} of {}", offsets[array.length], within));
  return {};
}

template <class Offset>
Result<> check_text(const Array& array) {
  auto offsets = array.offsets<Offset>();
  std::string_view bytes(reinterpret_cast<const char*>(array.bytes.data()) + offsets[0],
                         static_cast<size_t>(offsets[array.length] - offsets[0]));
  bool sound = is_utf8(bytes);
  for (size_t i = 1; i < array.length && sound; ++i)
    if (auto at = static_cast<size_t>(offsets[i] - offsets[0]); at < bytes.size()) sound = (bytes[at] & 0xC0) != 0x80;
  if (sound) return {};
  // Values under nulls are undefined, so check the valid rows only.
  TextColumn<Offset> texts(array);
  for (size_t i = 0; i < array.length; ++i)
    if (array.is_valid(i) && !is_utf8(texts[i])) return damaged(array, fmt::format("row {} is not UTF-8", i));
  return {};
}

template <class Key>
Result<> check_keys(const Array& array) {
  auto keys = array.as<Key>();
  size_t entries = array.dictionary->length;
  for (size_t i = 0; i < keys.size(); ++i)
    if (static_cast<std::make_unsigned_t<Key>>(keys[i]) >= entries && array.is_valid(i))
      return damaged(array, fmt::format("key {} of row {} is outside of {} entries", keys[i], i, entries));
  return {};
}

template <class T>
bool equal_floats(const Array& a, size_t i, const Array& b, size_t j) {
  double x = static_cast<double>(a.as<T>()[i]), y = static_cast<double>(b.as<T>()[j]);
  return x == y || (std::isnan(x) && std::isnan(y));
}

// A dictionary's row is also null where its key points at a null.
bool logically_null(const Array& array, size_t i) {
  return array.is_null(i) || (array.dictionary && array.dictionary->is_null(key_at(array, i)));
}

class VectorStream final : public BatchStream {
 public:
  VectorStream(ArrowSchemaPtr schema, std::vector<RecordBatch> batches)
      : schema_(std::move(schema)), batches_(std::move(batches)) {}
  const ArrowSchemaPtr& schema() const override { return schema_; }
  Result<std::optional<RecordBatch>> next() override {
    if (at_ == batches_.size()) return std::nullopt;
    return std::exchange(batches_[at_++], {});
  }

 private:
  ArrowSchemaPtr schema_;
  std::vector<RecordBatch> batches_;
  size_t at_ = 0;
};

Buffer copy_offsets(const Array& array) {
  // Offsets of a slice start anywhere; the copy's start at 0.
  auto rebase = [&]<class Offset>(Offset) {
    auto offsets = array.offsets<Offset>();
    MutableBuffer copy(offsets.size_bytes());
    for (size_t i = 0; i < offsets.size(); ++i) copy.as<Offset>()[i] = offsets[i] - offsets[0];
    return std::move(copy).freeze();
  };
  return offset_width(layout_of(*array.type)) == 4 ? rebase(int32_t()) : rebase(int64_t());
}

Bitmap copy_bits(const Bitmap& bits) {
  if (!bits.present()) return {};
  BitmapBuilder copy(bits.length());
  copy.append(bits);
  return std::move(copy).finish();
}

// Offsets like "+05:30" are also written without the colon.
bool same_zone(std::optional<std::string> left, std::optional<std::string> right) {
  for (auto* zone : {&left, &right})
    if (*zone) std::erase(**zone, ':');
  return left == right;
}

}  // namespace

bool equal_rows(const Array& a, size_t i, const Array& b, size_t j) {
  if (bool null = logically_null(a, i); null || logically_null(b, j)) return null && logically_null(b, j);
  auto equal_items = [&](size_t from, size_t count, size_t other, size_t other_count) {
    if (count != other_count) return false;
    for (size_t k = 0; k < count; ++k)
      if (!equal_rows(*a.children[0], from + k, *b.children[0], other + k)) return false;
    return true;
  };
  switch (layout_of(*a.type)) {
    case Layout::Null: return true;
    case Layout::Bits: return a.bits[i] == b.bits[j];
    case Layout::Bytes32:
    case Layout::Bytes64: return a.text(i) == b.text(j);
    case Layout::List32:
    case Layout::List64: {
      auto from = offset_at(a, i), other = offset_at(b, j);
      return equal_items(from, offset_at(a, i + 1) - from, other, offset_at(b, j + 1) - other);
    }
    case Layout::FixedList: {
      size_t n = a.type->size;
      return equal_items(i * n, n, j * n, n);
    }
    case Layout::Struct:
      for (size_t k = 0; k < a.children.size(); ++k)
        if (!equal_rows(*a.children[k], i, *b.children[k], j)) return false;
      return true;
    case Layout::Dictionary: return equal_rows(*a.dictionary, key_at(a, i), *b.dictionary, key_at(b, j));
    case Layout::Fixed: break;
  }
  if (a.type->id == TypeId::Float64) return equal_floats<double>(a, i, b, j);
  if (a.type->id == TypeId::Float32) return equal_floats<float>(a, i, b, j);
  if (a.type->id == TypeId::Float16) return equal_floats<Float16>(a, i, b, j);
  size_t width = *byte_width(*a.type);
  return width == 0 || std::memcmp(a.values.data() + i * width, b.values.data() + j * width, width) == 0;
}

std::string_view Array::text(size_t i) const {
  switch (layout_of(*type)) {
    case Layout::Bytes32: return TextColumn<int32_t>(*this)[i];
    case Layout::Bytes64: return TextColumn<int64_t>(*this)[i];
    case Layout::Dictionary: {
      size_t key = key_at(*this, i);
      return key < dictionary->length ? dictionary->text(key) : std::string_view();  // keys under nulls may be anything
    }
    default: {
      size_t width = byte_width(*type).value_or(0);
      return {reinterpret_cast<const char*>(values.data()) + i * width, width};
    }
  }
}

ArrayPtr Array::slice(size_t offset, size_t rows) const {
  auto part = std::make_shared<Array>(*this);
  part->length = rows;
  if (validity.present()) part->validity = validity.slice(offset, rows);
  switch (layout_of(*type)) {
    case Layout::Null: break;
    case Layout::Bits: part->bits = bits.slice(offset, rows); break;
    case Layout::Fixed:
    case Layout::Dictionary: {
      size_t width = *byte_width(*type);
      part->values = values.slice(offset * width, rows * width);
      break;
    }
    case Layout::Bytes32:
    case Layout::Bytes64:
    case Layout::List32:
    case Layout::List64: {
      size_t width = offset_width(layout_of(*type));
      part->values = values.slice(offset * width, (rows + 1) * width);
      break;
    }
    case Layout::FixedList: part->children[0] = children[0]->slice(offset * type->size, rows * type->size); break;
    case Layout::Struct:
      for (auto& child : part->children) child = child->slice(offset, rows);
      break;
  }
  return part;
}

Bitmap logical_validity(const Array& array) {
  if (array.type->id == TypeId::Null) {
    BitmapBuilder none(array.length);
    none.append(array.length, false);
    return std::move(none).finish();
  }
  if (array.type->id != TypeId::Dictionary || array.dictionary->null_count() == 0) return array.validity;
  BitmapBuilder valid(array.length);
  for (size_t i = 0; i < array.length; ++i) valid.append(!logically_null(array, i));
  return std::move(valid).finish();
}

ArrayPtr make_fixed(TypePtr type, size_t length, Buffer values, Bitmap validity) {
  return build(std::move(type), length, std::move(validity), [&](Array& a) { a.values = std::move(values); });
}
ArrayPtr make_boolean(Bitmap values, Bitmap validity) {
  return build(boolean(), values.length(), std::move(validity), [&](Array& a) { a.bits = std::move(values); });
}
ArrayPtr make_bytes(TypePtr type, size_t length, Buffer offsets, Buffer bytes, Bitmap validity) {
  return build(std::move(type), length, std::move(validity), [&](Array& a) {
    a.values = std::move(offsets);
    a.bytes = std::move(bytes);
  });
}
ArrayPtr make_list(TypePtr type, size_t length, Buffer offsets, ArrayPtr items, Bitmap validity) {
  return build(std::move(type), length, std::move(validity), [&](Array& a) {
    a.values = std::move(offsets);
    a.children.push_back(std::move(items));
  });
}
ArrayPtr make_fixed_list(TypePtr type, size_t length, ArrayPtr items, Bitmap validity) {
  return build(std::move(type), length, std::move(validity), [&](Array& a) { a.children.push_back(std::move(items)); });
}
ArrayPtr make_struct(TypePtr type, size_t length, std::vector<ArrayPtr> children, Bitmap validity) {
  return build(std::move(type), length, std::move(validity), [&](Array& a) { a.children = std::move(children); });
}
ArrayPtr make_dictionary(TypePtr type, size_t length, Buffer keys, ArrayPtr dictionary, Bitmap validity) {
  return build(std::move(type), length, std::move(validity), [&](Array& a) {
    a.values = std::move(keys);
    a.dictionary = std::move(dictionary);
  });
}

ArrayPtr make_text(const std::vector<std::string>& values, TypePtr type) {
  bool large = layout_of(*type) == Layout::Bytes64;
  MutableBuffer offsets, bytes;
  auto mark = [&] {
    large ? offsets.append_value(int64_t(bytes.size())) : offsets.append_value(int32_t(bytes.size()));
  };
  mark();
  for (const auto& value : values) {
    bytes.append(value);
    mark();
  }
  return make_bytes(std::move(type), values.size(), std::move(offsets).freeze(), std::move(bytes).freeze());
}

ArrayPtr with_validity(const Array& array, Bitmap validity) {
  auto copy = std::make_shared<Array>(array);
  copy->validity = std::move(validity);
  return copy;
}
ArrayPtr with_type(const Array& array, TypePtr type) {
  auto copy = std::make_shared<Array>(array);
  copy->type = std::move(type);
  return copy;
}

ArrayPtr retyped(const Array& array, const TypePtr& type) {
  auto copy = std::make_shared<Array>(array);
  copy->type = type;
  for (size_t i = 0; i < copy->children.size(); ++i)
    copy->children[i] = retyped(*copy->children[i], type->fields[i]->type);
  if (copy->dictionary) copy->dictionary = retyped(*copy->dictionary, type->value);
  return copy;
}

bool same_layout(const DataType& left, const DataType& right) {
  if (left.id != right.id || left.unit != right.unit || left.size != right.size || left.precision != right.precision ||
      left.scale != right.scale || left.fields.size() != right.fields.size())
    return false;
  if (left.timezone != right.timezone && !same_zone(left.timezone, right.timezone)) return false;
  for (size_t i = 0; i < left.fields.size(); ++i)
    if (!same_layout(*left.fields[i]->type, *right.fields[i]->type)) return false;
  return !left.key || (*left.key == *right.key && same_layout(*left.value, *right.value));
}

ArrayPtr make_nulls(const TypePtr& type, size_t length) {
  auto zeros = [](size_t size) {
    MutableBuffer bytes;
    bytes.pad(size);
    return std::move(bytes).freeze();
  };
  return build(type, length, {}, [&](Array& a) {
    if (length > 0 && type->id != TypeId::Null) {
      BitmapBuilder none(length);
      none.append(length, false);
      a.validity = std::move(none).finish();
    }
    switch (layout_of(*type)) {
      case Layout::Null: break;
      case Layout::Bits: a.bits = Bitmap(zeros(length / 8 + 1), 0, length); break;
      case Layout::Fixed: a.values = zeros(length * *byte_width(*type)); break;
      case Layout::Dictionary:
        a.values = zeros(length * *byte_width(*type));
        a.dictionary = make_nulls(type->value, 0);
        break;
      case Layout::Bytes32:
      case Layout::Bytes64: a.values = zeros((length + 1) * offset_width(layout_of(*type))); break;
      case Layout::List32:
      case Layout::List64:
        a.values = zeros((length + 1) * offset_width(layout_of(*type)));
        a.children.push_back(make_nulls(type->item()->type, 0));
        break;
      case Layout::FixedList: a.children.push_back(make_nulls(type->item()->type, length * type->size)); break;
      case Layout::Struct:
        for (const auto& child : type->fields) a.children.push_back(make_nulls(child->type, length));
        break;
    }
  });
}

bool equal(const Array& left, const Array& right) {
  if (left.length != right.length || *left.type != *right.type) return false;
  for (size_t i = 0; i < left.length; ++i)
    if (!equal_rows(left, i, right, i)) return false;
  return true;
}

Result<> check_parts(const Array& array, bool text, bool dictionaries) {
  if (!array.type) return fail(kInvalidArgument, "an array without a type");
  const DataType& type = *array.type;
  size_t rows = array.length;
  if (rows > (size_t(1) << 58)) return damaged(array, "too long");
  auto needs = [&](const Buffer& buffer, size_t count, size_t width, const char* what) -> Result<> {
    if (width == 0) return {};
    if (buffer.size() / width < count)
      return damaged(array, fmt::format("{} of {} bytes for {} times {}", what, buffer.size(), count, width));
    // SIMD code needs aligned numbers of up to 16 bytes. Values of other widths are only ever copied.
    size_t alignment = type.id == TypeId::FixedSizeBinary ? 1 : std::min<size_t>(width & -width, 16);
    if (reinterpret_cast<uintptr_t>(buffer.data()) % alignment != 0)
      return damaged(array, fmt::format("{} at an odd address", what));
    return {};
  };
  auto check_bits = [&](const Bitmap& bits, const char* what) -> Result<> {
    if (bits.length() != rows || bits.buffer().size() * 8 < bits.offset() + rows) return damaged(array, what);
    return {};
  };
  auto child_rows = [&](size_t child, size_t count) -> Result<> {
    if (array.children.size() != type.fields.size()) return damaged(array, "wrong number of children");
    if (!array.children[child]) return damaged(array, fmt::format("child {} is null", child));
    const Array& items = *array.children[child];
    if (items.length != count)
      return damaged(array, fmt::format("child {} has {} rows instead of {}", child, items.length, count));
    if (*items.type != *type.fields[child]->type)
      return damaged(array, fmt::format("child {} has another type", child));
    return check_parts(items, text, dictionaries);
  };
  if (array.validity.present()) TRY(check_bits(array.validity, "validity bitmap too short"));
  Layout layout = layout_of(type);
  switch (layout) {
    case Layout::Null: return {};
    case Layout::Bits: return check_bits(array.bits, "values too short");
    case Layout::Fixed:
      if (!byte_width(type) || type.size < 0) return damaged(array, "no such values");
      return needs(array.values, rows, *byte_width(type), "values");
    case Layout::Bytes32:
      TRY(needs(array.values, rows + 1, 4, "offsets"));
      TRY(check_offsets<int32_t>(array, array.bytes.size()));
      if (text && is_text(type.id)) return check_text<int32_t>(array);
      return {};
    case Layout::Bytes64:
      TRY(needs(array.values, rows + 1, 8, "offsets"));
      TRY(check_offsets<int64_t>(array, array.bytes.size()));
      if (text && is_text(type.id)) return check_text<int64_t>(array);
      return {};
    case Layout::List32:
    case Layout::List64: {
      if (array.children.size() != 1) return damaged(array, "no items");
      size_t items = array.children[0]->length;
      TRY(needs(array.values, rows + 1, offset_width(layout), "offsets"));
      TRY(layout == Layout::List32 ? check_offsets<int32_t>(array, items) : check_offsets<int64_t>(array, items));
      return child_rows(0, items);
    }
    case Layout::FixedList: {
      size_t items = 0;
      if (type.size < 0 || __builtin_mul_overflow(rows, static_cast<size_t>(type.size), &items))
        return damaged(array, "size out of range");
      return child_rows(0, items);
    }
    case Layout::Struct:
      if (array.children.size() != type.fields.size()) return damaged(array, "wrong number of children");
      for (size_t i = 0; i < array.children.size(); ++i) TRY(child_rows(i, rows));
      return {};
    case Layout::Dictionary: {
      if (!is_integer(type.key->id)) return damaged(array, "keys are no integers");
      if (!array.dictionary || *array.dictionary->type != *type.value) return damaged(array, "no such dictionary");
      TRY(needs(array.values, rows, *byte_width(type), "keys"));
      if (dictionaries) TRY(check(*array.dictionary, text));
      switch (type.key->id) {
        case TypeId::Int8: return check_keys<int8_t>(array);
        case TypeId::Int16: return check_keys<int16_t>(array);
        case TypeId::Int32: return check_keys<int32_t>(array);
        case TypeId::Int64: return check_keys<int64_t>(array);
        case TypeId::UInt8: return check_keys<uint8_t>(array);
        case TypeId::UInt16: return check_keys<uint16_t>(array);
        case TypeId::UInt32: return check_keys<uint32_t>(array);
        default: return check_keys<uint64_t>(array);
      }
    }
  }
  return {};
}

namespace {

// With `shared`, also validity, which may be left out, and dictionaries, which other arrays may have too.
size_t size_of(const Array& array, bool shared) {
  size_t size = shared && array.validity.present() ? (array.length + 7) / 8 : 0;
  Layout layout = layout_of(*array.type);
  switch (layout) {
    case Layout::Null: break;
    case Layout::Bits: size += (array.length + 7) / 8; break;
    case Layout::Dictionary:
      if (shared) size += size_of(*array.dictionary, shared);
      [[fallthrough]];
    case Layout::Fixed: size += array.length * *byte_width(*array.type); break;
    case Layout::Bytes32:
    case Layout::Bytes64:
      size += (array.length + 1) * offset_width(layout) + (offset_at(array, array.length) - offset_at(array, 0));
      break;
    case Layout::List32:
    case Layout::List64: {
      size_t first = offset_at(array, 0), count = offset_at(array, array.length) - first;
      size += (array.length + 1) * offset_width(layout) + size_of(*array.children[0]->slice(first, count), shared);
      break;
    }
    case Layout::FixedList:
    case Layout::Struct:
      for (const auto& child : array.children) size += size_of(*child, shared);
      break;
  }
  return size;
}

}  // namespace

Result<> check(const Array& array, bool text) { return check_parts(array, text, true); }

size_t sliced_size(const Array& array) { return size_of(array, true); }

size_t least_size(const Array& array) { return size_of(array, false); }

ArrayPtr deep_copy(const Array& array) {
  auto copy = std::make_shared<Array>();
  copy->type = array.type;
  copy->length = array.length;
  copy->validity = copy_bits(array.validity);
  switch (layout_of(*array.type)) {
    case Layout::Null: break;
    case Layout::Bits: copy->bits = copy_bits(array.bits); break;
    case Layout::Dictionary: copy->dictionary = deep_copy(*array.dictionary); [[fallthrough]];
    case Layout::Fixed:
      copy->values = Buffer::copy_of(array.values.bytes().first(array.length * *byte_width(*array.type)));
      break;
    case Layout::Bytes32:
    case Layout::Bytes64: {
      size_t first = offset_at(array, 0), count = offset_at(array, array.length) - first;
      copy->values = copy_offsets(array);
      copy->bytes = Buffer::copy_of(array.bytes.bytes().subspan(first, count));
      break;
    }
    case Layout::List32:
    case Layout::List64: {
      size_t first = offset_at(array, 0), count = offset_at(array, array.length) - first;
      copy->values = copy_offsets(array);
      copy->children.push_back(deep_copy(*array.children[0]->slice(first, count)));
      break;
    }
    case Layout::FixedList:
    case Layout::Struct:
      for (const auto& child : array.children) copy->children.push_back(deep_copy(*child));
      break;
  }
  return copy;
}

Result<RecordBatch> RecordBatch::make(ArrowSchemaPtr schema, std::vector<ArrayPtr> columns,
                                      std::optional<size_t> num_rows) {
  TRY(check(schema));
  if (columns.size() != schema->fields.size())
    return fail(kInvalidArgument, fmt::format("number of columns({}) must match number of fields({}) in schema",
                                              columns.size(), schema->fields.size()));
  if (columns.empty() && !num_rows)
    return fail(kInvalidArgument, "must either specify a row count or at least one column");
  if (std::ranges::count(columns, nullptr)) return fail(kInvalidArgument, "a column is null");
  size_t rows = num_rows.value_or(columns.empty() ? 0 : columns[0]->length);
  for (size_t i = 0; i < columns.size(); ++i) {
    const ArrowField& field = *schema->fields[i];
    if (columns[i]->length != rows)
      return fail(kInvalidArgument, "all columns in a record batch must have the same length");
    if (*columns[i]->type != *field.type)
      return fail(kInvalidArgument, fmt::format("column types must match schema types, expected {} but found {} at "
                                                "column index {}",
                                                field.type->display(), columns[i]->type->display(), i));
    if (!field.nullable && field.type->id != TypeId::Null && columns[i]->null_count() > 0)
      return fail(kInvalidArgument,
                  fmt::format("Column '{}' is declared as non-nullable but contains null values", field.name));
  }
  return RecordBatch{std::move(schema), rows, std::move(columns)};
}

const Array* RecordBatch::find(std::string_view name) const {
  auto index = schema->index_of(name);
  return index ? columns[*index].get() : nullptr;
}

RecordBatch RecordBatch::slice(size_t offset, size_t length) const {
  RecordBatch part{schema, length, {}};
  for (const auto& column : columns) part.columns.push_back(column->slice(offset, length));
  return part;
}

RecordBatch RecordBatch::project(std::span<const size_t> positions) const {
  std::vector<ArrowFieldPtr> fields;
  std::vector<ArrayPtr> chosen;
  for (size_t i : positions) {
    fields.push_back(schema->fields[i]);
    chosen.push_back(columns[i]);
  }
  return {platform::schema(std::move(fields), schema->metadata), num_rows, std::move(chosen)};
}

RecordBatch make_empty(const ArrowSchemaPtr& schema) {
  RecordBatch batch{schema, 0, {}};
  for (const auto& field : schema->fields) batch.columns.push_back(make_nulls(field->type, 0));
  return batch;
}

ArrayPtr to_struct(const RecordBatch& batch) {
  return make_struct(struct_type(batch.schema->fields), batch.num_rows, batch.columns);
}
RecordBatch from_struct(const Array& array, Metadata metadata) {
  return {schema(array.type->fields, std::move(metadata)), array.length, array.children};
}

bool equal(const RecordBatch& left, const RecordBatch& right) {
  if (left.num_rows != right.num_rows || !(*left.schema == *right.schema)) return false;
  for (size_t i = 0; i < left.columns.size(); ++i)
    if (!equal(*left.columns[i], *right.columns[i])) return false;
  return true;
}

size_t sliced_size(const RecordBatch& batch) {
  size_t size = 0;
  for (const auto& column : batch.columns) size += size_of(*column, true);
  return size;
}

size_t least_size(const RecordBatch& batch) {
  size_t size = 0;
  for (const auto& column : batch.columns) size += size_of(*column, false);
  return size;
}

BatchStreamPtr stream_of(ArrowSchemaPtr schema, std::vector<RecordBatch> batches) {
  return std::make_unique<VectorStream>(std::move(schema), std::move(batches));
}

Result<std::vector<RecordBatch>> collect(BatchStream& stream) {
  std::vector<RecordBatch> batches;
  while (auto batch = TRY(stream.next())) batches.push_back(std::move(*batch));
  return batches;
}

}  // namespace tamber::platform
