// Data files of version 2.0: each field has a column, structs and lists before those of their members. Packed structs
// are one column.
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

extern const FileFormat kFormat;

// The halves of the above, each in a file of its own.
Result<> check_storable(const Schema& schema);
std::unique_ptr<ColumnWriter> write_columns(const Schema& schema, const PageLimits& limits, AddBytes add_bytes);
Result<std::unique_ptr<ColumnReader>> read_columns(const Schema& schema, std::vector<ColumnRecord> columns);

// Structs whose members lie side by side in one column.
bool is_packed(const Field& field);
// Columns of large values: pages only tell where they lie.
bool has_blobs(const Field& field);
// The fields that have a column, in the columns' order.
std::vector<const Field*> find_columns(const Schema& schema);

}  // namespace tamber::v2_0
