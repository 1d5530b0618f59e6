#include "tamber/commit/cleanup.h"

#include <fmt/ranges.h>

#include <charconv>
#include <set>
#include <unordered_set>

#include "platform/base/log.h"
#include "platform/runtime/concurrent.h"
#include "platform/runtime/stop.h"
#include "tamber-table/deletion_file.h"
#include "tamber-table/paths.h"
#include "tamber-table/transaction.h"
#include "tamber/dataset/tags.h"

namespace tamber {
namespace {

using Time = std::chrono::sys_time<std::chrono::nanoseconds>;

// Unreferenced files may belong to a running write until they are this old.
constexpr std::chrono::days kLongestWrite{7};
// Without locks: the time that a writer may need between listing the versions and publishing the next, and a reader
// between finding a version and reading it.
constexpr std::chrono::minutes kLongestCommit{10};

bool is_uuid(std::string_view text) {
  if (text.size() != 36) return false;
  for (size_t i = 0; i < text.size(); ++i) {
    bool dash = i == 8 || i == 13 || i == 18 || i == 23;
    if (dash ? text[i] != '-' : !std::string_view("0123456789abcdef").contains(text[i])) return false;
  }
  return true;
}

Result<Time> cut_off(std::chrono::seconds age) {
  constexpr std::chrono::seconds most = std::chrono::years(250'000), farthest = std::chrono::years(250);
  if (age > most || age < -most) return fail(kCleanup, "the age of old versions is outside the calendar");
  return Time(std::chrono::system_clock::now()) - std::clamp(age, -farthest, farthest);
}

class Cleanup {
 public:
  // `wanted`: only for a blob table, its versions that versions of the main table refer to.
  Cleanup(const Dataset& dataset, const CleanupOptions& options, Time before,
          std::optional<std::set<uint64_t>> wanted = {})
      : dataset_(dataset), store_(*dataset.store()), options_(options), before_(before), wanted_(std::move(wanted)) {}

  Result<RemovalStats> run() {
    TRY(start());
    auto versions = TRY(dataset_.place()->versions.list());
    for (auto& location : TRY(detached())) versions.push_back(std::move(location));
    TRY(look_at(versions));
    if (options_.error_if_tagged_old_versions) TRY(check_tags());
    RemovalStats stats;
    chosen_ = std::move(known_.old);
    choosing_ = false;
    for (std::span<const ManifestLocation> remaining = chosen_; !remaining.empty();) {
      // In batches: writers are blocked meanwhile, and in buckets the manifests are kept in memory for put_back().
      size_t count = 0;
      for (uint64_t bytes = 0; count < std::min<size_t>(remaining.size(), 1000) && bytes < (64 << 20); ++count)
        bytes += remaining[count].size.value_or(0);
      TRY(remove_versions(remaining.first(count), stats));
      remaining = remaining.subspan(count);
    }
    TRY(remove_files(stats));
    if (auto side = TRY(dataset_.blobs())) {
      // A write commits to the blob table first, and then refers to that version in the main table.
      auto alone = dataset_.place()->versions.lock_exclusive(options_.patience);
      if (!alone && alone.error().is(kTimedOut)) return stats;
      if (!alone) return std::unexpected(std::move(alone).error());
      if (*alone) TRY(look_again());
      // Recent versions may belong to such a write: without locks, or if it has waited too long for its lock.
      Time settled = options_.delete_unverified ? started_ : started_ - (*alone ? kLongestCommit : kLongestWrite);
      Cleanup cleanup(*side, options_, std::min(before_, settled), std::move(known_.blobs));
      stats.bytes_removed += TRY(cleanup.run()).bytes_removed;
    }
    return stats;
  }

  Result<VersionCount> count() {
    TRY(start());
    std::vector<ManifestName> versions;
    for (auto& text : TRY(store_.read_directory(versions_folder(dataset_.base()))))
      if (auto name = parse_manifest_name(text); name && name->version <= first_kept_) versions.push_back(*name);
    VersionCount count{.all = versions.size()};
    std::erase_if(versions, [&](ManifestName name) { return is_tagged(name.version); });
    std::ranges::sort(versions, {}, &ManifestName::version);
    for (uint64_t begin = 0, end = versions.size(), next = 0; next < end; next = (begin + end) / 2) {
      auto [version, scheme] = versions[next];
      auto summary = read_manifest_summary(store_, manifest_path(dataset_.base(), version, scheme));
      if (!summary && !summary.error().is(kNotFound)) return std::unexpected(std::move(summary).error());
      if (!summary || is_old(version, summary->timestamp))
        count.old = begin = next + 1;
      else if (Time(std::chrono::nanoseconds(summary->timestamp)) > started_)
        begin = next + 1;  // the clock was ahead then, so those after it may be old
      else
        end = next;
    }
    return count;
  }

 private:
  // What was found in the manifests of some versions.
  struct Survey {
    FileNames needed;    // by versions that are kept
    FileNames released;  // named by versions that are removed
    std::vector<ManifestLocation> old;
    std::set<uint64_t> seen;
    std::set<uint64_t> spared;  // kept only because of their tags
    std::set<uint64_t> blobs;   // versions of the blob table that kept versions refer to
  };

  Result<> start() {
    if (wanted_) return {};
    // A detached version is neither older nor newer than others.
    first_kept_ = is_detached(dataset_.version()) ? TRY(dataset_.latest_version()) : dataset_.version();
    tagged_ = TRY(Tags(dataset_).list());
    return {};
  }

  bool is_tagged(uint64_t version) const {
    return std::ranges::any_of(tagged_, [&](auto& tag) { return tag.second.version == version; });
  }
  // In the blob table, versions that no version of the main table wants. Else detached ones, if the options say so, and
  // those before the first one that is kept.
  bool is_old(uint64_t version, uint64_t timestamp) const {
    bool may_go = wanted_                ? !wanted_->contains(version)
                  : is_detached(version) ? options_.delete_detached && version != dataset_.version()
                                         : version < first_kept_;
    return may_go && Time(std::chrono::nanoseconds(timestamp)) < before_;
  }

  // Detached versions, which Versions::list() leaves out.
  Result<std::vector<ManifestLocation>> detached() const {
    std::vector<ManifestLocation> locations;
    for (auto& name : TRY(store_.read_directory(versions_folder(dataset_.base())))) {
      if (!name.starts_with('d')) continue;
      uint64_t version = 0;
      auto [end, error] = std::from_chars(name.data() + 1, name.data() + name.size(), version);
      if (is_detached(version) && std::string_view(end) == ".manifest")
        locations.push_back({.version = version, .path = versions_folder(dataset_.base()).child(name)});
    }
    return locations;
  }

  Result<> look_at(const std::vector<ManifestLocation>& versions) {
    size_t width = std::min(store_.traits().at_once, versions.size());
    auto parts = TRY(load_all(width, width, [&](size_t i) {
      size_t begin = versions.size() * i / width, end = versions.size() * (i + 1) / width;
      return look_at(std::span(versions).subspan(begin, end - begin));
    }));
    for (Survey& part : parts) {
      known_.needed.merge(part.needed);
      known_.released.merge(part.released);
      std::ranges::move(part.old, std::back_inserter(known_.old));
      known_.seen.merge(part.seen);
      known_.spared.merge(part.spared);
      known_.blobs.merge(part.blobs);
    }
    return {};
  }

  Result<Survey> look_at(std::span<const ManifestLocation> versions) const {
    Survey survey;
    StoredFragments last;
    bool last_goes = false;
    for (const ManifestLocation& location : versions) {
      auto version = read_manifest(store_, location.path, location.size, &last);
      bool old = version && is_old(location.version, version->manifest.timestamp);
      bool goes = old && choosing_ && !is_tagged(location.version);
      if (goes != std::exchange(last_goes, goes)) {
        // Read it again in full: fragments that it shares with the last one were left out, and are in the other set.
        last = {};
        version = read_manifest(store_, location.path, location.size, &last);
      }
      if (!version && version.error().is(kNotFound)) continue;  // removed by another cleanup
      if (!version) return std::unexpected(std::move(version).error());
      // Unknown features may refer to files that this library doesn't know.
      TRY(version->manifest.check_readable());
      TRY(version->manifest.check_writable());
      add_files(version->manifest, version->indices, goes ? survey.released : survey.needed);
      survey.seen.insert(location.version);
      if (old && !goes) survey.spared.insert(location.version);
      if (goes)
        survey.old.push_back(location);
      else if (auto blobs = version->manifest.blob_dataset_version)
        survey.blobs.insert(*blobs);
    }
    return survey;
  }

  Result<> check_tags() const {
    std::vector<std::string> tags;
    for (auto& [name, tag] : tagged_)
      if (known_.spared.contains(tag.version)) tags.push_back(fmt::format("{:?}: {}", name, tag.version));
    if (tags.empty()) return {};
    return fail(kCleanup, fmt::format("{} tagged version(s) have been marked for cleanup. Either set "
                                      "`error_if_tagged_old_versions=false` or delete the following tag(s) to enable "
                                      "cleanup: {{{}}}",
                                      tags.size(), fmt::join(tags, ", ")));
  }

  // Surveys versions that were published meanwhile, and `others`.
  Result<> look_again(std::vector<ManifestLocation> others = {}) {
    for (ManifestLocation& location : TRY(dataset_.place()->versions.list(first_kept_)))
      if (!known_.seen.contains(location.version)) others.push_back(std::move(location));
    for (ManifestLocation& location : TRY(detached()))
      if (!known_.seen.contains(location.version)) others.push_back(std::move(location));
    return look_at(others);
  }

  // Removes manifests before any other file, so that after a crash all remaining versions are complete. Files that are
  // left over then are removed by a later cleanup.
  Result<> remove_versions(std::span<const ManifestLocation> versions, RemovalStats& stats) {
    // While this is held, nobody restores or tags a version, or publishes one with a number that becomes free.
    auto alone = TRY(dataset_.place()->versions.lock_exclusive(options_.patience));
    // Others detect changes by the folder's modification time, which has ticks of up to 10 ms. So keep a distance to
    // the last change.
    if (alone) TRY(pause(std::chrono::milliseconds(20) - alone->unchanged_for()));
    TRY(dataset_.check_not_dropped());
    tagged_ = TRY(Tags(dataset_).list());
    std::vector<ManifestLocation> old, others;
    for (const ManifestLocation& location : versions) (is_tagged(location.version) ? others : old).push_back(location);
    TRY(look_again(std::move(others)));

    std::vector<Buffer> manifests;
    if (alone) {
      TRY(load_all(old.size(), store_.traits().at_once, [&](size_t i) -> Result<bool> {
        TRY(removed(alone->remove(old[i].path)));
        return true;
      }));
    } else {
      manifests = TRY(load_all(old.size(), store_.traits().at_once, [&](size_t i) -> Result<Buffer> {
        auto manifest = store_.read(old[i].path);
        return !manifest && manifest.error().is(kNotFound) ? Buffer() : std::move(manifest);
      }));
      TRY(store_.remove_all(paths_of(old)));
    }
    for (const ManifestLocation& location : old) stats.bytes_removed += location.size.value_or(0);
    stats.old_versions += old.size();
    return alone ? alone->sync() : put_back(old, manifests, stats);
  }

  // Without locks, others may have tagged a version while it was removed, or begun to restore it. Both first write the
  // tag or transaction, and then check that the version exists. So such versions are put back before their files are
  // removed. If that can't be found out, all are put back.
  Result<> put_back(const std::vector<ManifestLocation>& removed, const std::vector<Buffer>& manifests,
                    RemovalStats& stats) {
    auto tags = Tags(dataset_).list();
    if (tags) tagged_ = *tags;
    auto restored = versions_in_restores();
    std::vector<ManifestLocation> back;
    for (size_t i = 0; i < removed.size(); ++i) {
      bool wanted = !tags || !restored || is_tagged(removed[i].version) || restored->contains(removed[i].version);
      if (manifests[i].empty() || !wanted) continue;
      TRY(store_.put(removed[i].path, manifests[i]));
      stats.bytes_removed -= removed[i].size.value_or(0);
      --stats.old_versions;
      back.push_back(removed[i]);
    }
    TRY(std::move(tags));
    TRY(std::move(restored));
    return look_at(back);
  }

  // Versions in Restore transactions that are not committed: they are running, or were aborted.
  Result<std::set<uint64_t>> versions_in_restores() const {
    std::vector<std::string> running = TRY(store_.read_directory(transactions_folder(dataset_.base())));
    std::erase_if(running, [&](auto& name) {
      std::string key = transaction_path({}, name).text();
      return known_.needed.contains(key) || known_.released.contains(key);
    });
    auto versions = TRY(load_all(running.size(), store_.traits().at_once, [&](size_t i) -> Result<uint64_t> {
      auto transaction = read_transaction(store_, dataset_.base(), running[i]);
      if (!transaction &&
          (transaction.error().is(kStoreBusy) || transaction.error().kind().domain == ErrorDomain::System))
        return std::unexpected(std::move(transaction).error());
      auto* restore = transaction ? std::get_if<op::Restore>(&transaction->operation) : nullptr;
      return restore ? restore->version : 0;
    }));
    return std::set(versions.begin(), versions.end());
  }

  Result<> remove_files(RemovalStats& stats) {
    const StorePath& base = dataset_.base();
    const StorePath folders[] = {versions_folder(base),     data_folder(base),    deletions_folder(base),
                                 transactions_folder(base), indices_folder(base), tags_folder(base)};
    auto settled = Time(std::chrono::system_clock::now()) - kLongestWrite;
    std::vector<ObjectInfo> garbage, strays;
    for (const StorePath& folder : folders) {
      TRY(store_.list(folder, [&](const ObjectInfo& file) {
        bool unverified = !options_.delete_unverified && file.modified >= settled;
        if (file.modified < before_ &&
            is_garbage(folder.name(), file.path.relative_to(folder), key_of(file), unverified))
          (known_.released.contains(key_of(file)) ? garbage : strays).push_back(file);
        return true;
      }));
    }
    TRY(remove(garbage, stats));
    // Permission to remove objects doesn't include listing uploads.
    if (auto ended = store_.client().abort_uploads(dataset_.base(), settled); !ended)
      log_debug(log_target::kCleanup, "abandoned uploads may still take space: {}", ended.error().display());
    if (strays.empty()) return {};
    // After a suspend or a clock change, files of a running write may look old. Writers check under the lock that their
    // files exist before they publish. So look at the versions again under the exclusive lock. If that can't be had,
    // these files can wait for the next cleanup.
    auto alone = dataset_.place()->versions.lock_exclusive(options_.patience);
    if (!alone) return alone.error().is(kTimedOut) ? Result<>() : std::unexpected(std::move(alone).error());
    if (!store_.traits().remote) TRY(look_again());
    std::erase_if(strays, [&](const ObjectInfo& file) { return known_.needed.contains(key_of(file)); });
    return remove(strays, stats);
  }

  Result<> remove(const std::vector<ObjectInfo>& files, RemovalStats& stats) const {
    for (const ObjectInfo& file : files) stats.bytes_removed += file.size;
    if (store_.traits().remote) return store_.remove_all(paths_of(files));
    TRY(load_all(files.size(), store_.traits().at_once, [&](size_t i) -> Result<bool> {
      TRY(removed(store_.remove(files[i].path)));
      return true;
    }));
    return remove_empty_indexes(files);
  }

  static std::vector<StorePath> paths_of(const auto& files) {
    std::vector<StorePath> paths;
    for (const auto& file : files) paths.push_back(file.path);
    return paths;
  }

  // On file systems, removing the files of an index leaves an empty directory.
  Result<> remove_empty_indexes(const std::vector<ObjectInfo>& garbage) const {
    StorePath indexes = indices_folder(dataset_.base());
    std::set<StorePath> folders;
    for (const ObjectInfo& file : garbage)
      if (file.path.parent().parent() == indexes) folders.insert(file.path.parent());
    for (const StorePath& folder : folders)
      if (TRY(store_.read_directory(folder)).empty()) TRY(removed(store_.remove_directory(folder)));
    return {};
  }

  std::string key_of(const ObjectInfo& file) const { return referenced_name(dataset_.base(), file.path); }

  // `unverified`: it may belong to a running write, unless a removed version referred to it.
  bool is_garbage(std::string_view folder, std::string_view name, const std::string& key, bool unverified) const {
    if (folder == kIndicesFolder) {
      size_t slash = name.find('/');
      if (slash == name.npos || !is_uuid(name.substr(0, slash))) return false;
      name.remove_prefix(slash + 1);
    } else if (name.contains('/')) {
      return false;
    }
    // Temporary files that were left by a crash.
    if (name.starts_with(".tmp") || (folder == kVersionsFolder && name.contains(".manifest-"))) return !unverified;
    bool ours = folder == kIndicesFolder || (folder == kDataFolder && name.ends_with(".tamber")) ||
                (folder == kDeletionsFolder && (name.ends_with(".arrow") || name.ends_with(".bin"))) ||
                (folder == kTransactionsFolder && name.ends_with(".txn"));
    return ours && !known_.needed.contains(key) && (!unverified || known_.released.contains(key));
  }

  // Not an error: another cleanup may have removed it.
  static Result<> removed(Result<> done) { return done || !done.error().is(kNotFound) ? std::move(done) : Result<>(); }

  const Dataset& dataset_;
  const ObjectStore& store_;
  const CleanupOptions options_;
  const Time before_;
  const std::optional<std::set<uint64_t>> wanted_;
  const Time started_ = std::chrono::system_clock::now();
  uint64_t first_kept_ = 0;  // from this version on, all are kept
  std::map<std::string, Tag> tagged_;
  Survey known_;
  std::vector<ManifestLocation> chosen_;  // to be removed
  bool choosing_ = true;                  // versions that are found later are kept
};

// Without locks, recent versions must be kept: a running write may be about to build on them.
Time latest_cut_off(const Dataset& dataset, const CleanupOptions& options, Time wanted) {
  bool guarded = !dataset.store()->traits().remote || options.delete_unverified;
  return guarded ? wanted : std::min<Time>(wanted, std::chrono::system_clock::now() - kLongestCommit);
}

}  // namespace

Result<RemovalStats> cleanup_old_versions(const Dataset& dataset, const CleanupOptions& options) {
  Time before = latest_cut_off(dataset, options, TRY(cut_off(options.older_than)));
  return Cleanup(dataset, options, before).run();
}

Result<VersionCount> count_versions(const Dataset& dataset, std::chrono::seconds older_than) {
  return Cleanup(dataset, {}, TRY(cut_off(older_than))).count();
}

}  // namespace tamber
