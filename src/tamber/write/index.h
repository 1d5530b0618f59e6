// Making, replacing and dropping indexes.
#pragma once

#include "tamber-table/transaction.h"
#include "tamber/dataset/index.h"

namespace tamber {

struct IndexRequest {
  std::string column;               // a dotted path
  std::string_view kind = "BTree";  // as index_kinds() names it
  IndexParams params = {};
  std::optional<std::string> name = {};  // that of the column with "_idx" when not given
  bool replace = false;                  // an index of the same name on the same column
};
// Where rows belong in a vector index, if that was found out elsewhere: the columns `row_id` and `partition` of a
// table.
Result<decltype(VectorParams::precomputed_partitions)> read_partitions(const std::string& uri,
                                                                       const OpenOptions& options = {});

// Builds an index of all rows that there are, and returns the version that has it. Rows that come later are found
// without it.
Result<Dataset> create_index(const Dataset& dataset, const IndexRequest& request);

// The files stay for those who read older versions.
Result<Dataset> drop_index(const Dataset& dataset, std::string_view name);

struct OptimizeOptions {
  size_t num_indices_to_merge = 1;  // the last parts of a vector index that become one, with the new rows
  std::optional<std::vector<std::string>> index_names = {};  // all when not given
  bool retrain = false;                                      // vector indexes: as if they were made anew
};
// Takes rows into the indexes that they lack so far, and drops those that are gone. One new version, or the same when
// there is nothing to do.
Result<Dataset> optimize_indices(const Dataset& dataset, const OptimizeOptions& options = {});

// Fails when an index that has the rows of a fragment could not follow them elsewhere.
Result<> check_can_follow(const Dataset& dataset, const Fragment& fragment);
// Where the rows went that a compaction wrote anew. `dataset`: the version that it read.
Result<Compaction> compaction_of(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups);
// Writes the indexes anew that have rows in fragments which a compaction replaces, and adds which became which. After a
// failure, too, the caller has to remove the new ones. The version may be a later one than was compacted, and have
// fewer rows; the groups name fragments that it has.
Result<> follow_compaction(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups,
                           const Compaction& compaction, std::vector<op::Rewrite::Index>& rewritten);

// Instead: a record that tells indexes what became of their rows, whenever they are asked.
Result<IndexMetadata> record_compaction(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups,
                                        const Compaction& compaction);

}  // namespace tamber
