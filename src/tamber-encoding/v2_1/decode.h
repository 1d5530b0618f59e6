// From pages to the values of a column and their levels.
//
// What comes from a damaged file is an error or sound: everything is checked against the sizes of the page itself.
#pragma once

#include "platform/runtime/once.h"
#include "tamber-encoding/format.h"
#include "tamber-encoding/v2_1/levels.h"

namespace tamber::v2_1 {

// Where a mini-block page has its chunks, and its dictionary. Small beside the page, and needed for every read of it:
// so it is kept for as long as the file's metadata.
struct PageIndex {
  struct Chunk {
    uint64_t position = 0;  // in the page's second buffer
    uint64_t first_value = 0;
    uint64_t first_row = 0;  // the first one that begins here
    bool continues = false;  // a row of the chunk before
  };
  std::vector<Chunk> chunks;  // and one more that tells where the last one ends
  ArrayPtr dictionary;        // or null
};

// A page of a column as the file's metadata describes it. Any thread may read it.
struct StoredPage {
  uint64_t first_row = 0;  // in its column
  uint64_t num_rows = 0;
  std::vector<ByteRange> buffers;
  encodings::PageLayout layout;
  std::unique_ptr<Once<PageIndex>> index = std::make_unique<Once<PageIndex>>();

  // What the index will take.
  size_t index_memory() const;
  // What all values take once they are read, roughly.
  uint64_t unpacked_size() const;
};

// Appends the values that some rows of the page have, as an array of that type, and their levels. Rows are counted from
// the page's first; they ascend. False when `bytes` must fetch first.
Result<bool> read_page(const StoredPage& page, std::span<const RowRange> rows, const TypePtr& type, PageBytes& bytes,
                       std::vector<ArrayPtr>& values, LevelReader& levels);

}  // namespace tamber::v2_1
