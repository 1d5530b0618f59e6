// File format 2.1: only leaf fields have columns; nulls and lists are stored with them as levels (levels.h). Pages
// allow random access: one row can be read without reading the whole page (pages.h).
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_1 {

extern const FileFormat kFormat;

// The functions of kFormat; in write.cc and read.cc.
Result<> check_storable(const Schema& schema);
std::unique_ptr<ColumnWriter> write_columns(const Schema& schema, const PageLimits& limits, AddBytes);
Result<std::unique_ptr<ColumnReader>> read_columns(const Schema& schema, std::vector<ColumnRecord> columns);

// Whether a field has a column: leaf fields, and packed structs instead of their members.
bool has_column(const Field& field);
bool is_packed(const Field& field);

}  // namespace tamber::v2_1
