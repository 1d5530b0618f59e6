// A table in its folder: a row of versions, each complete and never changed. A write makes the next one or nothing.
#pragma once

#include <chrono>
#include <functional>

#include "tamber-core/cache.h"
#include "tamber-io/registry.h"
#include "tamber-table/versions.h"

namespace tamber {

class Dataset;
class FileFragment;
struct Transaction;

// What tables that are opened together share: object stores and what was read of them. A connection gives each table
// one of its own, around the same stores. Any thread may use it.
struct Session {
  explicit Session(std::shared_ptr<ObjectStoreRegistry> stores = std::make_shared<ObjectStoreRegistry>(),
                   size_t metadata_cache_bytes = size_t(1) << 30, size_t index_cache_entries = 256)
      : stores(std::move(stores)), metadata(metadata_cache_bytes), indices(index_cache_entries) {}

  std::shared_ptr<ObjectStoreRegistry> stores;

  Cache metadata;
  EntryCache indices;

  // Removes what only versions older than that need. Called after commits as a table's settings ask for it; its failure
  // is logged and changes nothing. Null: old versions stay.
  std::function<Result<>(const Dataset&, std::chrono::nanoseconds older_than)> clean_up;
};
using SessionPtr = std::shared_ptr<Session>;

struct OpenOptions {
  std::optional<uint64_t> version = {};  // the latest when not given
  StoreOptions store = {};
  SessionPtr session = nullptr;  // null: one of its own
};

struct VersionInfo {
  uint64_t version;
  std::chrono::sys_time<std::chrono::nanoseconds> timestamp;  // when it was committed
};

using IndexList = std::shared_ptr<const std::vector<IndexMetadata>>;

// A table at one of its versions. A value, cheap to copy; any thread may use it. It never moves: other versions, those
// that writes make included, are other values.
class Dataset {
 public:
  // A URI or a local path. kDatasetNotFound when no table is there.
  static Result<Dataset> open(std::string uri, const OpenOptions& options = {});

  const std::string& uri() const { return place_->uri; }
  const StorePath& base() const { return place_->base; }
  const ObjectStorePtr& store() const { return place_->store; }
  const SessionPtr& session() const { return place_->session; }
  const Cache& cache() const { return place_->cache; }  // of this table alone

  uint64_t version() const { return manifest_->version; }
  const ManifestPtr& manifest() const { return manifest_; }
  const ManifestLocation& location() const { return *location_; }
  const SchemaPtr& schema() const { return manifest_->schema; }

  Result<Dataset> checkout(uint64_t version) const;
  // This very one when nothing newer is there, at the cost of a look into the folder.
  Result<Dataset> latest() const;
  Result<uint64_t> latest_version() const;
  Result<std::vector<VersionInfo>> versions() const;  // ascending

  std::vector<FileFragment> fragments() const;
  std::optional<FileFragment> fragment(uint64_t id) const;
  // Rows that are not deleted. Reads no file unless an old writer left numbers out.
  Result<uint64_t> count_rows() const;

  Result<IndexList> indices() const;
  // What made this version.
  Result<std::shared_ptr<const Transaction>> transaction() const;

  // Where a table lies and what it is reached through: the same for all its versions.
  struct Place {
    std::string uri;
    StorePath base;
    ObjectStorePtr store;
    SessionPtr session;
    Cache cache;
    Versions versions{store, base};

    static Result<std::shared_ptr<const Place>> find(std::string uri, const OpenOptions& options);
  };
  const std::shared_ptr<const Place>& place() const { return place_; }

  // The version whose manifest lies there. Refuses features that this library does not know.
  static Result<Dataset> load(std::shared_ptr<const Place> place, const ManifestLocation& location);
  // For those who know a version already, since they just published it.
  Dataset(std::shared_ptr<const Place> place, ManifestPtr manifest, ManifestLocation location)
      : place_(std::move(place)),
        manifest_(std::move(manifest)),
        location_(std::make_shared<const ManifestLocation>(std::move(location))) {}
  // Keeps this version's records for those who open it next; null indices are left for later.
  void remember(IndexList indices) const;
  // What made the version whose manifest lies there.
  static Result<std::shared_ptr<const Transaction>> transaction_of(const Place& place,
                                                                   const ManifestLocation& location);

 private:
  std::shared_ptr<const Place> place_;
  ManifestPtr manifest_;
  std::shared_ptr<const ManifestLocation> location_;
};

}  // namespace tamber
