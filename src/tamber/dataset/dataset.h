// A table with MVCC (multi-version concurrency control): each write creates a new version, and versions never change.
#pragma once

#include <chrono>

#include "tamber-core/cache.h"
#include "tamber-io/registry.h"
#include "tamber-table/versions.h"

namespace tamber {

class Dataset;
class FileFragment;
struct FileFormat;
struct Transaction;

// Shared by the tables of a connection. Thread-safe.
struct Session {
  std::shared_ptr<ObjectStoreRegistry> stores = std::make_shared<ObjectStoreRegistry>();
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

// One version of a table (a snapshot). An immutable value, cheap to copy and thread-safe. Writes return the new version
// as another value.
class Dataset {
 public:
  // Opens the table at a URI or a local path. kDatasetNotFound if there is none.
  static Result<Dataset> open(std::string uri, const OpenOptions& options = {});

  const std::string& uri() const { return place_->uri; }
  const StorePath& base() const { return place_->base; }
  const ObjectStorePtr& store() const { return place_->store; }
  const SessionPtr& session() const { return place_->session; }
  // This table's part of the process-wide cache. Another table may take this one's place, so keys must be unique over
  // time: file names are, and keys for data of one version begin with its cache_key(). When a newer version is first
  // loaded, entries for files that it no longer has are removed.
  const Cache& cache() const { return place_->cache; }

  uint64_t version() const { return manifest()->version; }
  // Identifies this version in the cache, even if another table had the same version number.
  std::string cache_key() const;
  const ManifestPtr& manifest() const { return record_->manifest; }
  const IndexList& indices() const { return record_->indices; }
  const ManifestLocation& location() const { return record_->location; }
  const SchemaPtr& schema() const { return manifest()->schema; }
  // The format of the data files. Fails if the manifest names an unknown version.
  Result<const FileFormat*> file_format() const;

  // The blob table, which stores the columns of storage class blob, at the version that belongs to this one. nullopt if
  // there is none.
  Result<std::optional<Dataset>> blobs() const;
  // This version with other types for some of its columns. Only for reading.
  Dataset with_schema(SchemaPtr schema) const;
  // This version for queries, which may miss for a while that data files were changed, because a damaged one was
  // restored: for a second on disks, and for kKeepObjects in buckets. Writes must not: they store rows again, and
  // choose them.
  Dataset for_queries() const;
  bool is_for_queries() const { return for_queries_; }
  // Whether this version is so small that the cache may keep all of its data files, also those above kept_file_size().
  // Only for queries of a bucket.
  bool fits_into_cache() const { return fits_into_cache_; }

  Result<Dataset> checkout(uint64_t version) const;
  // The newest version. If that is this one, it costs a check of the folder, and nothing is read again.
  Result<Dataset> latest() const;
  Result<uint64_t> latest_version() const;
  // Quick check: false if there may be a newer version. See Versions::is_still_newest().
  bool is_still_newest() const;
  // Whether the manifest at this location is this version, and not that of another table that took this one's place.
  Result<bool> lies_at(const ManifestLocation& location) const;
  // kDatasetNotFound if the table was dropped, even if another one has taken its place.
  Result<> check_not_dropped() const;
  Result<std::vector<VersionInfo>> versions() const;  // ascending

  std::vector<FileFragment> fragments() const;
  std::optional<FileFragment> fragment(uint64_t id) const;
  // Rows that are not deleted. Reads files only if an old writer didn't record the counts.
  Result<uint64_t> count_rows() const;

  // The transaction that created this version.
  Result<std::shared_ptr<const Transaction>> transaction() const;

  // The location of a table, with its store and cache. Shared by all versions.
  struct Place {
    std::string uri;
    StorePath base;
    ObjectStorePtr store;
    SessionPtr session;
    Cache cache;
    Versions versions{store, base};

    static Result<std::shared_ptr<const Place>> find(std::string uri, const OpenOptions& options);
    // The location of the blob table: a subfolder.
    std::shared_ptr<const Place> blobs() const;
  };
  const std::shared_ptr<const Place>& place() const { return place_; }

  // Loads the version with this manifest. Fails if it uses features that this library doesn't know.
  static Result<Dataset> load(std::shared_ptr<const Place> place, const ManifestLocation& location);

  // The newest version of the table there. kDatasetNotFound if there is none.
  static Result<Dataset> load_latest(const std::shared_ptr<const Place>& place);

  // The contents of a manifest file.
  struct Record {
    ManifestPtr manifest;
    IndexList indices;
    ManifestLocation location;
  };
  // For a version whose contents are known, because it was just published. Puts it into the cache.
  Dataset(std::shared_ptr<const Place> place, Record record);
  // The transaction that created the version with this manifest.
  static Result<std::shared_ptr<const Transaction>> transaction_of(const Place& place,
                                                                   const ManifestLocation& location);

 private:
  Dataset(std::shared_ptr<const Place> place, std::shared_ptr<const Record> record)
      : place_(std::move(place)), record_(std::move(record)) {}

  std::shared_ptr<const Place> place_;
  std::shared_ptr<const Record> record_;
  bool for_queries_ = false, fits_into_cache_ = false;
};

size_t memory_size(const Dataset::Record& record);

// Removes cache entries for files of the old version that the new one doesn't have. Otherwise open index files would
// take up disk space after they are removed. This happens by itself when a version is first loaded. Who goes on reading
// the old one caches its files again, and calls this afterwards.
void forget_replaced(const Dataset& old, const Dataset& now);

// After a query of a bucket failed: if a file is damaged, removes what the cache has of the data files, since they may
// be restored.
void forget_if_damaged(const Dataset& dataset, const Error& error);

}  // namespace tamber
