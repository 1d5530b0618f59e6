// The folder _versions: a version exists exactly when its manifest is there under its final name, or when the store's
// manifest store says so.
//
// Whatever else lies there, files on their way and detached versions included, is passed over.
#pragma once

#include <shared_mutex>

#include "platform/store/folder_lock.h"
#include "tamber-table/manifest_file.h"

namespace tamber {

// A version may have been published or not, or may be yet, since the store's answer got lost. Who repeats the write
// without a look may do it twice.
inline constexpr ErrorKind kUnknownOutcome{"UnknownOutcome", "TamberError(IO): {message}, {location}",
                                           ErrorDomain::Library};
std::unexpected<Error> unknown_outcome(uint64_t version, const Error& why);

// How manifests are named. A table keeps the scheme that it began with.
enum class NamingScheme : uint8_t {
  V1,  // "5.manifest"
  V2,  // "18446744073709551610.manifest": counted down from 2^64 - 1, so that the newest one is listed first
};

// Versions from 2^63 on stand outside the row: nothing follows them, and only who knows their number finds them.
constexpr bool is_detached(uint64_t version) { return version >> 63; }

struct ManifestLocation {
  uint64_t version = 0;
  StorePath path = {};
  std::optional<uint64_t> size = {};
  NamingScheme scheme = NamingScheme::V2;
  std::string etag = {};  // empty: not known
  // When the folder had last changed at a moment at which this version was the newest; local disks only.
  std::optional<int64_t> newest_at = {};
};

StorePath manifest_path(const StorePath& base, uint64_t version, NamingScheme scheme);

struct ManifestName {
  uint64_t version;
  NamingScheme scheme;
  bool operator==(const ManifestName&) const = default;
};
// What a file's name says; nothing when it is not a version's final name.
std::optional<ManifestName> parse_manifest_name(std::string_view name);

// What writers and cleanups of a table in memory share in place of a folder's lock.
struct TableLock {
  std::mutex gate;  // passed by all; who wants the table alone keeps it meanwhile, so that nobody new comes in
  std::shared_mutex table;
};

// A table's versions, which nobody else holds. Lasts as long as the object, which stays on the thread that got it.
class ExclusiveVersions {
 public:
  // Removes a manifest from the folder as it was when it was locked, whatever has its name now.
  Result<> remove(const StorePath& manifest) const;
  // What was removed stays removed after a power cut.
  Result<> sync() const { return folder_ ? folder_->sync() : Result<>(); }

 private:
  friend class Versions;
  explicit ExclusiveVersions(FolderLock folder) : folder_(std::move(folder)) {}
  ExclusiveVersions(ObjectStorePtr store, std::shared_ptr<TableLock> lock);

  std::optional<FolderLock> folder_;  // on disk
  ObjectStorePtr store_;              // in memory
  std::shared_ptr<TableLock> lock_;
  std::unique_lock<std::shared_mutex> table_;
};

// The versions of one table: finds them, lists them, publishes the next. Where the store has a manifest store, that one
// says what exists, and whoever meets a version that is not quite published finishes it. A value, cheap to copy; any
// thread may use it.
class Versions {
 public:
  Versions(ObjectStorePtr store, StorePath base) : store_(std::move(store)), base_(std::move(base)) {}

  // kNotFound without any version.
  Result<ManifestLocation> latest() const;
  // Whether there is a table. Asks closer than latest(), which trusts the manifest store: what that one still has of a
  // table that was dropped counts for nothing, and is removed.
  Result<bool> exist() const;
  // kNotFound when it is not there. Who knows how the table names its manifests saves a request.
  Result<ManifestLocation> find(uint64_t version, NamingScheme scheme = NamingScheme::V2) const;
  // Ascending, from `first` on.
  Result<std::vector<ManifestLocation>> list(uint64_t first = 0) const;

  // Whether nothing at all has happened since this version was seen to be the newest, unless another table lies here
  // now. That costs next to nothing, however many there are; false when it can't be told.
  bool is_still_newest(const ManifestLocation& version) const;

  // What becomes of who wants to hold the versions while a cleanup that has them alone stands still.
  enum class WhenStalled {
    GoOn,  // after 10 s: a version that is built on the newest one takes no harm
    Fail,  // with kTimedOut: for who needs an older version to stay
  };
  // The folder of the versions as it is now; null over a network. kObjectNotFound when the table is gone. Who looks at
  // versions while holding it, and then publishes into it, can't hit another table that took this one's place
  // meanwhile, nor a number whose version was cleaned up. Don't hold it twice at a time, nor for long, nor let another
  // thread drop the pointer.
  Result<std::shared_ptr<DirectoryHandle>> hold(WhenStalled stalled = WhenStalled::GoOn) const;
  // The same for who takes versions away: there is nobody else who holds it. Nothing where that can't be had; kTimedOut
  // when others don't let go for so long, during which nobody else can begin to hold it.
  Result<std::optional<ExclusiveVersions>> hold_alone(std::chrono::milliseconds patience) const;
  // The same for a table that is to be made, before its first file is written. If nothing comes of it, the folder goes.
  Result<std::shared_ptr<DirectoryHandle>> begin() const;

  // Makes the manifest's version exist: all of it at once, for good, and never in place of another. Nothing when that
  // version exists already, which may be this very one, if an answer was lost. After kUnknownOutcome it may exist,
  // after any other error it does not.
  Result<std::optional<ManifestLocation>> publish(Manifest& manifest, const std::vector<IndexMetadata>& indices,
                                                  NamingScheme scheme, DirectoryHandle* folder = nullptr) const;

  // Takes back what was just published. Leaves what has taken its place.
  Result<> withdraw(const ManifestLocation& version) const;

  // Removes the table, with all that its folder has. On the local file system a missing one is kNotFound.
  Result<> drop() const;
  // Where a folder can't be held, writers may look at the versions, have the table dropped, and publish the next one.
  // Who drops a table waits so long and looks again; writers who took longer than that look again themselves.
  static constexpr std::chrono::milliseconds kQuickCommit{500};

 private:
  std::optional<int64_t> last_change() const;
  Result<ManifestLocation> look_up(ManifestName name) const;
  Result<ManifestLocation> latest_in_store() const;
  Result<ManifestLocation> find_in_store(uint64_t version, NamingScheme scheme) const;
  Result<ManifestLocation> settle(VersionEntry entry) const;
  Result<bool> is_whole_without(const std::vector<StorePath>& removed) const;
  Result<std::optional<ManifestLocation>> claim(const Manifest& manifest, const Buffer& bytes, const StorePath& path,
                                                NamingScheme scheme) const;

  ObjectStorePtr store_;
  StorePath base_;
};

}  // namespace tamber
