/*
 * Turns a location into a store, a path in it and a part of the cache. resolve() first derives
 * `place`, the text that identifies the store, then looks it up together with the options, and
 * makes a store only if no living one is found. The registry holds its stores weakly, so they last
 * as long as their users, while the client for memory is its own. The mutex guards the map, but is
 * released while a cloud store connects.
 */
#include "tamber-io/registry.h"

#include <fmt/format.h>

#include "platform/base/environment.h"
#include "platform/store/url.h"
#include "tamber-core/error.h"
#include "tamber-io/cloud.h"

namespace tamber {
namespace {

// Only the user's own home is known: "~/a" is expanded, "~other/a" stays as it is, and so does
// everything if HOME is not set.
std::string with_home(std::string_view name) {
  auto home = environment("HOME");
  if (!home || !(name == "~" || name.starts_with("~/"))) return std::string(name);
  return std::string(*home) + std::string(name.substr(1));
}

// The path of a cloud store's URL, by components, which are not decoded.
StorePath path_of_text(std::string_view text) {
  StorePath path;
  while (!text.empty()) {
    // Without a slash this is the last character, which then belongs to the part. "a//b" gives
    // "a", an empty part, which is skipped, and "b".
    auto slash = std::min(text.find('/'), text.size() - 1);
    auto part = text.substr(0, text[slash] == '/' ? slash : slash + 1);
    if (!part.empty()) path = path.child(part);
    text.remove_prefix(slash + 1);
  }
  return path;
}

}  // namespace

Result<StoreLocation> ObjectStoreRegistry::resolve(std::string_view location, const StoreOptions& options) {
  auto url = Url::parse(location);
  // A single letter is a drive, not a scheme.
  bool local = !url || url->scheme.size() == 1;
  std::string place = local ? "file" : url->scheme;  // identifies the store
  StorePath path;
  const CloudStore* cloud = nullptr;
  if (options.manifest_store && place == "s3+ddb")
    return fail(kInvalidInput, "`s3+ddb://` scheme and custom commit handler are mutually exclusive");
  if (options.client) {
    // The caller's client decides where requests go, so scheme and host don't matter. The client
    // tells stores apart as a part of the options.
    path = path_of_text(local ? location : url->path);
    place.clear();
  } else if (local) {
    path = TRY(path_of_file(with_home(location)));
  } else if (place == "file" || place == "file-object-store") {
    if (!url->host.empty() && url->host != "localhost")
      return fail(kInvalidInput, fmt::format("Invalid table location: '{}': a file URL names no other machine",
                                             without_secrets(location)));
    path = TRY(path_of_file("/" + percent_decode(url->path)));
  } else if (place == "memory") {
    path = path_of_text(url->host + url->path);
  } else {
    auto cloud_store = std::ranges::find(cloud_stores(), place, &CloudStore::scheme);
    if (cloud_store == cloud_stores().end()) {
      std::string schemes = "file, file-object-store, memory";
      for (const CloudStore& store : cloud_stores()) schemes += fmt::format(", {}", store.scheme);
      return fail(kInvalidInput,
                  fmt::format("No object store provider found for scheme: '{}'\nValid schemes: {}", place, schemes));
    }
    cloud = &*cloud_store;
    // Taking the path out of the URL leaves what names the store, so two tables in one bucket get
    // the same `place` and share a store.
    path = path_of_text(std::exchange(url->path, {}));
    place = url->text();
  }

  std::unique_lock lock(mutex_);
  // Call it only with the lock held. It returns null for a store that is not known or that nobody
  // uses any more.
  auto existing_store = [&] {
    auto found = stores_.find({place, options});
    return found == stores_.end() ? nullptr : found->second.store.lock();
  };
  auto store = existing_store();
  if (!store && cloud) {
    // connect() may send requests, so release the lock. If several threads connect at once, the first one's store wins.
    lock.unlock();
    auto connected = TRY(cloud->connect(*url, options));
    lock.lock();
    store = existing_store();
    if (!store) store = std::move(connected);
  } else if (!store) {
    // A new store for memory gets the same client as the one before, so objects survive when the
    // last handle to a store goes away.
    auto client = options.client ? options.client : place == "memory" ? memory_ : make_local_store();
    store = std::make_shared<const ObjectStore>(std::move(client), options);
  }
  // This also removes an expired entry under the same key, so a client that comes back after its
  // store has gone gets a new cache name below.
  std::erase_if(stores_, [](const auto& entry) { return entry.second.store.expired(); });
  Known& entry = stores_[{place, options}];
  entry.store = store;
  // Not the client's address, which another one may get later.
  if (entry.cache_name.empty()) entry.cache_name = options.client ? make_uuid_text() : place;
  // Local files are the same for all connections of the process.
  Cache cache = place == "file" || place == "file-object-store" ? Cache::of_process().with_prefix("file")
                                                                : cache_.with_prefix(entry.cache_name);
  return StoreLocation{std::move(store), path, cache.with_prefix(path.text())};
}

}  // namespace tamber
