// Merge insert with only some of the table's columns: matched rows stay where they are, and these columns are written
// anew for the whole fragment, as one more data file.
#pragma once

#include "tamber/write/merge_join.h"

namespace tamber {

// An old row, and the new row whose values it gets.
struct ReplacedRow {
  uint64_t address;
  uint32_t row;
  auto operator<=>(const ReplacedRow&) const = default;
};

// Returns the changed fragments for a transaction. The key columns are not written: their values stay the same.
Result<std::vector<Fragment>> replace_columns(const Dataset& dataset, const MergeSource& source,
                                              std::vector<ReplacedRow> rows, NewFiles& files);

// The context for new rows that don't fit into memory.
TaskContext merge_context(const Dataset& dataset);

}  // namespace tamber
