#include "tamber-io/dictionaries.h"

#include <fmt/format.h>

#include <algorithm>

#include "tamber-io/plain_values.h"

namespace tamber {
namespace {

bool is_variable(TypeId id) { return is_text(id) || is_bytes(id); }

Result<ArrayPtr> read_texts(const TypePtr& type, const FieldDictionary& stored, const Reader& file) {
  auto corrupt = [&](std::string_view what) { return fail(kCorruptFile, file.path().text(), std::string(what)); };
  if (stored.length >= file.size() / sizeof(uint64_t)) return corrupt("a dictionary is larger than its file");
  size_t count = stored.length;
  Buffer numbers =
      TRY(file.read({stored.offset, stored.offset + (count + 1) * sizeof(uint64_t)})).aligned_to(sizeof(uint64_t));
  auto places = find_texts(*type, numbers.as<uint64_t>(), {&count, 1}, true, file.size());
  if (!places) return corrupt("a dictionary is damaged: " + places.error().message());
  Buffer bytes = places->bytes.empty() ? Buffer() : TRY(file.read(places->bytes[0]));
  ArrayPtr array = make_bytes(type, count, std::move(places->offsets), std::move(bytes), std::move(places->validity));
  TRY(check(*array, true));
  return array;
}

Result<ArrayPtr> read_values(const TypePtr& type, const FieldDictionary& stored, const Reader& file) {
  if (stored.length == 0) return make_nulls(type, 0);
  if (is_variable(type->id)) return read_texts(type, stored, file);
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

Result<> store_dictionaries(Schema& schema, MutableBuffer& bytes, uint64_t begin) {
  return for_each_dictionary(schema, [&](Field& field, const TypePtr& type) -> Result<> {
    // Tables may be created without rows.
    if (!field.dictionary) field.dictionary.emplace();
    if (!field.dictionary->values) field.dictionary->values = make_nulls(type, 0);
    const Array& values = *field.dictionary->values;
    if (*values.type != *type)
      return fail(kIo, fmt::format("Tamber field {} has a dictionary of {} instead of {}", field.name,
                                   values.type->display(), type->display()));
    EncodedValues encoded = encode_values(values, begin + bytes.size());
    for (const Buffer& piece : encoded.pieces) bytes.append(piece.data(), piece.size());
    field.dictionary->offset = encoded.position;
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
