#include "tamber/dataset/dataset.h"

#include <fmt/format.h>

#include "platform/runtime/concurrent.h"
#include "tamber-table/paths.h"
#include "tamber-table/reuse.h"
#include "tamber-table/transaction.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

Result<Dataset> Dataset::open(std::string uri, const OpenOptions& options) {
  auto place = TRY(Place::find(std::move(uri), options));
  if (options.version) return load(place, TRY(place->versions.find(*options.version)));
  return load_latest(place);
}

Result<Dataset> Dataset::load_latest(const std::shared_ptr<const Place>& place) {
  // Others may publish a newer version and clean up the one that was found.
  std::optional<uint64_t> missing;
  while (true) {
    auto location = place->versions.latest();
    if (!location && location.error().is(kNotFound))
      return fail(kDatasetNotFound, place->base.text(), location.error().display());
    if (!location) return std::unexpected(std::move(location).error());
    auto newest = load(place, *location);
    if (newest || !newest.error().is(kDatasetNotFound) || missing == location->version) return newest;
    missing = location->version;
  }
}

Result<std::shared_ptr<const Dataset::Place>> Dataset::Place::find(std::string uri, const OpenOptions& options) {
  SessionPtr session = options.session ? options.session : std::make_shared<Session>();
  auto [store, base, cache] = TRY(session->stores->resolve(uri, options.store));
  return std::make_shared<const Place>(std::move(uri), std::move(base), std::move(store), std::move(session),
                                       std::move(cache));
}

std::shared_ptr<const Dataset::Place> Dataset::Place::blobs() const {
  return std::make_shared<const Place>(fmt::format("{}/{}", uri, kBlobsFolder), blobs_folder(base), store, session,
                                       cache.with_prefix(kBlobsFolder));
}

// Only the version that was loaded last is cached for each table, because manifests grow with every add.
constexpr std::string_view kLastMet = "version";

void forget_replaced(const Dataset& old, const Dataset& now) {
  const Cache& cache = now.cache();
  cache.clear(old.cache_key());
  const std::vector<Fragment>& fragments = *now.manifest()->fragments;
  auto next = fragments.begin();
  for (const Fragment& before : *old.manifest()->fragments) {
    while (next != fragments.end() && next->id < before.id) ++next;
    bool still_exists = next != fragments.end() && next->id == before.id;
    if (still_exists && *next == before) continue;
    auto is_neighbour = [&](const Fragment& one) { return one.id / kJoinedFragments == before.id / kJoinedFragments; };
    if ((next == fragments.end() || !is_neighbour(*next)) && (next == fragments.begin() || !is_neighbour(next[-1])))
      cache.clear(joined_key(before.id));
    for (const DataFile& file : before.files)
      if (!still_exists || !std::ranges::count(next->files, file.path, &DataFile::path))
        cache.clear(data_file_path(now.base(), file.path).text());
    if (before.deletion_file && !(still_exists && next->deletion_file == before.deletion_file))
      cache.clear(deletions_key(before));
  }
  for (const IndexMetadata& index : *old.indices())
    if (!std::ranges::count(*now.indices(), index.uuid, &IndexMetadata::uuid)) cache.clear(to_text(index.uuid));
}

void forget_if_damaged(const Dataset& dataset, const Error& error) {
  if (error.is(kCorruptFile) && dataset.store()->traits().remote)
    dataset.cache().clear(data_folder(dataset.base()).text());
}

Dataset::Dataset(std::shared_ptr<const Place> place, Record record)
    : Dataset(std::move(place), std::make_shared<const Record>(std::move(record))) {
  auto last = cache().get<Record>(kLastMet);
  cache().put(kLastMet, record_);
  if (last && last->manifest->version < version()) forget_replaced(Dataset(place_, std::move(last)), *this);
}

Result<std::optional<Dataset>> Dataset::blobs() const {
  auto version = manifest()->blob_dataset_version;
  if (!version) return std::nullopt;
  auto side = place_->blobs();
  return TRY(load(side, TRY(side->versions.find(*version))));
}

Result<const FileFormat*> Dataset::file_format() const {
  return find_format(TRY(manifest()->data_format.file_version()));
}

Dataset Dataset::with_schema(SchemaPtr schema) const {
  auto manifest = std::make_shared<Manifest>(*this->manifest());
  manifest->schema = std::move(schema);
  Dataset dataset = *this;
  dataset.record_ = std::make_shared<const Record>(Record{std::move(manifest), indices(), location()});
  return dataset;
}

Dataset Dataset::for_queries() const {
  Dataset dataset = *this;
  dataset.for_queries_ = true;
  if (!store()->traits().remote) return dataset;
  uint64_t left = cache().store().capacity() / kShareOfFiles;
  dataset.fits_into_cache_ = std::ranges::all_of(*manifest()->fragments, [&](const Fragment& fragment) {
    return std::ranges::all_of(fragment.files, [&](const DataFile& file) {
      uint64_t bytes = file.size.get().value_or(UINT64_MAX);
      return bytes <= left && (left -= bytes, true);
    });
  });
  return dataset;
}

Result<Dataset> Dataset::load(std::shared_ptr<const Place> place, const ManifestLocation& location) {
  if (auto known = place->cache.get<Record>(kLastMet)) {
    Dataset dataset(place, std::move(known));
    auto same = dataset.lies_at(location);
    if (same && *same) return dataset;
  }
  auto file = read_manifest(*place->store, location.path, location.size);
  if (!file) {
    if (!file.error().is(kNotFound)) return std::unexpected(std::move(file).error());
    return fail(kDatasetNotFound, location.path.text(), file.error().display());
  }
  TRY(file->manifest.check_readable());
  remap_fragment_bitmaps(*place->store, place->base, file->indices);
  return Dataset(std::move(place),
                 Record{std::make_shared<const Manifest>(std::move(file->manifest)),
                        std::make_shared<const std::vector<IndexMetadata>>(std::move(file->indices)), location});
}

