// Creates, replaces, optimizes and drops indexes, and remaps them after a compaction.
#pragma once

#include "tamber-table/transaction.h"
#include "tamber/dataset/index.h"

namespace tamber {

struct IndexRequest {
  std::string column;               // a dotted path
  std::string_view kind = "BTree";  // as index_kinds() names it
  IndexParams params = {};
  std::optional<std::string> name = {};  // "<column>_idx" when not given
  bool replace = false;                  // replaces an index of the same name on the same column
};
// Reads precomputed partitions for a vector index from a table with the columns `row_id` and `partition`.
Result<decltype(VectorParams::precomputed_partitions)> read_partitions(const std::string& uri,
                                                                       const OpenOptions& options = {});

// Builds an index over all rows and returns the new version. Rows that are added later are not in the index until
// optimize_indices(); searches find them by a scan.
Result<Dataset> create_index(const Dataset& dataset, const IndexRequest& request);

// The files stay, since older versions need them.
Result<Dataset> drop_index(const Dataset& dataset, std::string_view name);

struct OptimizeOptions {
  size_t num_indices_to_merge = 1;  // how many of the last parts of a vector index are merged with the new rows
  std::optional<std::vector<std::string>> index_names = {};  // all when not given
  bool retrain = false;                                      // builds vector indexes from scratch
};
// Adds new rows to the indexes and drops deleted ones. Returns one new version, or the same one if nothing was to do.
Result<Dataset> optimize_indices(const Dataset& dataset, const OptimizeOptions& options = {});

// Fails if an index has rows of this fragment but can't be remapped when they move.
Result<> check_can_remap(const Dataset& dataset, const Fragment& fragment);
// Where a compaction moved rows to. `dataset`: the version that it read.
Result<Compaction> compaction_of(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups);
// Remaps indexes after a compaction: writes those that have rows in replaced fragments anew, and adds old and new id of
// each to `rewritten`. The caller deletes the new ones if the write fails, here or later. `dataset` may be a later
// version than the one that was compacted, with fewer rows, but must have the fragments of all groups.
Result<> remap_indexes(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups,
                       const Compaction& compaction, std::vector<op::Rewrite::Index>& rewritten);

// Deferred remapping: a record (the fragment reuse index) by which indexes translate row addresses when they are read.
Result<IndexMetadata> defer_remapping(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups,
                                      const Compaction& compaction);

}  // namespace tamber
