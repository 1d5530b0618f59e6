/*
 * Refuses a schema with null pointers in it before the rest of the check reads through them, then
 * checks a batch's columns one by one and lastly the batch as a whole.
 */
#include "platform/arrow/check.h"

#include <algorithm>

namespace tamber::platform {
namespace {

bool is_complete(const TypePtr& type) {
  // The null test comes first, since the rest reads through the pointer; key and value matter only
  // for dictionaries.
  if (!type || (type->id == TypeId::Dictionary && !(is_complete(type->key) && is_complete(type->value)))) return false;
  return std::ranges::all_of(type->fields, [](const auto& field) { return field && is_complete(field->type); });
}

}  // namespace

Result<> check(const ArrowSchemaPtr& schema) {
  if (!schema) return fail(kArrowSchema, "there is no schema");
  if (!is_complete(struct_type(schema->fields))) return fail(kArrowSchema, "a field or its type is null");
  return {};
}

Result<> check(const RecordBatch& batch, bool text) {
  TRY(check(batch.schema));
  for (const ArrayPtr& column : batch.columns)
    if (column) TRY(check(*column, text));
  TRY(RecordBatch::make(batch.schema, batch.columns, batch.num_rows));
  return {};
}

}  // namespace tamber::platform
