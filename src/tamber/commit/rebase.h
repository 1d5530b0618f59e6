// Rebases a transaction onto the newest version: merges what it changes with what others have changed since the version
// that it read. conflict.h checks before whether that is possible. Each function may fail with
// kRetryableCommitConflict.
#pragma once

#include "tamber-core/row_moves.h"
#include "tamber/commit/conflict.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

// For a Delete or Update: writes new deletion files for the fragments in `deletions_to_join`, with the deletions of all
// writers. `affected_rows`: see CommitOptions.
Result<> join_deletions(const Rebase& rebase, const RowIdTreeMap& affected_rows, const Dataset& newest,
                        Transaction& transaction);

// For a compaction: rows that others deleted while it copied them are deleted in the new fragments, too. Fragments
// without any row left are removed from the operation. Returns whether there were such deletions.
Result<bool> carry_deletions(op::Rewrite& rewrite, const Compaction& moved, const Dataset& newest);

// Whether a compaction copied all rows that a fragment has. A restored version may have others.
Result<bool> has_copied(const Compaction& moved, const FileFragment& fragment);

// For an optimization of indexes: fails if others have dropped or replaced one of them. `read`: the indexes of the
// version that the transaction read.
Result<> check_indexes_remain(const IndexList& read, const Dataset& newest, const Operation& operation);

// Merges the fragment reuse index (tamber-table/reuse.h) of an operation, if it has one, with the newest version's.
// `read`: the indexes of the version that the transaction read.
Result<> join_reuse_index(const IndexList& read, const Dataset& newest, Operation& operation);

}  // namespace tamber
