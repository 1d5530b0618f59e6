// A table in its folder: a row of versions, each complete and never changed. A write makes the next one or nothing.
#pragma once

#include <chrono>

#include "tamber-core/cache.h"
#include "tamber-io/registry.h"
#include "tamber-table/versions.h"

namespace tamber {

class Dataset;
class FileFragment;
struct Transaction;

// What the tables of a connection share. Any thread may use it.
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
  // This table's part of the process's cache. Keys must tell apart what the table of this name is over time: files have
  // names that are given only once, and what belongs to one version has a key that begins with its cache_key(). What
  // the newest version doesn't have any more is forgotten when that is first met.
  const Cache& cache() const { return place_->cache; }

  uint64_t version() const { return manifest()->version; }
  // Names this very version there, whatever else has had its number.
  std::string cache_key() const;
  const ManifestPtr& manifest() const { return record_->manifest; }
  const IndexList& indices() const { return record_->indices; }
  const ManifestLocation& location() const { return record_->location; }
  const SchemaPtr& schema() const { return manifest()->schema; }

  // The side table that has the columns of storage class blob, at the version that belongs to this one. Nothing when
  // there is none.
  Result<std::optional<Dataset>> blobs() const;
  // This version with other types for some of its columns, for reads alone.
  Dataset seen_as(SchemaPtr schema) const;

  Result<Dataset> checkout(uint64_t version) const;
  // This very one when nothing newer is there, at the cost of a look into the folder.
  Result<Dataset> latest() const;
  Result<uint64_t> latest_version() const;
  // Whether nothing has happened since this was seen to be the newest version. See Versions::is_still_newest().
  bool is_still_newest() const;
  // Whether the manifest there is that of this very version, and not of another table that took this one's place.
  Result<bool> lies_at(const ManifestLocation& location) const;
  // Fails with kDatasetNotFound when the table was dropped, even if there is another one now.
  Result<> check_not_dropped() const;
  Result<std::vector<VersionInfo>> versions() const;  // ascending

  std::vector<FileFragment> fragments() const;
  std::optional<FileFragment> fragment(uint64_t id) const;
  // Rows that are not deleted. Reads no file unless an old writer left numbers out.
  Result<uint64_t> count_rows() const;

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
    // Where the side table for blobs lies: in a folder of the table's.
    std::shared_ptr<const Place> blobs() const;
  };
  const std::shared_ptr<const Place>& place() const { return place_; }

  // The version whose manifest lies there. Refuses features that this library does not know.
  static Result<Dataset> load(std::shared_ptr<const Place> place, const ManifestLocation& location);

  // The newest version of what lies there. kDatasetNotFound when no table is there.
  static Result<Dataset> load_latest(const std::shared_ptr<const Place>& place);

  // All that a manifest's file says.
  struct Record {
    ManifestPtr manifest;
    IndexList indices;
    ManifestLocation location;
  };
  // For those who know a version already, since they just published it. It is kept for who opens the table next.
  Dataset(std::shared_ptr<const Place> place, Record record);
  // What made the version whose manifest lies there.
  static Result<std::shared_ptr<const Transaction>> transaction_of(const Place& place,
                                                                   const ManifestLocation& location);

 private:
  Dataset(std::shared_ptr<const Place> place, std::shared_ptr<const Record> record)
      : place_(std::move(place)), record_(std::move(record)) {}

  std::shared_ptr<const Place> place_;
  std::shared_ptr<const Record> record_;
};

size_t memory_size(const Dataset::Record& record);

}  // namespace tamber
