// Applies a transaction to a manifest: builds the metadata of the next version in memory, without any I/O.
#pragma once

#include "tamber-table/transaction.h"

namespace tamber {

// What a writer sets beside the operation itself.
struct VersionOptions {
  std::optional<FileVersion> storage_version = {};  // of data files; for new tables and overwrites
  bool stable_row_ids = false;                      // can't be turned off again
  std::optional<uint64_t> blob_version = {};        // the blob table's new version, if this write has blobs
  std::optional<uint64_t> first_row_id = {};        // for new rows of a blob table: the main table assigns their ids
};

struct NextVersion {
  Manifest manifest;
  std::vector<IndexMetadata> indices;
};

// The version after `current` and its indexes, or the first one of a new table if that is null. Not for Restore, which
// copies an old manifest.
Result<NextVersion> next_version(const Transaction& transaction, const Manifest* current,
                                 std::vector<IndexMetadata> indices, const VersionOptions& options);

// The fragments that an index covers after a compaction. It must cover all old fragments of a group, or none.
Result<RoaringBitmap> remap_fragments(const RoaringBitmap& covered, const std::vector<op::Rewrite::Group>& groups);

// Removes data files without any field of the schema from the fragments.
void drop_unread_files(std::vector<Fragment>& fragments, const Schema& schema);

// Whether an index is on one of these fields, or on a list or struct around one: files of version 2.1 list only the
// innermost fields.
bool covers_any(const IndexMetadata& index, const Schema& schema, const std::vector<uint32_t>& fields);
// Removes fragments from the coverage of indexes whose columns were rewritten in them.
void prune_modified_indices(std::vector<IndexMetadata>& indices, const Schema& schema,
                            const std::vector<uint32_t>& fields_modified,
                            const std::vector<Fragment>& updated_fragments);

}  // namespace tamber
