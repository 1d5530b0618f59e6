#include <fmt/format.h>

#include <algorithm>

#include "platform/arrow/list.h"
#include "tamber-encoding/v0/format.h"

namespace tamber::v0 {
namespace {

std::unexpected<Error> other_type(const Field& field, const Array& array) {
  return fail(kInvalidInput, fmt::format("column \"{}\" of type {} was given {}", field.name, field.type()->display(),
                                         array.type->display()));
}

Result<ArrayPtr> member_of(const Array& array, const Field& field) {
  const auto& members = array.type->fields;
  auto member = std::ranges::find(members, field.name, [](const auto& each) { return each->name; });
  if (member == members.end())
    return fail(kSchemaError, fmt::format("FileWriter: schema mismatch: column {} does not exist in array: {}",
                                          field.name, array.type->display()));
  return array.children[member - members.begin()];
}

bool has_nulls(const Array& array) {
  Bitmap valid = logical_validity(array);
  if (valid.present() && !valid.all()) return true;
  return array.type->id == TypeId::FixedSizeList && has_nulls(*array.children[0]);
}

}  // namespace

bool keeps_nulls(const DataType& type) {
  const DataType& values = type.id == TypeId::Dictionary ? *type.value : type;
  return type.id == TypeId::Null || is_text(values.id) || is_bytes(values.id);
}

PageWriter::PageWriter(Schema schema) : schema_(std::move(schema)) {
  auto fields = kFormat.columns(schema_);
  if (fields.empty()) return;
  first_field_ = fields.front()->id;
  last_field_ = fields.back()->id;
  for (const Field* field : fields) {
    if (field->type_id() != TypeId::Dictionary) continue;
    ArrayPtr values = field->dictionary ? field->dictionary->values : nullptr;
    if (!values) values = make_nulls(field->type()->value, 0);
    dictionaries_.emplace(field->id, ColumnDictionary(field->type(), std::move(values)));
  }
}

Result<> PageWriter::check(const Field& field, const Array& array) {
  if (field.type_id() != TypeId::Null && (!field.nullable || !keeps_nulls(*array.type)) && has_nulls(array)) {
    if (field.nullable)
      return fail(kNotSupported, fmt::format("column \"{}\" has nulls, which tables of storage version 0.1 can keep in "
                                             "columns of text and binary only",
                                             field.name));
    return fail(kInvalidInput, fmt::format("The field `{}` contained null values even though the field is marked "
                                           "non-null in the schema",
                                           field.name));
  }
  switch (field.type_id()) {
    case TypeId::Struct:
      if (array.type->id != TypeId::Struct) return other_type(field, array);
      for (const Field& child : field.children) TRY(check(child, *TRY(member_of(array, child))));
      return {};
    case TypeId::List:
    case TypeId::LargeList:
      if (array.type->id != field.type_id()) return other_type(field, array);
      return check(field.children[0], *trimmed(array)->children[0]);
    default: return same_layout(*array.type, *field.type()) ? Result<>() : other_type(field, array);
  }
}

Result<> PageWriter::write(std::span<const ArrayPtr> fields, ObjectWriter& object) {
  batches_.emplace_back(static_cast<size_t>(int64_t(last_field_) - first_field_ + 1));
  for (size_t i = 0; i < fields.size(); ++i) TRY(write(schema_.fields[i], fields[i], object));
  return {};
}

Result<> PageWriter::write(const Field& field, const ArrayPtr& array, ObjectWriter& object) {
  switch (field.type_id()) {
    case TypeId::Null: return append(field, array->length, {{}, object.position()}, object);
    case TypeId::Struct:
      for (const Field& child : field.children) TRY(write(child, TRY(member_of(*array, child)), object));
      return {};
    case TypeId::List:
    case TypeId::LargeList: {
      ArrayPtr lists = trimmed(*array);
      size_t size = (lists->length + 1) * (lists->type->id == TypeId::List ? 4 : 8);
      TRY(append(field, lists->length + 1, {{lists->values.slice(0, size)}, object.position()}, object));
      return write(field.children[0], lists->children[0], object);
    }
    case TypeId::Dictionary: {
      Buffer keys = TRY(dictionaries_.at(field.id).keys_of(*array));
      return append(field, array->length, {{std::move(keys)}, object.position()}, object);
    }
    default: return append(field, array->length, encode_values(*array, object.position()), object);
  }
}

Result<> PageWriter::append(const Field& field, uint64_t length, const EncodedValues& values, ObjectWriter& object) {
  for (const Buffer& piece : values.pieces) TRY(object.append(piece));
  batches_.back()[field.id - first_field_] = {values.position, length};
  return {};
}

Result<uint64_t> PageWriter::finish(ObjectWriter& object) const {
  if (batches_.empty()) return fail(kInvalidInput, "empty page table");
  uint64_t position = object.position();
  std::vector<PageTable::Page> pages;
  for (size_t field = 0; field < batches_[0].size(); ++field)
    for (const auto& batch : batches_) pages.push_back(batch[field]);
  TRY(object.append(Buffer::adopt(std::move(pages))));
  return position;
}

Result<Schema> PageWriter::schema() {
  for (auto& [id, dictionary] : dictionaries_)
    schema_.field(id)->dictionary = FieldDictionary{.values = TRY(dictionary.values())};
  return schema_;
}

}  // namespace tamber::v0
