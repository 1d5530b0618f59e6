// The handle through which everything reaches stored objects.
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
#include "tamber-io/referee.h"
#include "tamber-io/writer.h"

namespace tamber {

// How a caller wants a store. Equal options share one handle.
struct StoreOptions {
  std::optional<uint64_t> block_size;
  std::map<std::string, std::string> storage_options;  // as users give them: texts by key

  // What only C++ programs can give. Two options are equal when they share these objects.
  //
  // A store of the caller's own: every location is a URL whose path names an object in it, whatever the rest says.
  std::shared_ptr<StoreClient> client = nullptr;
  // Decides between writers of a version where the store's create-only puts can't.
  std::shared_ptr<VersionReferee> referee = nullptr;
  // Put around the client that was given or made, to count or delay requests for example.
  std::shared_ptr<const std::function<std::shared_ptr<StoreClient>(std::shared_ptr<StoreClient>)>> wrap = nullptr;
  // Comes before all other sources of credentials.
  std::shared_ptr<const AwsCredentials> aws_credentials = nullptr;
  // So long before they expire, credentials of other sources are renewed.
  std::chrono::nanoseconds aws_refresh_offset = std::chrono::seconds(60);

  auto operator<=>(const StoreOptions&) const = default;

  // A number among the storage options, whose keys are compared without regard to case.
  uint64_t number(std::string_view key, uint64_t otherwise) const;
};

// A store's client with the settings that readers and writers go by. Immutable; shared by everything that works on one
// location. All calls may wait, and may be made from any thread.
class ObjectStore {
 public:
  explicit ObjectStore(std::shared_ptr<StoreClient> client, const StoreOptions& options = {},
                       std::shared_ptr<VersionReferee> referee = nullptr);

  // The local file system. scratch() is the same without syncing, for files that need not survive.
  static std::shared_ptr<const ObjectStore> local();
  static std::shared_ptr<const ObjectStore> scratch();
  // A new, empty store each time.
  static std::shared_ptr<const ObjectStore> memory();

  // The client's, as the options and TAMBER_IO_THREADS change them.
  const StoreTraits& traits() const { return traits_; }
  // Who decides between writers of a version; null where the store itself does.
  VersionReferee* referee() const { return referee_.get(); }
  // Where calls that read from here wait for each other, when there are many. One that stalls holds up no other store.
  WorkQueue& calls() const { return calls_; }
  // The largest single read.
  static uint64_t max_read_size();

  // For what needs the store itself: create-only puts, renames that never replace.
  StoreClient& client() const { return *client_; }

  // `size`, when it is known, may save a request. A missing object is kNotFound.
  Result<ReaderPtr> open(const StorePath& path, std::optional<uint64_t> size = {}) const;
  Result<Buffer> read(const StorePath& path) const;

  ObjectWriter create(const StorePath& path) const;
  Result<WrittenObject> put(const StorePath& path, const Buffer& bytes) const;

  Result<bool> exists(const StorePath& path) const;
  Result<uint64_t> size(const StorePath& path) const;
  Result<> remove(const StorePath& path) const { return client_->remove(path); }
  Result<> remove_all(std::span<const StorePath> paths) const { return client_->remove_all(paths); }
  Result<> copy(const StorePath& from, const StorePath& to) const { return client_->copy(from, to); }
  // With everything below it. On the local file system a missing directory is kNotFound.
  Result<> remove_directory(const StorePath& path) const;

  // Every object below the directory, at any depth, once each; a listing that breaks off is taken up again. False from
  // `visit` ends it. See StoreClient::list for names that begin with ".tmp".
  Result<> list(const StorePath& directory, const StoreClient::Visit& visit) const;
  // Names of sub-directories, then of objects; none when the directory does not exist.
  Result<std::vector<std::string>> read_directory(const StorePath& directory) const;

 private:
  std::shared_ptr<StoreClient> client_;
  std::shared_ptr<VersionReferee> referee_;
  StoreTraits traits_;
  size_t download_retries_;        // for each read that breaks off…
  std::chrono::seconds patience_;  // …until so much time has passed
  mutable WorkQueue calls_;
};

using ObjectStorePtr = std::shared_ptr<const ObjectStore>;

// Whether an error says that an object is missing, whoever raised it.
bool is_not_found(const Error& error);

}  // namespace tamber
