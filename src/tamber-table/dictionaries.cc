#include "tamber-table/dictionaries.h"

#include <fmt/format.h>

#include <algorithm>

namespace tamber {
namespace {

// Numbers lie back to back. Of texts first come the bytes, then, as 64-bit numbers, where in the file each of them
// begins and where the last one ends; a field points to these numbers.

bool is_variable(TypeId id) { return is_text(id) || is_bytes(id); }

Result<uint64_t> append_values(const Array& values, MutableBuffer& file) {
  if (!is_variable(values.type->id)) {
    uint64_t position = file.size();
    file.append(values.values.data(), values.length * *byte_width(*values.type));
    return position;
  }
  std::vector<uint64_t> positions = {file.size()};
  for (size_t i = 0; i < values.length; ++i) {
    if (values.is_valid(i)) file.append(values.text(i));
    positions.push_back(file.size());
  }
  uint64_t position = file.size();
  file.append(positions.data(), positions.size() * sizeof(uint64_t));
  return position;
}

template <class Offset>
Result<ArrayPtr> read_texts(const TypePtr& type, const FieldDictionary& stored, const Reader& file) {
  auto corrupt = [&](std::string_view what) { return fail(kCorruptFile, file.path().text(), std::string(what)); };
  if (stored.length >= file.size() / sizeof(uint64_t)) return corrupt("a dictionary is larger than its file");
  uint64_t size = (stored.length + 1) * sizeof(uint64_t);
  Buffer numbers = TRY(file.read({stored.offset, stored.offset + size})).aligned_to(sizeof(uint64_t));
  auto positions = numbers.as<uint64_t>();
  uint64_t first = positions.front(), last = positions.back();
  if (!std::ranges::is_sorted(positions)) return corrupt("the values of a dictionary are out of order");
  if (last - first > static_cast<uint64_t>(std::numeric_limits<Offset>::max()))
    return corrupt("a dictionary is too large for its type");
  Buffer bytes = last > first ? TRY(file.read({first, last})) : Buffer();

  MutableBuffer offsets(positions.size() * sizeof(Offset));
  BitmapBuilder valid(stored.length);
  for (size_t i = 0; i < positions.size(); ++i) {
    offsets.as<Offset>()[i] = static_cast<Offset>(positions[i] - first);
    if (i) valid.append(positions[i] > positions[i - 1]);
  }
  ArrayPtr array =
      make_bytes(type, stored.length, std::move(offsets).freeze(), std::move(bytes), std::move(valid).finish());
  TRY(check(*array, true));
  return array;
}

Result<ArrayPtr> read_values(const TypePtr& type, const FieldDictionary& stored, const Reader& file) {
  if (stored.length == 0) return make_nulls(type, 0);
  if (is_variable(type->id))
    return type->id == TypeId::Utf8 || type->id == TypeId::Binary ? read_texts<int32_t>(type, stored, file)
                                                                  : read_texts<int64_t>(type, stored, file);
  size_t width = *byte_width(*type);
  if (stored.length > file.size() / width)
    return fail(kCorruptFile, file.path().text(), "a dictionary is larger than its file");
  Buffer values = TRY(file.read({stored.offset, stored.offset + stored.length * width}));
  return make_fixed(type, stored.length, values.aligned_to(std::min<size_t>(width, 16)));
}

// Calls visit(field, value type) for all dictionary fields in the order of their ids.
template <class Visit>
Result<> for_each_dictionary(Schema& schema, Visit&& visit) {
  std::vector<Field*> fields;
  for (const auto* field : std::as_const(schema).all_fields())
    if (field->type_id() == TypeId::Dictionary) fields.push_back(const_cast<Field*>(field));
  std::ranges::stable_sort(fields, {}, &Field::id);
  for (Field* field : fields) {
    TypePtr type = field->type()->value;
    if (!is_numeric(type->id) && !is_variable(type->id))
      return fail(kIo, fmt::format("Does not support {} as dictionary value type", type->display()));
    TRY(visit(*field, type));
  }
  return {};
}

}  // namespace

bool has_dictionaries(const Schema& schema) {
  return std::ranges::any_of(schema.all_fields(),
                             [](const Field* field) { return field->type_id() == TypeId::Dictionary; });
}

Result<> store_dictionaries(Schema& schema, MutableBuffer& file) {
  return for_each_dictionary(schema, [&](Field& field, const TypePtr& type) -> Result<> {
    // Tables are also made before they have any row.
    if (!field.dictionary) field.dictionary.emplace();
    if (!field.dictionary->values) field.dictionary->values = make_nulls(type, 0);
    const Array& values = *field.dictionary->values;
    if (*values.type != *type)
      return fail(kIo, fmt::format("Tamber field {} has a dictionary of {} instead of {}", field.name,
                                   values.type->display(), type->display()));
    field.dictionary->offset = TRY(append_values(values, file));
    field.dictionary->length = values.length;
    return {};
  });
}

Result<> load_dictionaries(Schema& schema, const Reader& file) {
  return for_each_dictionary(schema, [&](Field& field, const TypePtr& type) -> Result<> {
    if (!field.dictionary) field.dictionary.emplace();
    field.dictionary->values = TRY(read_values(type, *field.dictionary, file));
    return {};
  });
}

}  // namespace tamber
