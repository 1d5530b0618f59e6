// Estimates the size of rows in memory from the metadata of pages, so that batches can be limited by bytes.
#pragma once

#include <map>

#include "tamber-io/row_selection.h"

namespace tamber {

// A piecewise constant function from row to bytes: it changes where a page of some column ends. A value.
class RowSizes {
 public:
  // Adds `bytes` for all of these rows together, or for each of them.
  void add(RowRange rows, uint64_t bytes);
  void add_each(RowRange rows, uint64_t bytes_of_row);
  // Adds the sizes of other columns of the same rows, multiplied by `times`.
  void add(const RowSizes& columns, uint64_t times = 1);

  // How many of the selected rows, starting with the one at `position`, fit into `max_bytes`: 1 to `max_rows`.
  uint32_t rows_within(uint64_t max_bytes, const RowSelection& rows, uint64_t position, uint32_t max_rows) const;

 private:
  std::map<uint64_t, uint64_t>::iterator split(uint64_t row);

  std::map<uint64_t, uint64_t> bytes_ = {{0, 0}};  // first row of a piece -> bytes of each row in it
};

}  // namespace tamber
