// From the text of a location to a store.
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
  Cache cache = Cache::of_process();  // the part of the process's cache for what lies there
};

// Finds the store for a location, and gives all tables of one place the same handle. A connection owns one and passes
// it to whatever it opens: objects under "memory:" live as long as the registry, and are seen only through it. Any
// thread may call it.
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
  // For what others would reach with other options, or not at all.
  const Cache cache_ = Cache::of_process().with_prefix(make_uuid_text());
};

}  // namespace tamber
