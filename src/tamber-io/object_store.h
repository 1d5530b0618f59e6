// ObjectStore: the handle for all I/O on stored objects.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/runtime/work_queue.h"
#include "platform/store/aws_credential.h"
#include "platform/store/client.h"
#include "tamber-io/external_manifest_store.h"
#include "tamber-io/writer.h"

namespace tamber {

// Options of a store. Equal options share one handle.
struct StoreOptions {
  std::optional<uint64_t> block_size = {};
  std::map<std::string, std::string> storage_options = {};  // as users give them: texts by key

  // Only for C++ programs. Options are equal if they share these objects.
  //
  // A custom store. Every location is a URL whose path names an object in it; scheme and host are ignored.
  std::shared_ptr<StoreClient> client = nullptr;
  // Decides between concurrent writers of a version if the store has no conditional puts.
  std::shared_ptr<ExternalManifestStore> manifest_store = nullptr;
  // Decorator for the client, to count or delay requests for example.
  std::shared_ptr<const std::function<std::shared_ptr<StoreClient>(std::shared_ptr<StoreClient>)>> wrap = nullptr;
  // Takes precedence over all other sources of credentials.
  std::shared_ptr<const AwsCredentials> aws_credentials = nullptr;
  // How long before they expire credentials of other sources are refreshed.
  std::chrono::nanoseconds aws_refresh_offset = std::chrono::seconds(60);

  auto operator<=>(const StoreOptions&) const = default;

  // A numeric storage option. Keys are case-insensitive.
  uint64_t number(std::string_view key, uint64_t otherwise) const;
};

// Handle to a store, with the settings for reading and writing. Immutable, thread-safe, and shared by everything that
// works on one location. All calls may block. A missing object is kNotFound.
class ObjectStore {
 public:
  explicit ObjectStore(std::shared_ptr<StoreClient> client, const StoreOptions& options = {},
                       std::shared_ptr<ExternalManifestStore> manifest_store = nullptr);

  // The local file system. scratch() is the same without syncing, for files that need not survive.
  static std::shared_ptr<const ObjectStore> local();
  static std::shared_ptr<const ObjectStore> scratch();
  // A new, empty store each time.
  static std::shared_ptr<const ObjectStore> memory();

  // The client's traits, adjusted by the options and TAMBER_IO_THREADS.
  const StoreTraits& traits() const { return traits_; }
  // Decides between concurrent writers of a version; null if the store does that itself, by conditional puts.
  ExternalManifestStore* manifest_store() const { return manifest_store_.get(); }
  // Queue that limits how many API calls read from this store at once. Each store has its own, so a stalled one does
  // not block others.
  WorkQueue& calls() const { return calls_; }
  // The largest single read.
  static uint64_t max_read_size();

  // For operations that only the client has: conditional puts, renames that never replace.
  StoreClient& client() const { return *client_; }

  // `size`, when it is known, may save a request. Remote objects of up to `whole` bytes are fetched at once.
  Result<ReaderPtr> open(const StorePath& path, std::optional<uint64_t> size = {}, uint64_t whole = 0) const;
  Result<Buffer> read(const StorePath& path) const;

  ObjectWriter create(const StorePath& path) const;
  Result<WrittenObject> put(const StorePath& path, const Buffer& bytes) const;

  Result<bool> exists(const StorePath& path) const;
  Result<uint64_t> size(const StorePath& path) const;
  Result<> remove(const StorePath& path) const { return client_->remove(path); }
  Result<> remove_all(std::span<const StorePath> paths) const { return client_->remove_all(paths); }
  Result<> copy(const StorePath& from, const StorePath& to) const { return client_->copy(from, to); }
  // Recursive. On the local file system a missing directory is kNotFound.
  Result<> remove_directory(const StorePath& path) const;

  // Lists every object below the directory, recursively, once each; resumes a listing that was interrupted. Return
  // false from `visit` to end it. See StoreClient::list for names that begin with ".tmp".
  Result<> list(const StorePath& directory, const StoreClient::Visit& visit) const;
  // Names of sub-directories, then of objects; none when the directory does not exist.
  Result<std::vector<std::string>> read_directory(const StorePath& directory) const;

 private:
  std::shared_ptr<StoreClient> client_;
  std::shared_ptr<ExternalManifestStore> manifest_store_;
  StoreTraits traits_;
  size_t download_retries_;             // for each interrupted read…
  std::chrono::seconds retry_timeout_;  // …until so much time has passed
  mutable WorkQueue calls_;
};

using ObjectStorePtr = std::shared_ptr<const ObjectStore>;

}  // namespace tamber
