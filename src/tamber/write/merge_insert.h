// Merge insert (upsert, MERGE): rows that replace those with the same key, or are added.
#pragma once

#include "tamber/commit/retry.h"

namespace tamber {

struct MergeInsertOptions {
  std::vector<std::string> on;  // the key: columns of the rows and of the table
  // What becomes of rows of the table whose key the new rows have: they stay, or take their values. The condition is
  // over both, as source.x and target.x.
  bool update = false;
  std::optional<std::string> update_if = {};
  // New rows whose key the table lacks.
  bool insert = true;
  // Rows of the table whose key the new rows lack. The condition is over the table's columns.
  bool remove = false;
  std::optional<std::string> remove_if = {};
  // When others change the same rows or add the same keys meanwhile, all begins again on their version.
  RetryLimits retry = {.conflicts = 10, .time = std::chrono::seconds(30)};
};

struct MergedRows {
  Dataset dataset;
  uint64_t inserted = 0, updated = 0, deleted = 0;
  uint32_t attempts = 1;
};

// Null keys match nothing: such new rows are inserted, and such rows of the table stay.
//
// Rows with all columns of the table replace old ones as a whole. If they have only some, their values are written
// beside the others of the old rows, which stay where they are; then nothing can be removed.
//
// kTooMuchWriteContention when others were quicker each time.
Result<MergedRows> merge_insert(const Dataset& dataset, const ArrowSchemaPtr& schema, std::vector<RecordBatch> rows,
                                const MergeInsertOptions& options);

}  // namespace tamber
