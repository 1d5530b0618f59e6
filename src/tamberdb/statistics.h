// How a table lies on disk, and whether its indexes have caught up with it.
#pragma once

#include "tamberdb/table.h"

namespace tamber::db {

struct TableStatistics {
  uint64_t stored_bytes = 0;  // of all columns, in data files
  uint64_t rows = 0;
  uint64_t indexes = 0;
  // Deleted rows count for fragments, since they still take their place.
  uint64_t fragments = 0;
  uint64_t small_fragments = 0;  // of fewer than 100,000 rows
  struct {
    uint64_t min = 0, max = 0, mean = 0, p25 = 0, p50 = 0, p75 = 0, p99 = 0;
  } fragment_rows = {};
};
Result<TableStatistics> table_statistics(Table& table);

// Returns when all these indexes exist and have all rows, or with kTimeout. Looks once a second, and holds up nobody.
Result<> wait_for_indexes(Table& table, std::vector<std::string> names, std::chrono::nanoseconds timeout);

}  // namespace tamber::db
