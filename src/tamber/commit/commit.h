// Commits: turn the transaction of a write into the next version of the table.
#pragma once

#include "tamber-core/row_moves.h"
#include "tamber-table/transaction.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

struct CommitOptions {
  // Limit for a store that says that the next version exists, but never shows it. Losing the race to other writers does
  // not count.
  uint32_t attempts = 20;
  // The addresses of the rows that a Delete or Update removes. With them, conflicts are detected for each row instead
  // of each fragment.
  std::optional<RowIdTreeMap> affected_rows = {};
  // Where a Rewrite moved the rows to. With it, rows that others deleted meanwhile are deleted in the new fragments
  // too, instead of a conflict.
  const Compaction* moved_rows = nullptr;
  // Called with the newest version if others committed since the version that was read. If it fails, so does the
  // commit.
  std::function<Result<>(const Dataset& newest)> check = {};
  // The format of the new data files. It must be the table's, unless the table is overwritten.
  std::optional<FileVersion> storage_version = {};
};

// Publishes the next version of a table and returns it. Optimistic concurrency control: any number of threads and
// processes may commit at the same time; each transaction is checked for conflicts with those that were committed after
// the version that it read. For waiting and retries see retry.h.
//
// kRetryableCommitConflict: run the whole write again on the newest version.
// kCommitConflict: the changes are incompatible, or the next version can't be determined.
// kUnknownOutcome: the store can't say whether the version was published. It may exist.
// After any other error the change is not committed, and the files of the write can be removed.
Result<Dataset> commit(const Dataset& dataset, Transaction transaction, const CommitOptions& options = {});

// Removes the groups of a compaction that conflict with commits since the version that it read, and returns them.
// Deleted rows are no conflict, other changes to the old fragments are. `newest`: what the compaction is to be
// committed to. `moved`: the rows that it copied.
Result<std::vector<op::Rewrite::Group>> remove_conflicting(const Dataset& read, const Dataset& newest,
                                                           const Compaction& moved,
                                                           std::vector<op::Rewrite::Group>& groups);

// Says that old values are being erased. Others who have copied some of them before, such as rows of fragments that are
// gone, then can't publish them any more: they get kRetryableCommitConflict. Also lets cleanup remove the transaction
// of the last delete, which contains its condition: that needs a newer version.
Result<Dataset> mark_erasure(const Dataset& dataset);

// Whether a write failed because of other writers.
inline bool is_conflict(const Error& error) {
  return error.is(kRetryableCommitConflict) || error.is(kCommitConflict) || error.is(kDatasetAlreadyExists);
}

// Publishes a detached version: based on the given one, but not part of the table's history. It has a random number,
// and is found only by that (is_detached()). There are no checks for conflicts.
Result<Dataset> commit_detached(const Dataset& dataset, const Transaction& transaction,
                                const CommitOptions& options = {});

struct CreateOptions {
  OpenOptions open = {};
  CommitOptions commit = {};
  // From Versions::create_folder(), if data files were written before the commit.
  std::shared_ptr<DirectoryHandle> folder = {};
  bool v2_manifest_paths = false;  // NamingScheme::V2
  bool stable_row_ids = false;
};

// Creates a table, with an Overwrite as its first version. kDatasetAlreadyExists if there is one; of several processes
// that create it at the same time, one succeeds. kDatasetNotFound if it was dropped meanwhile.
Result<Dataset> commit(const std::shared_ptr<const Dataset::Place>& place, const Transaction& transaction,
                       const CreateOptions& options = {});
Result<Dataset> commit(std::string uri, const Transaction& transaction, const CreateOptions& options = {});

}  // namespace tamber
