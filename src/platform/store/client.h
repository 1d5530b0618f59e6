// What every place that keeps objects can do: local files, memory, and later the cloud stores.
//
// All calls block, end early when the work is to stop (platform/runtime/stop.h), and may be made from any thread. A
// client repeats requests that its network lost by itself.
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

// The subject names the object.
inline constexpr ErrorKind kStoreError{"StoreError", "Object {subject}: {message}", ErrorDomain::Store};
// Refused for now, or broken off, and still so after the client's own attempts. All other failures are for good.
inline constexpr ErrorKind kStoreBusy{"StoreBusy", "Object {subject}: {message}", ErrorDomain::Store};
inline constexpr ErrorKind kObjectNotFound{"ObjectNotFound", "Object {subject} was not found: {message}",
                                           ErrorDomain::Store};
inline constexpr ErrorKind kObjectExists{"ObjectExists", "Object {subject} already exists: {message}",
                                         ErrorDomain::Store};
inline constexpr ErrorKind kPreconditionFailed{
    "PreconditionFailed", "A precondition for object {subject} does not hold: {message}", ErrorDomain::Store};
inline constexpr ErrorKind kPermissionDenied{"PermissionDenied", "Access to object {subject} was denied: {message}",
                                             ErrorDomain::Store};
inline constexpr ErrorKind kUnauthenticated{
    "Unauthenticated", "Credentials for object {subject} are missing or invalid: {message}", ErrorDomain::Store};
inline constexpr ErrorKind kInvalidPath{"InvalidPath", "Invalid path '{subject}': {message}", ErrorDomain::Store};
inline constexpr ErrorKind kStoreCannot{"StoreCannot", "Object {subject}: this store cannot do that: {message}",
                                        ErrorDomain::Store};

// What a store is like. Readers, writers and listings go by this, and never by where its objects lie.
struct StoreTraits {
  bool remote = true;                 // every call is a request over a network
  bool lists_in_order = true;         // of the path texts
  bool equal_parts = false;           // all parts of an upload must have one size
  bool unproven_create_only = false;  // some servers of this kind replace objects although they are told IfExists::Fail
  size_t at_once = 64;                // so many requests
  uint64_t block_size = 65536;        // reads closer together than this are better one read
};

struct ObjectInfo {
  StorePath path;
  uint64_t size = 0;
  std::chrono::system_clock::time_point modified;
  // Changes with the object. One text from every call, without quotes; empty when the store has none, as files.
  std::string etag;
};

// Names in one directory, without those below.
struct DirectoryNames {
  std::vector<std::string> directories;
  std::vector<std::string> objects;
};

// What to do about an object that is there already. The answer is atomic: of several writers that say Fail, one wins.
enum class IfExists { Replace, Fail };

// An object on its way into the store, in parts. Nobody sees it before finish(); dropped without that, nothing remains.
class Upload {
 public:
  virtual ~Upload() = default;

  // Part `index`, which begins at `offset`. Parts may be sent in any order, by several threads, and again after a
  // failure.
  virtual Result<> put_part(size_t index, uint64_t offset, const Buffer& bytes) = 0;

  // When all parts are there. Returns the e-tag.
  virtual Result<std::string> finish() = 0;
};

// A directory as it is: what is put here never reaches another one that took its name meanwhile.
class HeldDirectory {
 public:
  virtual ~HeldDirectory() = default;

  // Like StoreClient::put, never replacing. kObjectNotFound once the directory is removed.
  virtual Result<std::string> put_new(std::string_view name, const Buffer& bytes) = 0;
};

class StoreClient {
 public:
  // Called for each object; false ends the listing.
  using Visit = std::function<bool(const ObjectInfo&)>;

  virtual ~StoreClient() = default;

  virtual StoreTraits traits() const = 0;

  virtual Result<ObjectInfo> head(const StorePath& path) = 0;
  virtual Result<Buffer> get(const StorePath& path) = 0;
  // Fills `into` with the bytes from `offset` on: all of it, or an error.
  virtual Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) = 0;
  // An object that can be read without requests, because it is a file or in memory. Null from remote stores.
  virtual Result<ReaderPtr> open(const StorePath&, uint64_t /*block_size*/) { return nullptr; }

  // Returns the e-tag.
  virtual Result<std::string> put(const StorePath& path, const Buffer& bytes,
                                  IfExists if_exists = IfExists::Replace) = 0;
  virtual Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) = 0;

  virtual Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists = IfExists::Replace) = 0;
  virtual Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists = IfExists::Replace) = 0;

  virtual Result<> remove(const StorePath& path) = 0;
  // Many objects, with as few requests as the store allows. Those that are missing are no failure.
  virtual Result<> remove_all(std::span<const StorePath> paths) {
    for (const StorePath& path : paths)
      if (auto removed = remove(path); !removed && !removed.error().is(kObjectNotFound)) return removed;
    return {};
  }
  // With everything below it. Never the root.
  virtual Result<> remove_directory(const StorePath& path) = 0;
  // Frees the parts of uploads below the directory that were begun before then, and that nobody finished since their
  // process was killed.
  virtual Result<> end_uploads(const StorePath& /*directory*/, std::chrono::system_clock::time_point /*begun_before*/) {
    return {};
  }

  // Makes a directory where the store has such a thing, with those above it. Objects need none. Also frees the space of
  // directories in it whose removal was broken off.
  virtual Result<> make_directory(const StorePath&) { return {}; }
  // kObjectNotFound when it isn't there. Null where directories are but parts of names. One held on trial is removed
  // when it is let go, with that above it, if it is still empty and nothing was put.
  virtual Result<std::unique_ptr<HeldDirectory>> hold(const StorePath&, bool /*on_trial*/ = false) { return nullptr; }

  // All objects below the directory, at any depth; none when it does not exist. A store that lists in order begins
  // behind the path text `after`. The local store also reports what is being written or was left by a crash, under
  // names that begin with ".tmp".
  virtual Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) = 0;
  virtual Result<DirectoryNames> list_directory(const StorePath& directory) = 0;
};

// The local file system, from its root. An object that was put, finished, copied or renamed survives a power cut:
// its bytes are synced before it gets its name, and then the directories that gained an entry. Without `durable`, for
// scratch files, nothing is synced.
std::shared_ptr<StoreClient> make_local_store(bool durable = true);

// Objects in memory, as long as the client lives. Lists in the order of path texts.
std::shared_ptr<StoreClient> make_memory_store();

}  // namespace tamber::platform
