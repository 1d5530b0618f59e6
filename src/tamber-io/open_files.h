// LRU cache of file descriptors, for readers that live long and are used now and then.
#pragma once

#include "tamber-io/object_store.h"

namespace tamber {

// Like ObjectStore::open, but limits open descriptors: only the local files that were read last keep one. Others are
// reopened when they are read, so a file that was removed in the meantime may no longer be readable.
Result<ReaderPtr> open_for_long(const ObjectStorePtr& store, const StorePath& path);

}  // namespace tamber
