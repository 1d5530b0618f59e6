// Merge insert with only some of the table's columns: matched rows stay where they are, and these columns are written
// anew for the whole fragment, as one more data file. Few rows are copied instead, if that writes less, or if an index
// would lose all the others.
#pragma once

#include "tamber/write/merge_join.h"
#include "tamber/write/written_columns.h"

namespace tamber {

// An old row, and the new row whose values it gets.
struct ReplacedRow {
  uint64_t address;
  uint32_t row;
  auto operator<=>(const ReplacedRow&) const = default;
};

// Copy-on-write: writes the rows with their new values to new fragments, and returns these. The transaction must delete
// the old rows. Returns nothing if replace_columns() is better: many rows change, it writes less, or a vector or
// full-text index would only lose rows by copies.
Result<std::optional<std::vector<Fragment>>> copy_few_rows(const Dataset& dataset, const MergeSource& source,
                                                           const std::vector<ReplacedRow>& rows);

// Returns the changed fragments for a transaction. The key columns are not written: their values stay the same. `done`:
// what earlier attempts have written.
Result<std::vector<Fragment>> replace_columns(const Dataset& dataset, const MergeSource& source,
                                              std::vector<ReplacedRow> rows, WrittenColumns& done);

// The context for new rows that don't fit into memory.
TaskContext merge_context(const Dataset& dataset);

}  // namespace tamber
