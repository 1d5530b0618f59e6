// What a version looks like after a transaction: records in memory, no file is touched.
#pragma once

#include "tamber-table/transaction.h"

namespace tamber {

// What the writer wants beside the change itself.
struct VersionOptions {
  std::optional<FileVersion> storage_version = {};  // of data files; counts for new tables and overwrites
  bool stable_row_ids = false;                      // once on, always on
  std::optional<uint64_t> blob_version = {};        // of the side table, when this write made a new one
  std::optional<uint64_t> first_row_id = {};        // of a side table's new rows: the table says which they have
};

struct NextVersion {
  Manifest manifest;
  std::vector<IndexMetadata> indices;
};

// The version after `current`, whose indices are given; a table's first one when there is none. Not for Restore, which
// takes an old manifest as it is.
Result<NextVersion> next_version(const Transaction& transaction, const Manifest* current,
                                 std::vector<IndexMetadata> indices, const VersionOptions& options);

// The fragments that an index covers after a compaction. A group must lie in it as a whole or not at all.
Result<RoaringBitmap> remap_fragments(const RoaringBitmap& covered, const std::vector<op::Rewrite::Group>& groups);

// Takes data files off the fragments that have no field of the schema any longer.
void drop_unread_files(std::vector<Fragment>& fragments, const Schema& schema);

// Whether an index covers one of these fields, or a list or struct around one: files of version 2.1 name only the
// values in them.
bool covers_any(const IndexMetadata& index, const Schema& schema, const std::vector<uint32_t>& fields);
// Takes fragments out of the indices whose columns were rewritten in them.
void prune_modified_indices(std::vector<IndexMetadata>& indices, const Schema& schema,
                            const std::vector<uint32_t>& fields_modified,
                            const std::vector<Fragment>& updated_fragments);

}  // namespace tamber
