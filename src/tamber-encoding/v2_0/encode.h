// From columns to pages.
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

// Rows of one column, in arrays of one type, as one page. `metadata` is the field's, which may ask for compression.
// Struct and list columns have pages of their own kind, below.
Result<EncodedPage> encode_values(std::span<const ArrayPtr> arrays, const Metadata& metadata);

// The offsets and nulls of lists. Their items are a column of their own: those between the first and the last offset of
// each array, in order.
Result<EncodedPage> encode_list_offsets(std::span<const ArrayPtr> arrays);

// What takes the place of a struct: its rows, without anything else.
EncodedPage encode_struct_header(uint64_t num_rows);

}  // namespace tamber::v2_0