std::string Dataset::cache_key() const {
  return fmt::format("{}/{}/{}", version(), manifest()->transaction_file.value_or(""), manifest()->timestamp);
}

Result<bool> Dataset::lies_at(const ManifestLocation& location) const {
  if (location.version != version()) return false;
  if (!location.etag.empty() && location.etag == this->location().etag) return true;
  // The ETag may differ because the object was copied, and local files have none. Compare the contents.
  auto found = TRY(read_manifest_summary(*store(), location.path, location.size));
  return found.transaction_file == manifest()->transaction_file.value_or("") &&
         found.timestamp == manifest()->timestamp;
}

Result<> Dataset::check_not_dropped() const {
  auto known = place_->versions.find(version(), location().scheme);
  Result<bool> same = known ? lies_at(*known) : Result<bool>(std::unexpected(known.error()));
  if (!same && same.error().is(kNotFound)) {
    // The version may have been cleaned up.
    auto latest = place_->versions.latest();
    if (!latest && !latest.error().is(kNotFound)) return std::unexpected(std::move(latest).error());
    same = latest && latest->version >= version();
  }
  if (TRY(std::move(same))) return {};
  return fail(kDatasetNotFound, base().text(), "the table was dropped");
}

Result<Dataset> Dataset::checkout(uint64_t version) const {
  if (version == this->version()) return *this;
  return load(place_, TRY(place_->versions.find(version, location().scheme)));
}

bool Dataset::is_still_newest() const {
  if (!place_->versions.is_still_newest(location())) return false;
  // Within one tick of the file system's clock, another table may have taken this one's place.
  auto same = lies_at({.version = version(), .path = location().path, .size = location().size});
  return same && *same;
}

Result<Dataset> Dataset::latest() const {
  if (is_still_newest()) return *this;
  auto location = TRY(place_->versions.latest());
  auto same = lies_at(location);
  if (same && *same) return Dataset(place_, Record{manifest(), indices(), location});
  auto newest = load(place_, location);
  // Unless others cleaned it up meanwhile.
  return newest || !newest.error().is(kDatasetNotFound) ? newest : load_latest(place_);
}

Result<uint64_t> Dataset::latest_version() const {
  if (is_still_newest()) return version();
  return TRY(place_->versions.latest()).version;
}

Result<std::vector<VersionInfo>> Dataset::versions() const {
  auto locations = TRY(place_->versions.list());
  auto infos =
      TRY(load_all(locations.size(), store()->traits().at_once, [&](size_t i) -> Result<std::optional<VersionInfo>> {
        auto& location = locations[i];
        auto summary = read_manifest_summary(*store(), location.path, location.size);
        if (summary)
          return VersionInfo{location.version, std::chrono::sys_time(std::chrono::nanoseconds(summary->timestamp))};
        if (summary.error().is(kNotFound)) return std::nullopt;  // cleaned up just now
        return std::unexpected(std::move(summary).error());
      }));
  std::vector<VersionInfo> versions;
  for (auto& info : infos)
    if (info) versions.push_back(*info);
  return versions;
}

std::vector<FileFragment> Dataset::fragments() const {
  std::vector<FileFragment> fragments;
  fragments.reserve(manifest()->fragments->size());
  for (size_t i = 0; i < manifest()->fragments->size(); ++i) fragments.emplace_back(*this, manifest()->fragments, i);
  return fragments;
}

std::optional<FileFragment> Dataset::fragment(uint64_t id) const {
  auto& fragments = *manifest()->fragments;
  auto found = std::ranges::lower_bound(fragments, id, {}, &Fragment::id);
  // Sorted by id, unless another program wrote them in a different order.
  if (found == fragments.end() || found->id != id) found = std::ranges::find(fragments, id, &Fragment::id);
  if (found == fragments.end()) return std::nullopt;
  return FileFragment(*this, manifest()->fragments, found - fragments.begin());
}

Result<uint64_t> Dataset::count_rows() const {
  uint64_t sum = 0;
  std::vector<FileFragment> unknown;
  for (auto& fragment : fragments()) {
    if (auto rows = fragment.recorded_rows())
      sum += *rows;
    else
      unknown.push_back(fragment);
  }
  for (uint64_t rows : TRY(load_all(unknown.size(), 16, [&](size_t i) { return unknown[i].count_rows(); })))
    sum += rows;
  return sum;
}

Result<std::shared_ptr<const Transaction>> Dataset::transaction() const { return transaction_of(*place_, location()); }

Result<std::shared_ptr<const Transaction>> Dataset::transaction_of(const Place& place,
                                                                   const ManifestLocation& location) {
  auto read = [&]() -> Result<Transaction> {
    auto summary = TRY(read_manifest_summary(*place.store, location.path, location.size));
    if (summary.transaction_file.empty())
      return fail(kInternal, fmt::format("Dataset version {} does not have a transaction file", location.version));
    return read_transaction(*place.store, place.base, summary.transaction_file);
  };
  if (location.etag.empty()) return std::make_shared<const Transaction>(TRY(read()));
  return place.cache.get_or_load<Transaction>(location.etag, read);
}

size_t memory_size(const Dataset::Record& record) {
  return sizeof record + memory_size(*record.manifest) + memory_size(*record.indices);
}

}  // namespace tamber
