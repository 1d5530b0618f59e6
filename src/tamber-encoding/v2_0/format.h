// File format 2.0: each field has a column, in depth-first order. Packed structs have one column for all members.
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

extern const FileFormat kFormat;

// The functions of kFormat; in write.cc and read.cc.
Result<> check_storable(const Schema& schema);
std::unique_ptr<ColumnWriter> write_columns(const Schema& schema, const PageLimits& limits, AddBytes add_bytes);
Result<std::unique_ptr<ColumnReader>> read_columns(const Schema& schema, std::vector<ColumnRecord> columns);

// See packed_rows.h.
bool is_packed(const Field& field);
// See blobs.h.
bool has_blobs(const Field& field);
// The fields that have a column, in the order of the columns.
std::vector<const Field*> find_columns(const Schema& schema);

}  // namespace tamber::v2_0
