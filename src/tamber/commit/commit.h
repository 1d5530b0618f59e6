// How writes become versions.
#pragma once

#include "tamber-core/row_moves.h"
#include "tamber-table/transaction.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

struct CommitOptions {
  // Others may publish first as often as they like. But a store may also say that the next version exists and never
  // show it: the write fails after so many attempts.
  uint32_t attempts = 20;
  // The addresses of the rows that a Delete or Update takes away. With them, writers that delete other rows of the same
  // fragments do not disturb each other.
  std::optional<RowIdTreeMap> affected_rows = {};
  // Where the rows went that a Rewrite moved. With it, others may delete some of them meanwhile.
  const Compaction* moved_rows = nullptr;
  // Asked whether the change can stand on a version that others made since the one that was read; its failure is the
  // commit's.
  std::function<Result<>(const Dataset& newest)> check = {};
  // What the new data files are. Another format than the table's is refused, unless the table is overwritten.
  std::optional<FileVersion> storage_version = {};
};

// Makes the next version of a table and returns it. Many writers, here and in other processes, may do so at once: each
// change is checked against those that were published after the version it read. retry.h says how they wait.
//
// kRetryableCommitConflict: another change came first; run the whole write again on the latest version.
// kCommitConflict: the changes do not go together, or the next version can't be made out.
// kUnknownOutcome: the store can't say whether the change was published. The version may exist.
// After every other error no version has the change, so that the files of the write can go.
Result<Dataset> commit(const Dataset& dataset, Transaction transaction, const CommitOptions& options = {});

// Takes out the groups of a compaction that can't replace their fragments any more, since others did more to these
// after the version that it read than to delete rows, and gives them back.
Result<std::vector<op::Rewrite::Group>> take_out_changed(const Dataset& read, std::vector<op::Rewrite::Group>& groups);

// Whether other writers were in the way.
inline bool is_conflict(const Error& error) {
  return error.is(kRetryableCommitConflict) || error.is(kCommitConflict) || error.is(kDatasetAlreadyExists);
}

// Makes a version outside the row: it comes after the one given, others never meet it, and only who knows its random
// number finds it (is_detached()). Nothing is checked against what others did since.
Result<Dataset> commit_detached(const Dataset& dataset, const Transaction& transaction,
                                const CommitOptions& options = {});

struct CreateOptions {
  OpenOptions open = {};
  CommitOptions commit = {};
  // From Versions::begin(), for who writes data files first.
  std::shared_ptr<DirectoryHandle> folder = {};
  bool v2_manifest_paths = false;  // names that list newest first
  bool stable_row_ids = false;
};

// Makes a table: the transaction, an Overwrite, becomes its first version. kDatasetAlreadyExists when one is there; of
// several that make it at once, one succeeds. kDatasetNotFound when what was there of it was dropped meanwhile.
Result<Dataset> commit(const std::shared_ptr<const Dataset::Place>& place, const Transaction& transaction,
                       const CreateOptions& options = {});
Result<Dataset> commit(std::string uri, const Transaction& transaction, const CreateOptions& options = {});

}  // namespace tamber
