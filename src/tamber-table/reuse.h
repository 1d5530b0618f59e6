// Fragment-reuse index (deferred index remapping): a log of compactions that the table's indexes have not been
// rewritten for yet. Until then, row addresses from these indexes are remapped in each search.
#pragma once

#include "tamber-core/row_moves.h"
#include "tamber-io/object_store.h"
#include "tamber-table/index_metadata.h"
#include "tamber-table/reuse.pb.h"

namespace tamber {

using PendingCompactions = table::FragmentReuseIndexDetails::InlineContent;

// Reads the log from the record named kFragmentReuseIndex, or from the file that it refers to.
Result<PendingCompactions> read_pending(const ObjectStore& store, const StorePath& base, const IndexMetadata& record);
// Writes the log, and returns the record that replaces `before`, which may be null. `covered`: the fragments for the
// record's own fragment bitmap.
Result<IndexMetadata> write_pending(const ObjectStore& store, const StorePath& base, const PendingCompactions& pending,
                                    RoaringBitmap covered, uint64_t dataset_version, const IndexMetadata* before);

// Makes the log entry of one compaction. `kept`: old addresses of the rows that were not deleted.
table::FragmentReuseIndexDetails::Group pending_group(const RowIdTreeMap& kept,
                                                      const std::vector<Fragment>& old_fragments,
                                                      const std::vector<Fragment>& new_fragments);
// The fragments that all compactions in the log have written.
RoaringBitmap written_fragments(const PendingCompactions& pending);
Result<std::vector<Compaction>> compactions(const PendingCompactions& pending);

// Remaps the fragment bitmaps of all indexes to the fragments that hold their rows now. A new fragment that also has
// rows from fragments outside the index is left out. If the log can't be read, this logs a warning and changes nothing.
void remap_fragment_bitmaps(const ObjectStore& store, const StorePath& base, std::vector<IndexMetadata>& indices);

// Three-way merge of the log: `ours` and `theirs` are the versions of two writers who both started from `before`.
PendingCompactions merge_pending(const PendingCompactions& before, const PendingCompactions& ours,
                                 const PendingCompactions& theirs);

}  // namespace tamber
