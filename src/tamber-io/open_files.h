// LRU cache of file descriptors, for readers that live long and are used now and then.
#pragma once

#include "tamber-io/object_store.h"

namespace tamber {

// A quarter of the files that this process may open: the limit for the files of indexes, and again for those of scans.
// The rest is for the program around us.
size_t open_files_limit();

// How many fragments a scan opens ahead: twice the concurrent requests, or fewer if this process may open few files.
size_t fragments_ahead(const StoreTraits& traits);

// How many local files of each fragment scans may keep open, if as many run as the store allows.
size_t files_per_fragment(const StoreTraits& traits);

// Like ObjectStore::open, but limits open descriptors: only the local files that were read last keep one. Others are
// reopened when they are read, so a file that was removed in the meantime may no longer be readable.
Result<ReaderPtr> open_for_long(const ObjectStorePtr& store, const StorePath& path);

}  // namespace tamber
