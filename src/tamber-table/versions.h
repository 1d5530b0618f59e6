// The versions of a table, and their atomic publication (optimistic concurrency): a version exists as soon as its
// manifest is in the folder _versions under its final name. Publishing is a create-only put, so only one writer gets
// each number.
//
// Stores without such a put have an external manifest store (tamber-io), which then decides which versions exist. Other
// files in the folder are ignored: temporary ones, and detached versions.
#pragma once

#include <shared_mutex>

#include "platform/base/boot_clock.h"
#include "platform/store/folder_lock.h"
#include "tamber-table/manifest_file.h"

namespace tamber {

// The store's answer got lost: the version may exist now, or appear later. Callers must check before they repeat the
// write, or it may be applied twice.
inline constexpr ErrorKind kUnknownOutcome{"UnknownOutcome", "TamberError(IO): {message}, {location}",
                                           ErrorDomain::Library};
std::unexpected<Error> unknown_outcome(uint64_t version, const Error& why);

// File names of manifests. A table keeps the scheme that it was created with.
enum class NamingScheme : uint8_t {
  V1,  // "5.manifest"
  V2,  // "18446744073709551610.manifest": 2^64 - 1 - version, so that listings begin with the newest one
};

// Detached versions have numbers from 2^63 on. They are not part of the table's history: latest() and list() skip them,
// and no version is based on them. find() returns them.
constexpr bool is_detached(uint64_t version) { return version >> 63; }

struct ManifestLocation {
  uint64_t version = 0;
  StorePath path = {};
  std::optional<uint64_t> size = {};
  NamingScheme scheme = NamingScheme::V2;
  std::string etag = {};  // empty: not known
  // Local disks only: the modification time of the folder, read before this version was found to be the newest.
  std::optional<int64_t> newest_at = {};
};

StorePath manifest_path(const StorePath& base, uint64_t version, NamingScheme scheme);

struct ManifestName {
  uint64_t version;
  NamingScheme scheme;
  bool operator==(const ManifestName&) const = default;
};
// Returns nullopt if this is not the final name of a manifest.
std::optional<ManifestName> parse_manifest_name(std::string_view name);

// Readers-writer lock of a table in memory, where there is no folder to lock.
struct TableLock {
  std::mutex gate;  // taken briefly by all; an exclusive locker holds it while it waits, so that it can't starve
  std::shared_mutex table;
};

// An exclusive lock on the versions of a table. Released by the destructor, on the thread that got it.
class ExclusiveVersions {
 public:
  // Removes a manifest from the locked folder, even if another folder has taken its name.
  Result<> remove(const StorePath& manifest) const;
  // fsync of the folder: makes removals durable.
  Result<> sync() const { return folder_ ? folder_->sync() : Result<>(); }
  // See FolderLock.
  std::chrono::nanoseconds unchanged_for() const {
    return folder_ ? folder_->unchanged_for() : std::chrono::nanoseconds(0);
  }

 private:
  friend class Versions;
  explicit ExclusiveVersions(FolderLock folder) : folder_(std::move(folder)) {}
  ExclusiveVersions(ObjectStorePtr store, std::shared_ptr<TableLock> lock);

  std::optional<FolderLock> folder_;  // on disk
  ObjectStorePtr store_;              // in memory
  std::shared_ptr<TableLock> lock_;
  std::unique_lock<std::shared_mutex> table_;
};

// The versions of one table. A value, cheap to copy; any thread may use it.
//
// With an external manifest store, a version is published in several steps. A reader that finds it incomplete waits for
// the writer, and finishes them if the writer doesn't.
class Versions {
 public:
  Versions(ObjectStorePtr store, StorePath base) : store_(std::move(store)), base_(std::move(base)) {}

  // Fails with kNotFound if there is no version.
  Result<ManifestLocation> latest() const;
  // Whether the table exists. Unlike latest(), checks that the manifest is there: after a table was dropped, the
  // external manifest store may still have entries. They are removed.
  Result<bool> exist() const;
  // Fails with kNotFound if the version doesn't exist. The right `scheme` saves a request.
  Result<ManifestLocation> find(uint64_t version, NamingScheme scheme = NamingScheme::V2) const;
  // The version after this one, with a name of the same scheme. Fails with kNotFound if there is none yet.
  Result<ManifestLocation> next(const ManifestLocation& version) const;
  // All versions from `first` on, ascending.
  Result<std::vector<ManifestLocation>> list(uint64_t first = 0) const;

  // A cheap check, whatever the number of versions: true if the folder has not changed since this version was found to
  // be the newest. False if it has, or if that is not known. Doesn't notice if another table has replaced this one.
  bool is_still_newest(const ManifestLocation& version) const;

  // What lock_shared() does if another process has an exclusive lock and makes no progress for 10 s.
  enum class WhenStalled {
    GoOn,  // continue without the lock: safe for versions that are based on the newest one
    Fail,  // with kTimedOut: for callers that need an older version to stay
  };
  // Takes a shared lock on the folder of the versions, and returns the folder; null for remote stores, which have no
  // locks. Fails with kObjectNotFound if the table is gone. While the lock is held, no version is removed; and what is
  // published through the returned handle can't end up in another table that was created in the same place. Hold it
  // only briefly, never twice at a time, and release it on the same thread.
  Result<std::shared_ptr<DirectoryHandle>> lock_shared(WhenStalled stalled = WhenStalled::GoOn) const;
  // Takes an exclusive lock, for removing versions. Returns nullopt where there are no locks: remote stores, and some
  // file systems. Fails with kTimedOut if it doesn't get the lock within `patience`; new shared locks have to wait
  // meanwhile.
  Result<std::optional<ExclusiveVersions>> lock_exclusive(std::chrono::milliseconds patience) const;
  // Creates the folder of a new table and opens it; null for remote stores. If nothing is written into it, releasing
  // the handle removes it again.
  Result<std::shared_ptr<DirectoryHandle>> create_folder() const;

  // Publishes a version atomically and durably. Returns nullopt if the version exists already; if an answer of the
  // store was lost, that can be this very one. After kUnknownOutcome the version may exist, after any other error it
  // doesn't.
  Result<std::optional<ManifestLocation>> publish(Manifest& manifest, const std::vector<IndexMetadata>& indices,
                                                  NamingScheme scheme, DirectoryHandle* folder = nullptr) const;

  // Removes a version that was just published, unless another one has replaced it.
  Result<> withdraw(const ManifestLocation& version) const;

  // Removes the table with all its files. On local disks, fails with kNotFound if there is none.
  Result<> drop() const;
  // Without locks (remote stores), a writer can publish a version after the table was dropped. So drop() waits this
  // long and checks again, and writers whose commit took longer check themselves.
  static constexpr std::chrono::milliseconds kQuickCommit{500};

 private:
  std::optional<int64_t> last_change() const;
  Result<ManifestLocation> look_up(ManifestName name) const;
  Result<ManifestLocation> latest_in_store() const;
  Result<ManifestLocation> find_in_store(uint64_t version, NamingScheme scheme) const;
  Result<ManifestLocation> complete(VersionEntry entry,
                                    std::optional<platform::BootClock::time_point> claimed = {}) const;
  Result<> move_manifest(const StorePath& staged, VersionEntry& entry) const;
  Result<bool> belong_to_new_table(const std::vector<StorePath>& removed) const;
  Result<std::optional<ManifestLocation>> claim(const Manifest& manifest, const Buffer& bytes, const StorePath& path,
                                                NamingScheme scheme) const;

  ObjectStorePtr store_;
  StorePath base_;
};

}  // namespace tamber
