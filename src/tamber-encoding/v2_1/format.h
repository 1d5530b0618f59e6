// Data files of version 2.1: only values have columns, cut into pages from which one of them can be taken without
// reading the rest.
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_1 {

extern const FileFormat kFormat;

// Each in a file of its own.
Result<> check_storable(const Schema& schema);
std::unique_ptr<ColumnWriter> write_columns(const Schema& schema, const PageLimits& limits, AddBytes);
Result<std::unique_ptr<ColumnReader>> read_columns(const Schema& schema, std::vector<ColumnRecord> columns);

// Whether a field has a column of its own: all that are no list or struct, and packed structs, whose members then have
// none.
bool has_column(const Field& field);
bool is_packed(const Field& field);

}  // namespace tamber::v2_1
