// From pages to columns.
//
// What comes from a damaged file is an error or sound: everything is checked against the sizes of the page itself.
// Errors of kind kCorruptFile leave their subject, the file, to the caller.
#pragma once

#include "tamber-encoding/encodings.pb.h"
#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

// A page of a column as the file's metadata describes it. Immutable, and stays where it is while it is read.
struct StoredPage {
  uint32_t column = 0;
  uint64_t first_row = 0;  // in its column
  uint64_t num_rows = 0;
  uint64_t first_item = 0;  // of a page of lists: in the column of their items
  std::vector<ByteRange> buffers;
  encodings::ArrayEncoding description;
  BufferList column_buffers = {}, file_buffers = {};
};

// Rows wanted of a page, counted from its first. Ranges ascend, lie inside the page and hold a row each.
struct PageRows {
  const StoredPage* page;
  std::vector<RowRange> rows;
};

// Rows of one column's pages as an array of that type. Null when `bytes` must fetch first.
Result<ArrayPtr> decode_values(std::span<const PageRows> pages, const TypePtr& type, PageBytes& bytes);

// Lists without their items: their nulls, their offsets counted from the first of them, and which rows of the items'
// column they hold.
struct DecodedLists {
  Bitmap validity;
  std::vector<int64_t> offsets;
  std::vector<RowRange> items;  // ascending, apart from each other
};
// Nothing when `bytes` must fetch first.
Result<std::optional<DecodedLists>> decode_lists(std::span<const PageRows> pages, PageBytes& bytes);

// Texts from their offsets and bytes, which may be more than the type can have.
Result<ArrayPtr> make_texts(const TypePtr& type, std::vector<int64_t> offsets, Buffer bytes, Bitmap validity);

}  // namespace tamber::v2_0
