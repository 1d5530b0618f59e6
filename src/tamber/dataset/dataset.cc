#include "tamber/dataset/dataset.h"

#include <fmt/format.h>

#include "tamber-table/transaction.h"
#include "platform/runtime/concurrent.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

Result<Dataset> Dataset::open(std::string uri, const OpenOptions& options) {
  auto place = TRY(Place::find(std::move(uri), options));
  auto location = options.version ? place->versions.find(*options.version) : place->versions.latest();
  if (!location) {
    if (options.version || !is_not_found(location.error())) return std::unexpected(std::move(location).error());
    return fail(kDatasetNotFound, place->base.text(), location.error().display());
  }
  return load(place, *location);
}

Result<std::shared_ptr<const Dataset::Place>> Dataset::Place::find(std::string uri, const OpenOptions& options) {
  SessionPtr session = options.session ? options.session : std::make_shared<Session>();
  auto [store, base] = TRY(session->stores->resolve(uri, options.store));
  Cache cache = session->metadata.with_prefix(uri);
  return std::make_shared<const Place>(std::move(uri), std::move(base), std::move(store), std::move(session),
                                       std::move(cache));
}

Result<Dataset> Dataset::load(std::shared_ptr<const Place> place, const ManifestLocation& location) {
  std::string key = location.cache_key();
  ManifestPtr manifest = key.empty() ? nullptr : place->cache.get<Manifest>(key);
  if (manifest) return Dataset(std::move(place), std::move(manifest), location);

  auto file = read_manifest(*place->store, location.path, location.size);
  if (!file) {
    if (!is_not_found(file.error())) return std::unexpected(std::move(file).error());
    return fail(kDatasetNotFound, location.path.text(), file.error().display());
  }
  TRY(file->manifest.check_readable());
  Dataset dataset(std::move(place), std::make_shared<const Manifest>(std::move(file->manifest)), location);
  dataset.remember(file->indices ? std::make_shared<const std::vector<IndexMetadata>>(*std::move(file->indices))
                                 : nullptr);
  return dataset;
}

void Dataset::remember(IndexList indices) const {
  std::string key = location_->cache_key();
  if (key.empty()) return;
  cache().put<Manifest>(key, manifest_);
  if (indices) session()->indices.put<std::vector<IndexMetadata>>(fmt::format("{}:{}", base().text(), key), indices);
}

Result<Dataset> Dataset::checkout(uint64_t version) const {
  if (version == this->version()) return *this;
  return load(place_, TRY(place_->versions.find(version, location_->scheme)));
}

Result<Dataset> Dataset::latest() const {
  auto location = TRY(place_->versions.latest());
  if (location.version == version() && location.etag == location_->etag && !location.etag.empty()) return *this;
  return load(place_, location);
}

Result<uint64_t> Dataset::latest_version() const { return TRY(place_->versions.latest()).version; }

Result<std::vector<VersionInfo>> Dataset::versions() const {
  auto locations = TRY(place_->versions.list());
  auto infos =
      TRY(load_all(locations.size(), store()->traits().at_once, [&](size_t i) -> Result<std::optional<VersionInfo>> {
        auto& location = locations[i];
        auto summary = read_manifest_summary(*store(), location.path, location.size);
        if (summary)
          return VersionInfo{location.version, std::chrono::sys_time(std::chrono::nanoseconds(summary->timestamp))};
        if (is_not_found(summary.error())) return std::nullopt;  // cleaned up this moment
        return std::unexpected(std::move(summary).error());
      }));
  std::vector<VersionInfo> versions;
  for (auto& info : infos)
    if (info) versions.push_back(*info);
  return versions;
}

std::vector<FileFragment> Dataset::fragments() const {
  std::vector<FileFragment> fragments;
  fragments.reserve(manifest_->fragments->size());
  for (size_t i = 0; i < manifest_->fragments->size(); ++i) fragments.emplace_back(*this, i);
  return fragments;
}

std::optional<FileFragment> Dataset::fragment(uint64_t id) const {
  auto& fragments = *manifest_->fragments;
  auto found = std::ranges::lower_bound(fragments, id, {}, &Fragment::id);
  // They are in the order of their ids, unless another writer left them in disorder.
  if (found == fragments.end() || found->id != id) found = std::ranges::find(fragments, id, &Fragment::id);
  if (found == fragments.end()) return std::nullopt;
  return FileFragment(*this, found - fragments.begin());
}

Result<uint64_t> Dataset::count_rows() const {
  uint64_t sum = 0;
  std::vector<FileFragment> unknown;
  for (auto& fragment : fragments()) {
    auto rows = manifest_->writer_version ? fragment.record().live_rows() : std::nullopt;
    if (rows)
      sum += *rows;
    else
      unknown.push_back(fragment);
  }
  for (uint64_t rows : TRY(load_all(unknown.size(), 16, [&](size_t i) { return unknown[i].count_rows(); })))
    sum += rows;
  return sum;
}

Result<IndexList> Dataset::indices() const {
  std::string key = location_->cache_key();
  if (!key.empty())
    if (auto found = session()->indices.get<std::vector<IndexMetadata>>(fmt::format("{}:{}", base().text(), key)))
      return found;
  auto indices =
      std::make_shared<const std::vector<IndexMetadata>>(TRY(read_indices(*store(), location_->path, *manifest_)));
  remember(indices);
  return indices;
}

Result<std::shared_ptr<const Transaction>> Dataset::transaction() const { return transaction_of(*place_, *location_); }

Result<std::shared_ptr<const Transaction>> Dataset::transaction_of(const Place& place,
                                                                   const ManifestLocation& location) {
  auto read = [&]() -> Result<Transaction> {
    auto summary = TRY(read_manifest_summary(*place.store, location.path, location.size));
    if (summary.transaction_file.empty())
      return fail(kInternalError, fmt::format("Dataset version {} does not have a transaction file", location.version));
    return read_transaction(*place.store, place.base, summary.transaction_file);
  };
  std::string key = location.cache_key();
  if (key.empty()) return std::make_shared<const Transaction>(TRY(read()));
  return place.cache.get_or_load<Transaction>(key, read);
}

}  // namespace tamber
