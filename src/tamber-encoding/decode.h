// From pages to columns.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/error.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-encoding/page_bytes.h"
#include "tamber-io/row_selection.h"

namespace tamber {

// A page of a column as the file's metadata describes it. Immutable.
struct StoredPage {
  uint64_t num_rows = 0;
  std::vector<ByteRange> buffers;
  encodings::ArrayEncoding description;
};

// Some rows of a page as a column of that type. Ranges ascend, lie inside the page and hold a row each.
// Null when `bytes` must fetch first. Everything is checked against the page's own sizes: what comes from a damaged
// file is an error or sound.
Result<ArrayPtr> decode_values(const StoredPage& page, const TypePtr& type, std::span<const RowRange> rows,
                               PageBytes& bytes);

// Some lists of a page: their nulls, their ends counted from the first of them, and which of the page's items they
// hold.
struct DecodedLists {
  Bitmap validity;
  std::vector<int64_t> offsets;
  std::vector<RowRange> items;  // ascending; empty ranges are left out
};
// Nothing when `bytes` must fetch first.
Result<std::optional<DecodedLists>> decode_list_offsets(const StoredPage& page, std::span<const RowRange> rows,
                                                        PageBytes& bytes);

// The sum of the ranges' rows.
uint64_t count_rows(std::span<const RowRange> rows);

}  // namespace tamber
