// An LRU cache of file descriptors, for files that stay open for long and are read now and then.
#pragma once

#include "tamber-io/object_store.h"

namespace tamber {

// Like ObjectStore::open. Of all local files that were opened this way, only so many have a descriptor, those that were
// read last; the others are opened again when they are read. So a file that is removed meanwhile may no longer be
// readable.
Result<ReaderPtr> open_for_long(const ObjectStorePtr& store, const StorePath& path);

}  // namespace tamber
