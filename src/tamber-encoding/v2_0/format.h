// Data files of version 2.0: each field has a column, structs and lists before those of their members.
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

extern const FileFormat kFormat;

// The halves of the above, each in a file of its own.
Result<> check_storable(const Schema& schema);
std::unique_ptr<ColumnWriter> write_columns(const Schema& schema, const PageLimits& limits);
Result<std::unique_ptr<ColumnReader>> read_columns(const Schema& schema, std::vector<std::vector<PageRecord>> columns);

}  // namespace tamber::v2_0
