// Resolves locations (URLs and paths) to stores.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "platform/base/random.h"
#include "tamber-core/cache.h"
#include "tamber-io/object_store.h"

namespace tamber {

struct StoreLocation {
  ObjectStorePtr store;
  StorePath path;
  Cache cache = Cache::of_process();  // the part of the process-wide cache for this location
};

// Finds the store for a location; all tables of one place share a handle. A connection owns a registry and passes it to
// whatever it opens: objects under "memory:" live as long as the registry, and are visible only through it.
// Thread-safe.
class ObjectStoreRegistry {
 public:
  ~ObjectStoreRegistry() { cache_.clear(); }

  // A URI, or a path of the local file system: "~" is the home directory, relative paths begin at the working
  // directory.
  Result<StoreLocation> resolve(std::string_view location, const StoreOptions& options = {});

 private:
  struct Known {
    std::weak_ptr<const ObjectStore> store;
    std::string cache_name;
  };

  std::mutex mutex_;
  std::map<std::pair<std::string, StoreOptions>, Known> stores_;
  std::shared_ptr<StoreClient> memory_ = make_memory_store();
  // Not shared with other registries, which may have other options, such as credentials, or other objects in memory.
  const Cache cache_ = Cache::of_process().with_prefix(make_uuid_text());
};

}  // namespace tamber
