// Storage statistics of a table: bytes, and the sizes of its fragments.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber::db {

struct TableStatistics {
  uint64_t stored_bytes = 0;  // size of all columns in the data files
  uint64_t rows = 0;
  uint64_t indexes = 0;
  // Fragments still store deleted rows, so these count here.
  uint64_t fragments = 0;
  uint64_t small_fragments = 0;  // with fewer than 100,000 rows
  struct {
    uint64_t min = 0, max = 0, mean = 0, p25 = 0, p50 = 0, p75 = 0, p99 = 0;
  } fragment_rows = {};
};
Result<TableStatistics> table_statistics(const Dataset& dataset);

}  // namespace tamber::db
