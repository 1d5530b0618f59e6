// Merge insert (upsert, SQL MERGE): new rows replace the rows of the table with the same key, or are inserted.
#pragma once

#include "tamber/commit/retry.h"
#include "tamber/write/fragments.h"
#include "tamber/write/rows.h"

namespace tamber {

struct MergeInsertOptions {
  std::vector<std::string> on;  // the key columns, which both sides have
  // When matched: rows of the table whose key is among the new rows take the new values. The condition is SQL over both
  // sides, source.x and target.x.
  bool update = false;
  std::optional<std::string> update_if = {};
  // When not matched: new rows whose key the table doesn't have are inserted.
  bool insert = true;
  // When not matched by source: rows of the table whose key is not among the new rows are deleted. The condition is SQL
  // over the table's columns.
  bool remove = false;
  std::optional<std::string> remove_if = {};
  // After a conflict (others changed the same rows, or inserted the same keys) the merge runs again on the newest
  // version.
  RetryLimits retry = {.conflicts = 10, .time = std::chrono::seconds(30)};
  // For everything, retries included. Also replaces `retry.time`. After it the merge fails with kTimedOut.
  std::optional<std::chrono::nanoseconds> timeout = {};
  OnProgress progress = {};  // of the rows that are written as a whole
};

struct MergedRows {
  Dataset dataset;
  uint64_t inserted = 0, updated = 0, deleted = 0;
  uint32_t attempts = 1;
};

// A null key matches nothing: such new rows are inserted, and such rows of the table stay.
//
// New rows with all columns of the table replace whole rows. With only some of the columns, matched rows stay where
// they are, and only these columns are written anew; `remove` is not possible then. But if few rows match, they are
// copied like those of an update, where that writes less, or where a vector or full-text index on these columns would
// lose all rows of their files.
//
// Fails with kTooMuchWriteContention when `retry` is used up.
//
// Memory: of a stream of new rows only the key columns, those that `update_if` names, and some 40 bytes a row are held;
// all else goes to a temporary file when it is more than 100 MiB (TAMBER_MEM_POOL_SIZE).
Result<MergedRows> merge_insert(const Dataset& dataset, Rows rows, const MergeInsertOptions& options);

}  // namespace tamber
