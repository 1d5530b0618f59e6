#include "tamber-io/registry.h"

#include <fmt/format.h>

#include "platform/base/environment.h"
#include "platform/store/url.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

std::string with_home(std::string_view name) {
  auto home = environment("HOME");
  if (!home || !(name == "~" || name.starts_with("~/"))) return std::string(name);
  return std::string(*home) + std::string(name.substr(1));
}

// What a cloud store's URL names, part by part.
StorePath path_of_text(std::string_view text) {
  StorePath path;
  while (!text.empty()) {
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
  // A single letter is a drive.
  bool local = !url || url->scheme.size() == 1;
  std::string scheme = local ? "file" : url->scheme;
  StorePath path;
  if (local) {
    path = TRY(path_of_file(with_home(location)));
  } else if (scheme == "file" || scheme == "file-object-store") {
    if (!url->host.empty() && url->host != "localhost")
      return fail(kInvalidInput,
                  fmt::format("Invalid table location: '{}': a file URL names no other machine", location));
    path = TRY(path_of_file("/" + percent_decode(url->path)));
  } else if (scheme == "memory") {
    path = path_of_text(url->host + url->path);
  } else {
    // Cloud stores join here, each with its client.
    return fail(kInvalidInput, fmt::format("No object store provider found for scheme: '{}'\nValid schemes: file, "
                                           "file-object-store, memory",
                                           scheme));
  }

  std::lock_guard lock(mutex_);
  auto cached = stores_.find({scheme, options});
  auto store = cached == stores_.end() ? nullptr : cached->second.lock();
  if (!store) {
    std::erase_if(stores_, [](const auto& entry) { return entry.second.expired(); });
    store = std::make_shared<const ObjectStore>(scheme == "memory" ? memory_ : make_local_store(), options);
    stores_[{scheme, options}] = store;
  }
  return StoreLocation{std::move(store), std::move(path)};
}

}  // namespace tamber
