// Page decoder of format 2.1: returns values, and the levels from which nulls and lists are rebuilt.
//
// Damaged pages give an error or valid arrays, never invalid memory: all numbers are checked against the real size of
// the page.
#pragma once

#include "platform/runtime/once.h"
#include "tamber-encoding/format.h"
#include "tamber-encoding/v2_1/levels.h"

namespace tamber::v2_1 {

// The chunk positions and the dictionary of a mini-block page. Small, and needed by every read of the page, so it is
// cached with the file's metadata.
struct PageIndex {
  struct Chunk {
    uint64_t position = 0;  // in the page's second buffer
    uint64_t first_value = 0;
    uint64_t first_row = 0;  // the first row that begins in this chunk
    bool continues = false;  // the chunk begins with the rest of a row of the previous one
  };
  std::vector<Chunk> chunks;  // with an extra one at the end, which marks the end of the last
  ArrayPtr dictionary;        // or null
};

// The metadata of a page. Any thread may read it.
struct StoredPage {
  uint64_t first_row = 0;  // in its column
  uint64_t num_rows = 0;
  std::vector<ByteRange> buffers;
  encodings::PageLayout layout;
  std::unique_ptr<Once<PageIndex>> index = std::make_unique<Once<PageIndex>>();

  // The size of the index in bytes, also before it is loaded.
  size_t index_memory() const;
  // Estimated size of all decoded values in bytes. `is_dictionary`: whether the column's type is a dictionary.
  uint64_t unpacked_size(bool is_dictionary) const;
};

// Decodes rows of a page: appends an array of `type` to `values`, and the levels to `levels`. `rows` are relative to
// the page's first row, and ascending. Returns false if bytes are missing.
Result<bool> read_page(const StoredPage& page, std::span<const RowRange> rows, const TypePtr& type, PageBytes& bytes,
                       std::vector<ArrayPtr>& values, LevelReader& levels);

}  // namespace tamber::v2_1
