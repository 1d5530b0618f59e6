// Page encoder of format 2.0.
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

// Encodes rows of one column as one page. All arrays have the same type. `metadata`: that of the field, which may
// choose a compression. Not for lists and structs: see below.
Result<EncodedPage> encode_values(std::span<const ArrayPtr> arrays, const Metadata& metadata);

// Encodes offsets and nulls of lists. The items are a column of their own: for each array, those between its first and
// its last offset.
Result<EncodedPage> encode_list_offsets(std::span<const ArrayPtr> arrays);

// The page of a struct column, which holds only the number of rows.
EncodedPage encode_struct_header(uint64_t num_rows);

}  // namespace tamber::v2_0
