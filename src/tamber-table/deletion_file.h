// Deletion files (tombstones): the deleted rows of a fragment. They are immutable: further deletions write a new file.
#pragma once

#include "tamber-core/deletion_vector.h"
#include "tamber-io/object_store.h"
#include "tamber-table/fragment.h"

namespace tamber {

StorePath deletion_file_path(const StorePath& base, uint64_t fragment_id, const DeletionFile& file);

// Returns nullopt, and writes nothing, if no row is deleted. `read_version`: the table version that the writer started
// from.
Result<std::optional<DeletionFile>> write_deletions(const ObjectStore& store, const StorePath& base,
                                                    uint64_t fragment_id, uint64_t read_version,
                                                    const DeletionVector& deletions);
Result<DeletionVector> read_deletions(const ObjectStore& store, const StorePath& base, uint64_t fragment_id,
                                      const DeletionFile& file);

}  // namespace tamber
