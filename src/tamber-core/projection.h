// Which columns a read returns.
#pragma once

#include "tamber-core/schema.h"

namespace tamber {

// The columns that every table has without storing them: stable ids and positions of rows.
inline constexpr std::string_view kRowId = "_rowid";
inline constexpr std::string_view kRowAddress = "_rowaddr";
const ArrowFieldPtr& row_id_field();  // both UInt64, nullable
const ArrowFieldPtr& row_address_field();
// Schema::validate(), and that no stored column hides behind one of these names.
Result<> validate_columns(const Schema& table);

// A selection of a table's fields by id, and whether the two columns above are wanted beside them. A plain value.
struct Projection {
  SchemaPtr base;
  std::unordered_set<int32_t> field_ids = {};
  bool with_row_id = false;
  bool with_row_address = false;

  // Selects all fields of a schema that was taken from the base. Fields without an id that are named like the two
  // columns above switch those on.
  void add(const Schema& schema);

  // The selected fields in the order of the base, without the two columns above. A struct of which only the id is
  // selected comes whole.
  Schema to_schema() const { return base->project(field_ids); }
};

}  // namespace tamber
