// The fragment-reuse index: compactions that a table's indexes have yet to follow. Until they do, they are told what
// became of their rows whenever they are asked.
#pragma once

#include "tamber-core/row_moves.h"
#include "tamber-io/object_store.h"
#include "tamber-table/index_metadata.h"
#include "tamber-table/reuse.pb.h"

namespace tamber {

using PendingCompactions = table::FragmentReuseIndexDetails::InlineContent;

// What a record named kFragmentReuseIndex keeps, here or in a file of its own.
Result<PendingCompactions> read_pending(const ObjectStore& store, const StorePath& base, const IndexMetadata& record);
// Makes the record that takes the place of `before`, which may be null. `covered`: fragments that it names as its own.
Result<IndexMetadata> write_pending(const ObjectStore& store, const StorePath& base, const PendingCompactions& pending,
                                    RoaringBitmap covered, uint64_t dataset_version, const IndexMetadata* before);

// `kept`: the old addresses of the rows that were not deleted.
table::FragmentReuseIndexDetails::Group pending_group(const RowIdTreeMap& kept,
                                                      const std::vector<Fragment>& old_fragments,
                                                      const std::vector<Fragment>& new_fragments);
// All new fragments.
RoaringBitmap written_fragments(const PendingCompactions& pending);
Result<std::vector<Compaction>> compactions(const PendingCompactions& pending);

// Gives all records the fragments that now hold the rows of theirs. Of fragments that were put together with others,
// whose rows an index does not have, it keeps none. When nobody can tell, a warning says so, and they stay as they are.
void follow_pending(const ObjectStore& store, const StorePath& base, std::vector<IndexMetadata>& indices);

// Two writers changed what was pending `before`: what is pending after both.
PendingCompactions join_pending(const PendingCompactions& before, const PendingCompactions& ours,
                                const PendingCompactions& theirs);

}  // namespace tamber
