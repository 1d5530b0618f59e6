// Cloud stores (S3, Azure Blob Storage, Google Cloud Storage): connects to one by URL, options and environment
// variables.
#pragma once

#include "platform/store/cloud.h"
#include "platform/store/url.h"
#include "tamber-io/object_store.h"

namespace tamber {

// How to connect to the stores of one URL scheme. `place` is the URL without its path. May send requests, for example
// to find a bucket's region, so it is called without a lock.
struct CloudStore {
  std::string_view scheme;
  Result<ObjectStorePtr> (*connect)(const Url& place, const StoreOptions& options);
};
std::span<const CloudStore> cloud_stores();

// Settings of one provider, whose names have a prefix such as "aws_". The options come first: case-insensitive, with or
// without the prefix. Then the environment: only with the prefix, so that an unrelated variable such as TOKEN is never
// sent. Values may be secrets and appear in no error.
class CloudSettings {
 public:
  // `prefix` is "aws_".
  CloudSettings(const StoreOptions& options, std::string prefix) : options_(options), prefix_(std::move(prefix)) {}

  // `name` is without the prefix; `others` are aliases.
  std::optional<std::string> get(std::string_view name, std::initializer_list<std::string_view> others = {}) const;
  // Only from the options, or only from the environment.
  std::optional<std::string> given(std::string_view name, std::initializer_list<std::string_view> others = {}) const;
  std::optional<std::string> from_environment(std::string_view name,
                                              std::initializer_list<std::string_view> others = {}) const;
  // "1", "true", "on", "yes" and "y". `others` count only among the options.
  Result<bool> flag(std::string_view name, std::initializer_list<std::string_view> others = {}) const;

  // Settings for HTTP and for retries.
  Result<CloudOptions> connection() const;

 private:
  const StoreOptions& options_;
  std::string prefix_;
};

// The bucket or container of a URL; fails if there is none.
Result<std::string> bucket_of(const Url& place);

// Checks the URL of a service from the settings and removes "/" from its end.
Result<std::string> endpoint_of(std::string url, bool allow_http);

Result<ObjectStorePtr> connect_s3(const Url& place, const StoreOptions& options);
Result<ObjectStorePtr> connect_s3_with_manifest_store(const Url& place, const StoreOptions& options);
Result<ObjectStorePtr> connect_azure(const Url& place, const StoreOptions& options);
Result<ObjectStorePtr> connect_google(const Url& place, const StoreOptions& options);

}  // namespace tamber
