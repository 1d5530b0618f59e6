// From columns to pages.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/error.h"
#include "tamber-encoding/encodings.pb.h"

namespace tamber {

// A page ready to be written. A buffer may come in pieces that follow each other: those of fixed width are the columns'
// own memory, not copies of it.
struct EncodedPage {
  encodings::ArrayEncoding description;
  std::vector<std::vector<Buffer>> buffers;
  uint64_t num_rows = 0;
};

// Rows of one column, in arrays of one type, as one page. `metadata` is the field's, which may ask for compression.
// Struct and list columns have pages of their own kind, below.
Result<EncodedPage> encode_values(std::span<const ArrayPtr> arrays, const Metadata& metadata);

// The offsets and nulls of lists. Their items are a column of their own: those between the first and the last offset of
// each array, in order.
Result<EncodedPage> encode_list_offsets(std::span<const ArrayPtr> arrays);

// What takes the place of a struct: its rows, without anything else.
EncodedPage encode_struct_header(uint64_t num_rows);

}  // namespace tamber
