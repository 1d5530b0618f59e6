// Conflict detection between concurrent transactions.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "tamber-table/transaction.h"

namespace tamber {

// A transaction that is checked against those that were committed after the version that it read. A plain value, owned
// by the commit.
struct Rebase {
  Transaction transaction;
  SchemaPtr schema;  // of the version that it read
  // Whether the changed rows are known (CommitOptions::affected_rows, moved_rows). Otherwise any two deletions in one
  // fragment conflict.
  bool rows_known = false;

  // The fragments that it changes or removes, as of the version that it read.
  std::unordered_map<uint64_t, Fragment> base = {};
  // Those in which others have deleted rows since. Their deletion files must be merged.
  std::set<uint64_t> deletions_to_join = {};
  // For a new index: the fragments in which others have rewritten its column since, and those that compactions wrote
  // without changing the indexes.
  std::set<uint64_t> rewritten = {}, moved = {};
};

// Ids of the fragments in which an operation changes, moves or removes rows.
std::unordered_set<uint64_t> touched_fragments(const Operation& operation);

// Whether another schema has the same types for all columns in the files of these fragments. It may have given the
// field id of a dropped column to a new one. `written_for`: the schema that they were written for.
bool have_same_types(const std::vector<Fragment>& fragments, const Schema& written_for, const Schema& schema);

// `read`: the version that the transaction read.
Rebase begin_rebase(Transaction transaction, const Manifest& read, bool rows_known);

// Checks against another transaction, which was committed as `version`. kRetryableCommitConflict if the whole write can
// be run again on the newest version, kCommitConflict if that can't help.
Result<> check_conflict(Rebase& rebase, const Transaction& other, uint64_t version);

}  // namespace tamber
