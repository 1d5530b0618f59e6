#include "tamber-table/versions.h"

#include <fmt/format.h>

#include <charconv>
#include <map>
#include <set>

#include "platform/base/log.h"
#include "platform/base/random.h"
#include "platform/runtime/concurrent.h"
#include "platform/runtime/stop.h"
#include "tamber-table/paths.h"

namespace tamber {
namespace {

constexpr std::string_view kSuffix = ".manifest";

// The size of a listing's page. If a migration to the other naming scheme was interrupted, the folder has names of
// both; a page shows that.
constexpr size_t kPage = 1000;

// With an external manifest store: how long a writer has to give its manifest the final name, before readers do it.
// Some servers remove an object before they replace it, so of two copies at the same time the second could destroy the
// first.
constexpr std::chrono::seconds kWritersTime{2};

ManifestLocation location_of(const ObjectInfo& info, ManifestName name) {
  return {name.version, info.path, info.size, name.scheme, info.etag};
}

// "N.manifest-RANDOM": a manifest that is not published yet, or only in the external manifest store.
StorePath staged_path(const StorePath& path) {
  return path.parent().child(std::string(path.name()) + "-" + make_uuid_text());
}

// Whether the request may have succeeded, or may still succeed later.
bool is_lost_answer(const Error& error) { return error.is(kStoreBusy) || error.is(kTimedOut) || error.is(kCancelled); }

NamingScheme other(NamingScheme scheme) { return scheme == NamingScheme::V1 ? NamingScheme::V2 : NamingScheme::V1; }

// The lock of a table in memory, shared by all its users.
std::shared_ptr<TableLock> lock_of(const StoreClient& store, const StorePath& table) {
  static std::mutex mutex;
  static auto* locks = new std::map<std::pair<const StoreClient*, StorePath>, std::weak_ptr<TableLock>>;
  std::lock_guard guard(mutex);
  std::erase_if(*locks, [](auto& one) { return one.second.expired(); });
  auto& known = (*locks)[{&store, table}];
  auto lock = known.lock();
  if (!lock) known = lock = std::make_shared<TableLock>();
  return lock;
}

// Shared lock on a table in memory.
class SharedInMemory final : public DirectoryHandle {
 public:
  SharedInMemory(ObjectStorePtr store, const StorePath& base)
      : store_(std::move(store)), folder_(versions_folder(base)), lock_(lock_of(store_->client(), base)) {
    std::lock_guard gate(lock_->gate);
    table_ = std::shared_lock(lock_->table);
  }

  Result<std::string> put_new(std::string_view name, const Buffer& bytes) override {
    return store_->client().put(folder_.child(name), bytes, IfExists::Fail);
  }

