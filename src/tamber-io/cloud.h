// Tables in the cloud: from a URL and options, as users and the environment give them, to a store.
#pragma once

#include "platform/store/cloud.h"
#include "platform/store/url.h"
#include "tamber-io/object_store.h"

namespace tamber {

// `place` is a URL without its path. May ask services where the bucket lies. No lock is held meanwhile.
struct CloudStore {
  std::string_view scheme;
  Result<ObjectStorePtr> (*connect)(const Url& place, const StoreOptions& options);
};
std::span<const CloudStore> cloud_stores();

// The settings of one family of stores, which all have the family's name in front. Options may leave it out and are
// read without regard to case. Where they say nothing, the environment counts, by the full names alone: a stray TOKEN
// must not go to anybody. Values may be secrets, and appear in no error.
class CloudSettings {
 public:
  // `prefix` is "aws_".
  CloudSettings(const StoreOptions& options, std::string prefix) : options_(options), prefix_(std::move(prefix)) {}

  // By the name behind the prefix; `others` are names that mean the same.
  std::optional<std::string> get(std::string_view name, std::initializer_list<std::string_view> others = {}) const;
  // Only what the options say, or only the environment.
  std::optional<std::string> given(std::string_view name, std::initializer_list<std::string_view> others = {}) const;
  std::optional<std::string> from_environment(std::string_view name,
                                              std::initializer_list<std::string_view> others = {}) const;
  // "1", "true", "on", "yes" and "y".
  Result<bool> flag(std::string_view name) const;

  // How to speak HTTP, and how often to try again.
  Result<CloudOptions> connection() const;

 private:
  const StoreOptions& options_;
  std::string prefix_;
};

// What the URL names, a bucket or a container; an error when it names none.
Result<std::string> bucket_of(const Url& place);

// The URL of a service as a setting names it, without "/" at its end.
Result<std::string> endpoint_of(std::string url, bool allow_http);

Result<ObjectStorePtr> connect_s3(const Url& place, const StoreOptions& options);
Result<ObjectStorePtr> connect_s3_with_referee(const Url& place, const StoreOptions& options);
Result<ObjectStorePtr> connect_azure(const Url& place, const StoreOptions& options);
Result<ObjectStorePtr> connect_google(const Url& place, const StoreOptions& options);

}  // namespace tamber
