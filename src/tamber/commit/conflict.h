// Whether a write can still become the next version although others were published after the one it read.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "tamber-table/transaction.h"

namespace tamber {

// One transaction on its way to the next version. A plain value, owned by the commit.
struct Rebase {
  Transaction transaction;
  SchemaPtr schema;  // of the version that it read
  // Whether the writer said which rows it changes, or where they went. Only then can deletions in one fragment be
  // joined.
  bool rows_known = false;

  // The fragments that it changes or removes, as they were when it read them.
  std::unordered_map<uint64_t, Fragment> base = {};
  // Those of them in which others deleted rows since.
  std::set<uint64_t> deletions_to_join = {};
};

// The fragments in which an operation changes, moves or removes rows.
std::unordered_set<uint64_t> touched_fragments(const Operation& operation);

// `read`: the version that the transaction read.
Rebase begin_rebase(Transaction transaction, const Manifest& read, bool rows_known);

// Checks against a transaction that became `version` meanwhile. kRetryableCommitConflict when the whole write may be
// run again on the newest version, kCommitConflict when that makes no sense.
Result<> check_conflict(Rebase& rebase, const Transaction& other, uint64_t version);

}  // namespace tamber
