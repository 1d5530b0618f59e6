// Object store interface: a StoreClient for each backend (local files, memory, S3, Azure, Google Cloud Storage).
//
// All calls block, return early on cancellation (platform/runtime/stop.h), and may be made from any thread. A client
// retries requests that failed on the network by itself.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/arrow/buffer.h"
#include "platform/base/error.h"
#include "platform/store/reader.h"

namespace tamber::platform {

// The subject of all these errors is the object's path. A missing object is kObjectNotFound (platform/base/error.h).
inline constexpr ErrorKind kStoreError{"StoreError", "Object {subject}: {message}", ErrorDomain::Store};
// A transient failure (throttled, timed out, connection lost) that outlasted the client's own retries. All other kinds
// are permanent.
inline constexpr ErrorKind kStoreBusy{"StoreBusy", "Object {subject}: {message}", ErrorDomain::Store};
inline constexpr ErrorKind kObjectExists{"ObjectExists", "Object {subject} already exists: {message}",
                                         ErrorDomain::Store};
inline constexpr ErrorKind kPreconditionFailed{
    "PreconditionFailed", "A precondition for object {subject} does not hold: {message}", ErrorDomain::Store};
inline constexpr ErrorKind kPermissionDenied{"PermissionDenied", "Access to object {subject} was denied: {message}",
                                             ErrorDomain::Store};
inline constexpr ErrorKind kUnauthenticated{
    "Unauthenticated", "Credentials for object {subject} are missing or invalid: {message}", ErrorDomain::Store};
inline constexpr ErrorKind kInvalidPath{"InvalidPath", "Invalid path '{subject}': {message}", ErrorDomain::Store};
inline constexpr ErrorKind kStoreUnsupported{"StoreCannot", "Object {subject}: this store cannot do that: {message}",
                                             ErrorDomain::Store};

// Capabilities of a store. Readers, writers and listings decide by these, never by the kind of store.
struct StoreTraits {
  bool remote = true;                       // every call is a request over a network
  bool lists_in_order = true;               // list() returns paths in lexicographic order
  bool equal_parts = false;                 // all parts of an upload must have one size
  bool unreliable_conditional_put = false;  // conditional puts may be ignored: some servers do that
  size_t at_once = 64;                      // limit of concurrent requests
  uint64_t block_size = 65536;              // reads with a smaller gap are coalesced into one

  // Whether this is the local file system, which has directories, locks and modification times.
  bool on_disk() const { return !remote && !lists_in_order; }
};

struct ObjectInfo {
  StorePath path;
  uint64_t size = 0;
  std::chrono::system_clock::time_point modified;
  // Changes whenever the object does. The same text from every call, without quotes. Empty if the store has no ETags,
  // like the file system.
  std::string etag;
};

// Direct children of a directory.
struct DirectoryNames {
  std::vector<std::string> directories;
  std::vector<std::string> objects;
};

// Fail is an atomic create-if-absent (conditional put): of several concurrent writers, exactly one succeeds.
enum class IfExists { Replace, Fail };

// Multipart upload. The object becomes visible with finish(). Destroying the upload before that aborts it and leaves
// nothing behind.
class Upload {
 public:
  virtual ~Upload() = default;

  // Uploads part `index`, whose first byte is byte `offset` of the object. Parts may be sent in any order, by several
  // threads, and again after a failure.
  virtual Result<> put_part(size_t index, uint64_t offset, const Buffer& bytes) = 0;

  // Call it when all parts are uploaded. Returns the ETag.
  virtual Result<std::string> finish() = 0;
};

// An open directory. Writes go to it even if another one has taken its name. They are durable when this is released.
class DirectoryHandle {
 public:
  virtual ~DirectoryHandle() = default;

  // Like StoreClient::put, never replacing. kObjectNotFound once the directory is removed.
  virtual Result<std::string> put_new(std::string_view name, const Buffer& bytes) = 0;
};

class StoreClient {
 public:
  // Called for each object; return false to end the listing.
  using Visit = std::function<bool(const ObjectInfo&)>;

  virtual ~StoreClient() = default;

  virtual StoreTraits traits() const = 0;

  virtual Result<ObjectInfo> head(const StorePath& path) = 0;
  virtual Result<Buffer> get(const StorePath& path) = 0;
  // Fills `into` with the bytes from `offset` on: all of it, or an error.
  virtual Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) = 0;
  // A reader for objects that are local or in memory, and so need no requests. Null from remote stores.
  virtual Result<ReaderPtr> open(const StorePath&, uint64_t /*block_size*/) { return nullptr; }

  // Returns the ETag.
  virtual Result<std::string> put(const StorePath& path, const Buffer& bytes,
                                  IfExists if_exists = IfExists::Replace) = 0;
  virtual Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) = 0;

  virtual Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists = IfExists::Replace) = 0;
  virtual Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists = IfExists::Replace) = 0;

  virtual Result<> remove(const StorePath& path) = 0;
  // Bulk delete, with as few requests as the store allows. Missing objects are ignored.
  virtual Result<> remove_all(std::span<const StorePath> paths) {
    for (const StorePath& path : paths)
      if (auto removed = remove(path); !removed && !removed.error().is(kObjectNotFound)) return removed;
    return {};
  }
  // Recursive. Refuses to remove the root.
  virtual Result<> remove_directory(const StorePath& path) = 0;
  // Aborts unfinished multipart uploads below the directory that were started before `begun_before`, such as those of a
  // killed process, and frees their space.
  virtual Result<> abort_uploads(const StorePath& /*directory*/,
                                 std::chrono::system_clock::time_point /*begun_before*/) {
    return {};
  }

  // Creates a directory and its missing parents (mkdir -p) where the store has real directories. Objects don't need it.
  // Also finishes interrupted removals of directories in it.
  virtual Result<> make_directory(const StorePath&) { return {}; }
  // Opens a directory. kObjectNotFound if it is missing; null from stores without real directories. With
  // `remove_if_unused`, releasing the handle removes the directory and its parent if they are empty, unless something
  // was put.
  virtual Result<std::unique_ptr<DirectoryHandle>> open_directory(const StorePath&, bool /*remove_if_unused*/ = false) {
    return nullptr;
  }

  // Lists all objects below the directory, recursively; none if it does not exist. A store that lists in order starts
  // after the path text `after`. The local store also reports temporary files, whose names begin with ".tmp": writes in
  // progress, and leftovers of a crash.
  virtual Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) = 0;
  virtual Result<DirectoryNames> list_directory(const StorePath& directory) = 0;
};

// The local file system, from its root. Writes survive a power failure: the file is synced (fsync), renamed into place,
// and then the directories that gained an entry are synced. With `durable` = false, for scratch files, nothing is
// synced.
std::shared_ptr<StoreClient> make_local_store(bool durable = true);

// In-memory store; objects live as long as the client. Lists in the order of path texts.
std::shared_ptr<StoreClient> make_memory_store();

}  // namespace tamber::platform
