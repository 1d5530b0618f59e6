// Page decoder of format 2.0.
//
// Damaged pages give an error or valid arrays, never invalid memory: all numbers are checked against the real size of
// the page. kCorruptFile errors have no path: the caller adds it.
#pragma once

#include "tamber-encoding/encodings.pb.h"
#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

// The metadata of a page. Immutable; must not move while it is read.
struct StoredPage {
  uint32_t column = 0;
  uint64_t first_row = 0;  // in its column
  uint64_t num_rows = 0;
  uint64_t first_item = 0;  // pages of lists: the page's first row in the column of the items
  std::vector<ByteRange> buffers;
  encodings::ArrayEncoding description;
  BufferList column_buffers = {}, file_buffers = {};
};

// Rows to read from a page, relative to its first row. Ranges are ascending, not empty, and lie inside the page.
struct PageRows {
  const StoredPage* page;
  std::vector<RowRange> rows;
};

// Decodes rows of one column as an array of `type`. Returns null if bytes are missing.
Result<ArrayPtr> decode_values(std::span<const PageRows> pages, const TypePtr& type, PageBytes& bytes);

// Lists without their items.
struct DecodedLists {
  Bitmap validity;
  std::vector<int64_t> offsets;  // from 0 on
  std::vector<RowRange> items;   // their rows in the column of the items; ascending, with gaps between them
};
// Returns nullopt if bytes are missing.
Result<std::optional<DecodedLists>> decode_lists(std::span<const PageRows> pages, PageBytes& bytes);

// Makes an array of text. Fails if there is more text than the offsets of `type` can address.
Result<ArrayPtr> make_texts(const TypePtr& type, std::vector<int64_t> offsets, Buffer bytes, Bitmap validity);

}  // namespace tamber::v2_0
