// How many bytes rows take in memory, estimated from the pages of their columns.
#pragma once

#include <map>

#include "tamber-io/row_selection.h"

namespace tamber {

// Piecewise constant: neighbours have the same size until a page of some column ends. A value; lets batches of long
// texts end after few rows, and those of short ones in the same file after many.
class RowSizes {
 public:
  // These rows take so many bytes together, beside what they took before.
  void add(RowRange rows, uint64_t bytes);
  void add_each(RowRange rows, uint64_t bytes_of_row);
  // Other columns of the same rows, of which each byte counts as `times`.
  void add(const RowSizes& columns, uint64_t times = 1);

  // How many of the selected rows, from the one at `position` on, take no more than `most_bytes`: 1 to `most_rows`.
  uint32_t rows_within(uint64_t most_bytes, const RowSelection& rows, uint64_t position, uint32_t most_rows) const;

 private:
  std::map<uint64_t, uint64_t>::iterator split(uint64_t row);

  std::map<uint64_t, uint64_t> bytes_ = {{0, 0}};  // of each row from this one on
};

}  // namespace tamber
