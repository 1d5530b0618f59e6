// The deleted rows of a fragment, in a file that is written once: more deletions make another file.
#pragma once

#include "tamber-core/deletion_vector.h"
#include "tamber-io/object_store.h"
#include "tamber-table/fragment.h"

namespace tamber {

StorePath deletion_file_path(const StorePath& base, uint64_t fragment_id, const DeletionFile& file);

// Nothing is written, and nothing returned, when no row is deleted. `read_version`: the version that the writer saw.
Result<std::optional<DeletionFile>> write_deletions(const ObjectStore& store, const StorePath& base,
                                                    uint64_t fragment_id, uint64_t read_version,
                                                    const DeletionVector& deletions);
Result<DeletionVector> read_deletions(const ObjectStore& store, const StorePath& base, uint64_t fragment_id,
                                      const DeletionFile& file);

}  // namespace tamber