 private:
  const ObjectStorePtr store_;
  const StorePath folder_;
  const std::shared_ptr<TableLock> lock_;
  std::shared_lock<std::shared_mutex> table_;
};

}  // namespace

ExclusiveVersions::ExclusiveVersions(ObjectStorePtr store, std::shared_ptr<TableLock> lock)
    : store_(std::move(store)), lock_(std::move(lock)) {
  std::lock_guard gate(lock_->gate);
  table_ = std::unique_lock(lock_->table);
}

Result<> ExclusiveVersions::remove(const StorePath& manifest) const {
  return folder_ ? folder_->remove(manifest.name()) : store_->remove(manifest);
}

std::unexpected<Error> unknown_outcome(uint64_t version, const Error& why) {
  return fail(kUnknownOutcome,
              fmt::format("It is not known whether version {} has this change: look before you repeat it. {}", version,
                          why.display()));
}

StorePath manifest_path(const StorePath& base, uint64_t version, NamingScheme scheme) {
  if (is_detached(version)) return versions_folder(base).child(fmt::format("d{}{}", version, kSuffix));
  if (scheme == NamingScheme::V1) return versions_folder(base).child(fmt::format("{}{}", version, kSuffix));
  return versions_folder(base).child(fmt::format("{:020}{}", ~version, kSuffix));
}

std::optional<ManifestName> parse_manifest_name(std::string_view name) {
  if (!name.ends_with(kSuffix)) return std::nullopt;
  std::string_view digits = name.substr(0, name.size() - kSuffix.size());
  uint64_t number = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
  // "007.manifest" is no version: find() would not find it by its number.
  if (digits.size() != 20 && digits.size() > 1 && digits[0] == '0') return std::nullopt;
  // V1 names have fewer than 20 digits, since versions are below 2^63.
  ManifestName parsed =
      digits.size() == 20 ? ManifestName{~number, NamingScheme::V2} : ManifestName{number, NamingScheme::V1};
  if (is_detached(parsed.version)) return std::nullopt;
  return parsed;
}

// Reads size and etag of a manifest.
Result<ManifestLocation> Versions::look_up(ManifestName name) const {
  return location_of(TRY(store_->client().head(manifest_path(base_, name.version, name.scheme))), name);
}

Result<ManifestLocation> Versions::latest() const {
  if (auto* manifest_store = store_->manifest_store())
    if (auto entry = TRY(manifest_store->latest(base_.text()))) return complete(*std::move(entry));
  return latest_in_store();
}

std::optional<int64_t> Versions::last_change() const {
  // Only needed on local disks: their listings are not sorted, so all names have to be read.
  if (!store_->traits().on_disk()) return std::nullopt;
  return platform::last_change(versions_folder(base_));
}

bool Versions::is_still_newest(const ManifestLocation& version) const {
  if (!version.newest_at || version.newest_at != last_change()) return false;
  // File times are coarse: the next version may have been published within the same tick.
  auto following = next(version);
  return !following && following.error().is(kNotFound);
}

Result<ManifestLocation> Versions::latest_in_store() const {
  StorePath folder = versions_folder(base_);
  auto changed = last_change();
  std::optional<ManifestLocation> latest;
  if (store_->traits().lists_in_order) {
    size_t seen = 0;
    bool mixed = false;
    TRY(store_->list(folder, [&](const ObjectInfo& info) {
      auto name = parse_manifest_name(info.path.name());
      mixed |= name && latest && name->scheme != latest->scheme;
      if (name && (!latest || name->version > latest->version)) latest = location_of(info, *name);
      return ++seen % kPage != 0 || !latest || latest->scheme == NamingScheme::V1;  // the first V2 name is the newest
    }));
    if (mixed)
      log_warning(log_target::kVersions,
                  "Found V1 Manifest in a V2 directory. Use `migrate_manifest_paths_v2` to migrate the directory.");
  } else {
    // Only look up the newest: each look-up is a system call. Retry, since it may be removed in between.
    for (int tries = 3; !latest && tries; --tries) {
      std::optional<ManifestName> newest;
      for (auto& text : TRY(store_->read_directory(folder)))
        if (auto name = parse_manifest_name(text); name && (!newest || name->version > newest->version)) newest = name;
      if (!newest) break;
      auto location = look_up(*newest);
      if (location)
        latest = *std::move(location);
      else if (!location.error().is(kNotFound))
        return std::unexpected(std::move(location).error());
    }
  }
  if (!latest) return fail(kNotFound, folder.text());
  latest->newest_at = changed;
  return *std::move(latest);
}

Result<bool> Versions::exist() const {
  if (auto* manifest_store = store_->manifest_store())
    while (auto entry = TRY(manifest_store->latest(base_.text()))) {
      auto location = complete(*entry);
      if (!location && !location.error().is(kNotFound)) return std::unexpected(std::move(location).error());
      if (location && TRY(store_->exists(location->path))) return true;
      log_debug(log_target::kManifestStore, "version {} of {} has no manifest any more and is forgotten",
                entry->version, base_.text());
      TRY(manifest_store->remove(base_.text(), *entry));
    }
  auto latest = latest_in_store();
  if (!latest && !latest.error().is(kNotFound)) return std::unexpected(std::move(latest).error());
  return latest.has_value();
}

Result<ManifestLocation> Versions::find(uint64_t version, NamingScheme scheme) const {
  auto* manifest_store = store_->manifest_store();
  if (!manifest_store) return find_in_store(version, scheme);
  if (auto entry = TRY(manifest_store->find(base_.text(), version))) return complete(*std::move(entry));
  // Published by a writer without the manifest store: add it there, unless it would hide a newer one.
  auto location = TRY(find_in_store(version, scheme));
  auto newest = latest();
  if (newest ? newest->version > version : !newest.error().is(kNotFound)) return location;
  auto told = manifest_store->insert(base_.text(), {version, location.path, location.size, location.etag});
  if (!told)
    log_warning(log_target::kManifestStore, "could not update external manifest store during load, with error: {}",
                told.error().display());
  return location;
}

Result<ManifestLocation> Versions::next(const ManifestLocation& version) const {
  if (store_->manifest_store()) return find(version.version + 1, version.scheme);
  return look_up({version.version + 1, version.scheme});
}

Result<ManifestLocation> Versions::find_in_store(uint64_t version, NamingScheme scheme) const {
  // The table may have been migrated to the other naming scheme.
  for (NamingScheme naming : {scheme, other(scheme)}) {
    auto location = look_up({version, naming});
    if (location || !location.error().is(kNotFound)) return location;
  }
  return fail(kNotFound, fmt::format("version {} in {}", version, versions_folder(base_).text()));
}

Result<std::vector<ManifestLocation>> Versions::list(uint64_t first) const {
  StorePath folder = versions_folder(base_);
  auto changed = last_change();
  std::vector<ManifestLocation> versions;
  // latest() completes a half-published version, which no listing has yet.
  if (store_->manifest_store())
    if (auto newest = latest(); !newest && !newest.error().is(kNotFound))
      return std::unexpected(std::move(newest).error());
  if (store_->traits().lists_in_order) {
    size_t seen = 0;
    TRY(store_->list(folder, [&](const ObjectInfo& info) {
      auto name = parse_manifest_name(info.path.name());
      if (name && name->version >= first) versions.push_back(location_of(info, *name));
      return ++seen % kPage != 0 || !name || name->scheme == NamingScheme::V1 || name->version >= first;
    }));
  } else {
    for (auto& text : TRY(store_->read_directory(folder))) {
      auto name = parse_manifest_name(text);
      if (!name || name->version < first) continue;
      auto location = look_up(*name);
      if (location)
        versions.push_back(*std::move(location));
      else if (!location.error().is(kNotFound))  // else it was cleaned up this moment
        return std::unexpected(std::move(location).error());
    }
  }
  std::ranges::sort(versions, {}, &ManifestLocation::version);
  if (!versions.empty()) versions.back().newest_at = changed;
  return versions;
}

Result<std::shared_ptr<DirectoryHandle>> Versions::lock_shared(WhenStalled stalled) const {
  struct Held {
    std::unique_ptr<DirectoryHandle> folder;
    std::optional<FolderLock> lock;
  };
  StorePath path = versions_folder(base_);
  auto folder = TRY(store_->client().open_directory(path));
  if (!folder && store_->traits().remote) return nullptr;
  if (!folder) return std::make_shared<SharedInMemory>(store_, base_);
  auto lock = FolderLock::lock_shared(path);
  if (!lock && (stalled == WhenStalled::Fail || !lock.error().is(kTimedOut)))
    return std::unexpected(std::move(lock).error());
  auto held = std::make_shared<Held>(std::move(folder));
  if (lock) held->lock = *std::move(lock);
  return std::shared_ptr<DirectoryHandle>(held, held->folder.get());
}

Result<std::optional<ExclusiveVersions>> Versions::lock_exclusive(std::chrono::milliseconds patience) const {
  auto folder = TRY(store_->client().open_directory(versions_folder(base_)));
  if (!folder && store_->traits().remote) return std::nullopt;
  if (!folder) return ExclusiveVersions(store_, lock_of(store_->client(), base_));
  auto lock = TRY(FolderLock::lock_exclusive(versions_folder(base_), patience));
  if (!lock) return std::nullopt;
  return ExclusiveVersions(*std::move(lock));
}

Result<std::shared_ptr<DirectoryHandle>> Versions::create_folder() const {
  TRY(store_->client().make_directory(versions_folder(base_)));
  return TRY(store_->client().open_directory(versions_folder(base_), true));
}

Result<std::optional<ManifestLocation>> Versions::publish(Manifest& manifest, const std::vector<IndexMetadata>& indices,
                                                          NamingScheme scheme, DirectoryHandle* folder) const {
  Buffer bytes = TRY(encode_manifest(manifest, indices));
  StorePath path = manifest_path(base_, manifest.version, scheme);
  if (store_->manifest_store()) return claim(manifest, bytes, path, scheme);
  // A writer with the other naming scheme may have published this version.
  if (!store_->traits().remote && !is_detached(manifest.version) &&
      TRY(store_->exists(manifest_path(base_, manifest.version, other(scheme)))))
    return std::nullopt;
  auto etag = folder ? folder->put_new(path.name(), bytes) : store_->client().put(path, bytes, IfExists::Fail);
  if (etag) {
    auto newest_at = is_detached(manifest.version) ? std::nullopt : last_change();
    return ManifestLocation{manifest.version, path, bytes.size(), scheme, *std::move(etag), newest_at};
  }
  if (etag.error().is(kObjectExists) || etag.error().is(kPreconditionFailed)) return std::nullopt;
  if (store_->traits().remote && is_lost_answer(etag.error())) return unknown_outcome(manifest.version, etag.error());
  return std::unexpected(std::move(etag).error());
}

// Publishes through the external manifest store: the version exists as soon as it has an entry there. Other processes
// may complete the remaining steps.
Result<std::optional<ManifestLocation>> Versions::claim(const Manifest& manifest, const Buffer& bytes,
                                                        const StorePath& path, NamingScheme scheme) const {
  ExternalManifestStore& manifest_store = *store_->manifest_store();
  VersionEntry entry{manifest.version, staged_path(path), bytes.size(), {}};
  entry.etag = TRY(store_->client().put(entry.path, bytes));
  auto began = platform::BootClock::now();
  auto claimed = manifest_store.insert(base_.text(), entry);
  if (!claimed || !*claimed) {
    // The answer may have been lost, or a retry may have found the entry of its first try.
    auto answer = manifest_store.find(base_.text(), entry.version);
    if (!answer) return unknown_outcome(entry.version, answer.error());
    auto stored_entry = *std::move(answer);
    if (!stored_entry && !claimed && is_lost_answer(claimed.error()))  // it may still arrive: the file stays
      return unknown_outcome(entry.version, claimed.error());
    if (!stored_entry && !claimed) return std::unexpected(std::move(claimed).error());
    if (!stored_entry || stored_entry->path != entry.path) {
      (void)store_->remove(entry.path);
      return std::nullopt;
    }
  }
  auto completed = complete(entry, began);
  if (completed) return *std::move(completed);
  if (completed.error().is(kNotFound)) {
    // The table was dropped, and the manifest with it. Remove the entry, or the table's name could not be used again.
    TRY(manifest_store.remove(base_.text(), entry));
    return std::unexpected(std::move(completed).error());
  }
  log_warning(log_target::kManifestStore, "version {} of {} is published, but its manifest has no final name yet: {}",
              entry.version, base_.text(), completed.error().display());
  return ManifestLocation{entry.version, path, entry.size, scheme, {}};
}

// Waits until the manifest of an entry has its final name, or moves it there: the writer, who claimed the version at
// `claimed`, at once, and others only if the writer doesn't. Fails with kNotFound if the table was dropped.
Result<ManifestLocation> Versions::complete(VersionEntry entry,
                                            std::optional<platform::BootClock::time_point> claimed) const {
  // Check the path: write access to the manifest store must not allow reading or moving other objects.
  NamingScheme scheme = NamingScheme::V2;
  auto is_named = [&](NamingScheme naming) {
    scheme = naming;
    std::string_view name = entry.path.name();
    StorePath final_path = manifest_path(base_, entry.version, naming);
    return entry.path.parent() == final_path.parent() && name.starts_with(final_path.name()) &&
           (name.size() == final_path.name().size() || name[final_path.name().size()] == '-');
  };
  if (!is_named(NamingScheme::V2) && !is_named(NamingScheme::V1))
    return fail(kCorruptFile, entry.path.text(),
                fmt::format("this can't be the manifest of version {} of {}", entry.version, base_.text()));
  auto location = [&](const VersionEntry& one) {
    return ManifestLocation{one.version, one.path, one.size, scheme, one.etag};
  };
  StorePath staged = std::exchange(entry.path, manifest_path(base_, entry.version, scheme));
  if (staged == entry.path) return location(entry);

  using Clock = platform::BootClock;  // readers go on while the writer's machine sleeps
  // Readers that wait for the same version should not all begin at once.
  auto begin = claimed ? *claimed : Clock::now() + kWritersTime + std::chrono::milliseconds(random_below(1000));
  while (true) {
    Result<> moved;
    if (Clock::now() >= begin) {
      moved = move_manifest(staged, entry);
      // Afterwards readers may be copying the staged file. Then cleanup removes it.
      if (moved && claimed && Clock::now() < *claimed + kWritersTime / 2)
        if (auto removed = store_->remove(staged); !removed && !removed.error().is(kNotFound))
          log_warning(log_target::kManifestStore, "could not remove {}: {}", staged.text(), removed.error().display());
      if (moved) return location(entry);
    }
    // In this order, since the staged file is removed last.
    bool there = TRY(store_->exists(staged));
    auto now = TRY(store_->manifest_store()->find(base_.text(), entry.version));
    if (now && now->path == entry.path) return location(*now);
    if (!there || !now || now->path != staged) return fail(kNotFound, entry.path.text());
    if (!moved && !moved.error().is(kNotFound)) return std::unexpected(std::move(moved).error());
    TRY(platform::pause(std::chrono::milliseconds(20)));
  }
}

// Copies a staged manifest to the final name, which `entry` has, and updates the entry.
Result<> Versions::move_manifest(const StorePath& staged, VersionEntry& entry) const {
  TRY(store_->copy(staged, entry.path));
  // The etag of the copy can differ.
  auto info = TRY(store_->client().head(entry.path));
  entry.size = info.size;
  entry.etag = info.etag;
  auto replaced = store_->manifest_store()->replace(base_.text(), entry);
  // If the table was dropped meanwhile, its entry is gone, but drop() may have missed the copy.
  if (!replaced && !TRY(store_->manifest_store()->find(base_.text(), entry.version)))
    TRY(withdraw({.version = entry.version, .path = entry.path, .etag = entry.etag}));
  return replaced;
}

Result<> Versions::withdraw(const ManifestLocation& version) const {
  auto is_other = [&](const std::string& etag) { return !version.etag.empty() && etag != version.etag; };
  if (auto* manifest_store = store_->manifest_store())
    if (auto entry = TRY(manifest_store->find(base_.text(), version.version))) {
      if (is_other(entry->etag)) return {};
      TRY(manifest_store->remove(base_.text(), *entry));
    }
  // The table may have been dropped, and replaced by a new one that has this version too.
  auto there = store_->client().head(version.path);
  if (there && is_other(there->etag)) return {};
  auto removed = there ? store_->remove(version.path) : Result<>(std::unexpected(there.error()));
  return !removed && removed.error().is(kNotFound) ? Result<>() : removed;
}

Result<> Versions::drop() const {
  auto* manifest_store = store_->manifest_store();
  if (manifest_store)  // the blob table has entries of its own
    for (const StorePath& table : {base_, blobs_folder(base_)}) TRY(manifest_store->remove_all(table.text()));
  if (!store_->traits().remote) {
    // On disk the folder is moved away first, so writers can't interfere.
    std::optional<ExclusiveVersions> alone;
    if (!store_->traits().on_disk()) alone = TRY(lock_exclusive({}));
    return store_->remove_directory(base_);
  }
  // List first, then remove: once the versions are gone, a new table may be created in the same place.
  std::vector<StorePath> versions, files;
  TRY(store_->list(base_, [&](const ObjectInfo& object) {
    (object.path.parent() == versions_folder(base_) ? versions : files).push_back(object.path);
    return true;
  }));
  TRY(store_->remove_all(versions));
  // Tags that were made since. From now on, who makes one sees that its version is gone.
  TRY(store_->list(tags_folder(base_), [&](const ObjectInfo& tag) { return files.push_back(tag.path), true; }));
  TRY(store_->remove_all(files));
  TRY(platform::pause(kQuickCommit));
  if (!TRY(exist())) return {};
  return TRY(belong_to_new_table(files)) ? Result<>() : drop();
}

// After a drop: whether the versions that exist now are those of a new table. It has version 1, and needs none of the
// removed files.
Result<bool> Versions::belong_to_new_table(const std::vector<StorePath>& removed) const {
  FileNames gone;
  for (const StorePath& path : removed) gone.insert(referenced_name(base_, path));
  auto versions = TRY(list());
  if (versions.empty() || versions[0].version != 1) return false;
  for (const ManifestLocation& location : versions) {
    auto file = read_manifest(*store_, location.path, location.size);
    if (!file && file.error().is(kNotFound)) return false;
    auto version = TRY(std::move(file));
    FileNames names;
    add_files(version.manifest, version.indices, names);
    if (auto blobs = version.manifest.blob_dataset_version)
      names.insert(manifest_path(blobs_folder({}), *blobs, NamingScheme::V2).text());
    if (std::ranges::any_of(names, [&](const std::string& name) { return gone.contains(name); })) return false;
  }
  return true;
}

}  // namespace tamber
