#include "tamber-core/projection.h"

#include "platform/arrow/utf8.h"

namespace tamber {

const ArrowFieldPtr& row_id_field() {
  static const auto* made = new ArrowFieldPtr(field(std::string(kRowId), uint64()));
  return *made;
}

const ArrowFieldPtr& row_address_field() {
  static const auto* made = new ArrowFieldPtr(field(std::string(kRowAddress), uint64()));
  return *made;
}

Result<> validate_columns(const Schema& table) {
  for (const auto& field : table.fields)
    if (field.name == kRowId || field.name == kRowAddress)
      return fail(kSchemaError, "The name " + field.name + " is taken by a column that every table has");
  // Manifests have no place for other texts: nobody could open the table.
  for (const auto* field : table.all_fields())
    if (!is_utf8(field->name) || !is_utf8(field->logical_type()))
      return fail(kSchemaError, "The name or the type of a column is not UTF-8");
  return table.validate();
}

void Projection::add(const Schema& schema) {
  for (const auto* field : schema.all_fields()) {
    if (field->id >= 0)
      field_ids.insert(field->id);
    else if (field->name == kRowId)
      with_row_id = true;
    else if (field->name == kRowAddress)
      with_row_address = true;
  }
}

}  // namespace tamber
