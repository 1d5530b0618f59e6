// Projection pushdown: which columns a read needs.
#pragma once

#include "tamber-core/schema.h"

namespace tamber {

// Virtual columns that every table has: the stable id and the address (position) of each row.
inline constexpr std::string_view kRowId = "_rowid";
inline constexpr std::string_view kRowAddress = "_rowaddr";
const ArrowFieldPtr& row_id_field();  // both UInt64, nullable
const ArrowFieldPtr& row_address_field();
// Like Schema::validate(), and refuses columns named like a virtual column.
Result<> validate_columns(const Schema& table);

// A selection of a table's fields by id, and whether the virtual columns are wanted. A plain value.
struct Projection {
  SchemaPtr base;
  std::unordered_set<int32_t> field_ids = {};
  bool with_row_id = false;
  bool with_row_address = false;

  // Selects all fields of a schema that was derived from `base`. Fields without an id that are named like a virtual
  // column select that column.
  void add(const Schema& schema);

  // The selected fields in the order of `base`, without virtual columns. If only the id of a struct is selected, all
  // its members are included.
  Schema to_schema() const { return base->project(field_ids); }
};

}  // namespace tamber
