#include "tamber/commit/commit.h"

#include <fmt/format.h>

#include "platform/base/boot_clock.h"
#include "platform/base/log.h"
#include "platform/runtime/concurrent.h"
#include "tamber-table/deletion_file.h"
#include "tamber-table/paths.h"
#include "tamber-table/reuse.h"
#include "tamber/commit/auto_cleanup.h"
#include "tamber/commit/conflict.h"
#include "tamber/commit/dictionaries.h"
#include "tamber/commit/migrate.h"
#include "tamber/commit/next_version.h"
#include "tamber/commit/rebase.h"
#include "tamber/commit/retry.h"
#include "tamber/dataset/fragment.h"
#include "tamber/dataset/index.h"
#include "tamber/dataset/tags.h"

namespace tamber {
namespace {

struct Published {
  ManifestLocation location;
  std::shared_ptr<const Transaction> transaction;
};

std::unexpected<Error> dropped(const StorePath& base) {
  return fail(kDatasetNotFound, base.text(), "the table was dropped");
}

// The transaction of a version can't be read: it was cleaned up, is damaged, or was written by a newer library. So
// there is no check for conflicts, and the write must be run again on the newest version.
std::unexpected<Error> unknown_change(uint64_t version, const Error& why) {
  return fail(
      kRetryableCommitConflict, std::to_string(version),
      fmt::format("It can't be told any longer what version {} changed: {}. Please retry.", version, why.display()));
}

Result<bool> came_too_late(const Dataset& before, const Dataset& made);

// Whether the table went on with this version, and no other table has taken its place: names of files are unique.
Result<bool> is_continued(const Dataset& known, const ManifestLocation& location) {
  if (location.version != known.version() + 1) return false;
  Dataset next = TRY(Dataset::load(known.place(), location));
  FileNames before, after;
  add_files(*known.manifest(), *known.indices(), before);
  add_files(*next.manifest(), *next.indices(), after);
  if (std::ranges::none_of(after, [&](auto& name) { return before.contains(name); })) return false;
  return !TRY(came_too_late(known, next));
}

// Versions that were published after `known`, oldest first. Updates the location of `known` if the manifests have been
// renamed to the other naming scheme. Sets `cleaned_up` if `known` was removed. Over a network, `meanwhile` is called
// with the newest version while the transactions are read.
Result<std::vector<Published>> published_after(Dataset& known, bool* cleaned_up = nullptr,
                                               const std::function<void(const Dataset&)>& meanwhile = {}) {
  if (known.is_still_newest()) return {};
  auto locations = TRY(known.place()->versions.list(known.version()));
  auto same = !locations.empty() && locations[0].version == known.version()
                  ? known.lies_at(locations[0])
                  : Result<bool>(fail(kNotFound, known.location().path.text()));
  bool gone = !same && same.error().is(kNotFound);
  if (gone) {
    // Cleaned up, or dropped. Another table may lie here now.
    TRY(known.check_not_dropped());
    if (locations.empty() || !is_continued(known, locations[0]).value_or(false))
      return unknown_change(known.version(), same.error());
    if (cleaned_up) *cleaned_up = true;
  } else if (!TRY(std::move(same))) {
    return dropped(known.base());
  }
  if (!gone && locations[0].scheme != known.location().scheme)
    known = Dataset(known.place(), {known.manifest(), known.indices(), locations[0]});

  std::vector<ManifestLocation> newer;
  for (auto& location : locations) {
    // A listing may miss a file that is created while it runs, but contain a later one.
    while (known.version() + 1 + newer.size() < location.version) {
      uint64_t missed = known.version() + 1 + newer.size();
      auto found = known.place()->versions.find(missed, known.location().scheme);
      if (!found && found.error().is(kNotFound)) return unknown_change(missed, found.error());
      newer.push_back(TRY(std::move(found)));
    }
    if (location.version > known.version()) newer.push_back(location);
  }
  auto load = [&](size_t i) -> Result<Published> {
    auto transaction = Dataset::transaction_of(*known.place(), newer[i]);
    if (!transaction &&
        (transaction.error().is(kNotFound) || transaction.error().kind().domain == ErrorDomain::Library))
      return unknown_change(newer[i].version, transaction.error());
    auto made_it = TRY(std::move(transaction));
    return Published{newer[i], std::move(made_it)};
  };
  if (known.store()->traits().remote) {
    // Fetch the newest manifest into the cache at the same time. One more round trip would often cost this writer the
    // next version number too.
    std::optional<Task<>> newest;
    if (!newer.empty())
      newest.emplace(jobs(), [&]() -> Result<> {
        Dataset loaded = TRY(Dataset::load(known.place(), newer.back()));
        if (meanwhile) meanwhile(loaded);
        return {};
      });
    auto published = load_all(newer.size(), std::max<size_t>(known.store()->traits().at_once / 2, 1), load);
    if (newest) (void)newest->wait();
    return published;
  }
  // Small files in the page cache: waking a thread takes longer than to read some of them.
  constexpr size_t kPart = 100;
  auto parts = TRY(load_all((newer.size() + kPart - 1) / kPart, known.store()->traits().at_once,
                            [&](size_t part) -> Result<std::vector<Published>> {
                              std::vector<Published> published;
                              for (size_t i = part * kPart; i < std::min((part + 1) * kPart, newer.size()); ++i)
                                published.push_back(TRY(load(i)));
                              return published;
                            }));
  std::vector<Published> published;
  for (auto& part : parts) std::ranges::move(part, std::back_inserter(published));
  return published;
}

// Whether the table was dropped while `next` was published, which shows in missing data files. It is enough to check
// one old file, since a drop removes them all, and the first new one: if another table has taken this one's place, the
// old files are those of the other table.
bool lacks_files(const Dataset& before, const Dataset& next) {
  std::optional<StorePath> old_file, new_file;
  auto is_gone = [&](const std::optional<StorePath>& path) {
    auto there = path ? next.store()->exists(*path) : true;
    return there && !*there;
  };
  for (const FileFragment& fragment : next.fragments()) {
    auto older = before.fragment(fragment.id());
    for (const DataFile& file : fragment.record().files) {
      auto& first = older && std::ranges::count(older->record().files, file) ? old_file : new_file;
      if (!first) first = fragment.path_of(file);
    }
  }
  // A version without rows has no data files, but a transaction file.
  if (!old_file && !new_file) new_file = transaction_path(next.base(), *next.manifest()->transaction_file);
  return is_gone(old_file) || is_gone(new_file);
}

// Whether a put took so long that other writers had published this version number, and a cleanup had removed that
// version. Then the newer versions don't contain this change. A manifest store never gives out a number twice.
Result<bool> came_too_late(const Dataset& before, const Dataset& made) {
  const ObjectStore& store = *made.store();
  auto there = TRY(made.place()->versions.list(before.version()));
  auto next = std::ranges::upper_bound(there, made.version(), {}, &ManifestLocation::version);
  if (store.manifest_store() || next == there.end()) return false;
  // The version before goes earlier, unless it has a tag. If a tag can't be read, the rest tells.
  const bool has_before = there.front().version == before.version();
  if (has_before) {
    auto tags = Tags(before).list();
    auto keeps = [&](const auto& tag) { return tag.second.version == before.version(); };
    if (tags && std::ranges::none_of(*tags, keeps)) return false;
  }
  // Not too late if a newer version contains our files: then others have built on it, and removed the one before.
  FileNames older, ours, theirs;
  add_files(*before.manifest(), *before.indices(), older);
  add_files(*made.manifest(), *made.indices(), ours);
  ManifestFile newer = TRY(read_manifest(store, next->path, next->size));
  add_files(newer.manifest, newer.indices, theirs);
  if (std::ranges::any_of(ours, [&](auto& file) { return !older.contains(file) && theirs.contains(file); }))
    return false;
  // Local files have the time at which they were written, which may be long before they got their name.
  if (!store.traits().remote) return made.lies_at(made.location());
  auto next_time = TRY(store.client().head(next->path)).modified;
  auto own_time = TRY(store.client().head(made.location().path)).modified;
  return next_time < own_time || (next_time == own_time && !has_before);  // stores may know only the second
}

// Whether the files of a write still exist. Cleanup removes unreferenced files after a week, also if the machine was
// asleep for so long, or its clock was changed. Dropping the table removes them at once. `newest`: the version that the
// write builds on; null for a new table.
Result<bool> has_its_files(const Dataset::Place& place, const Dataset* newest, const Operation& operation) {
  std::vector<StorePath> files, folders;
  auto add = [&](const std::vector<Fragment>& fragments) {
    for (const Fragment& fragment : fragments) {
      auto older = newest ? newest->fragment(fragment.id) : std::nullopt;
      for (const DataFile& file : fragment.files)
        if (!older || !std::ranges::count(older->record().files, file))
          files.push_back(data_file_path(place.base, file.path));
      if (fragment.deletion_file) files.push_back(deletion_file_path(place.base, fragment.id, *fragment.deletion_file));
    }
  };
  // Only new indexes: others may have lost their files long ago.
  auto add_index = [&](const Uuid& uuid) {
    if (!newest || !std::ranges::count(*newest->indices(), uuid, &IndexMetadata::uuid))
      folders.push_back(index_path(place.base, uuid));
  };
  std::visit(
      [&](const auto& change) {
        if constexpr (requires { change.fragments; }) add(change.fragments);
        if constexpr (requires { change.updated_fragments; }) add(change.updated_fragments);
        if constexpr (requires { change.new_fragments; }) add(change.new_fragments);
        if constexpr (requires { change.groups; })
          for (auto& group : change.groups) add(group.new_fragments);
        if constexpr (requires { change.rewritten_indices; })
          for (auto& index : change.rewritten_indices) add_index(index.new_id);
        if constexpr (requires { change.new_indices; })
          for (auto& index : change.new_indices)
            if (index.name != kFragmentReuseIndex) add_index(index.uuid);  // which seldom has a file
      },
      operation);
  auto is_there = [&](size_t i) -> Result<bool> {
    if (i < files.size()) return place.store->exists(files[i]);
    return !TRY(place.store->read_directory(folders[i - files.size()])).empty();
  };
  size_t count = files.size() + folders.size();
  if (place.store->traits().remote)
    return !std::ranges::count(TRY(load_all(count, place.store->traits().at_once, is_there)), false);
  for (size_t i = 0; i < count; ++i)
    if (!TRY(is_there(i))) return false;
  return true;
}

// A transaction that reserves no fragments.
bool marks_erasure(const Transaction& transaction) {
  auto* reserve = std::get_if<op::ReserveFragments>(&transaction.operation);
  return reserve && reserve->num_fragments == 0;
}

// Whether old values were erased since, and this compaction or new index has copied some: those of fragments that are
// gone, or of columns that were written anew.
bool has_erased_values(const Rebase& own, const std::vector<Published>& published, const Dataset& newest) {
  if (std::ranges::none_of(published, [](auto& one) { return marks_erasure(*one.transaction); })) return false;
  if (auto* rewrite = std::get_if<op::Rewrite>(&own.transaction.operation))
    return std::ranges::any_of(rewrite->groups, [&](auto& group) {
      return std::ranges::any_of(group.old_fragments, [&](const Fragment& old) { return !newest.fragment(old.id); });
    });
  auto* creation = std::get_if<op::CreateIndex>(&own.transaction.operation);
  if (!creation) return false;
  return !own.rewritten.empty() || std::ranges::any_of(creation->new_indices, [&](const IndexMetadata& index) {
    if (std::ranges::count(*newest.indices(), index.uuid, &IndexMetadata::uuid)) return false;
    RoaringBitmap gone = index.fragment_bitmap.value_or(RoaringBitmap());
    gone -= fragment_ids(newest);
    return !index.fragment_bitmap || !gone.empty();
  });
}

Result<NextVersion> restored_version(const Dataset& newest, uint64_t version) {
  Dataset old = TRY(newest.checkout(version));
  TRY(old.manifest()->check_writable());
  NextVersion next{*old.manifest(), complete_indices(old)};
  next.manifest.version = newest.version() + 1;
  // Ids that were used once are never given to other rows.
  next.manifest.max_fragment_id = std::max(old.manifest()->max_fragment_id, newest.manifest()->max_fragment_id);
  next.manifest.next_row_id = std::max(old.manifest()->next_row_id, newest.manifest()->next_row_id);
  TRY(next.manifest.update_flags(next.manifest.has_stable_row_ids()));
  return next;
}

// Applies a transaction to the newest version. The result lacks only its transaction file and timestamp.
Result<NextVersion> version_after(const Dataset& newest, const Transaction& transaction,
                                  const VersionOptions& options) {
  auto* restore = std::get_if<op::Restore>(&transaction.operation);
  NextVersion next =
      TRY(restore ? restored_version(newest, restore->version)
                  : next_version(transaction, newest.manifest().get(), complete_indices(newest), options));
  remap_fragment_bitmaps(*newest.store(), newest.base(), next.indices);
  TRY(adopt_dictionaries(*newest.place(), newest.manifest().get(), next.manifest));
  TRY(complete_fragments(newest, next.manifest));
  repair_field_ids(next.manifest);
  TRY(check_storage_version(next.manifest));
  return next;
}

uint64_t now() {
  return std::chrono::duration_cast<std::chrono::nanoseconds>(std::chrono::system_clock::now().time_since_epoch())
      .count();
}

// Some S3-compatible servers ignore the condition of a put. Then concurrent writers silently overwrite each other's
// versions.
void check_create_only(const Dataset::Place& place, const std::string& transaction_file,
                       const Transaction& transaction) {
  if (!place.store->traits().unreliable_conditional_put) return;
  auto bytes = encode_transaction(transaction);
  StorePath path = transaction_path(place.base, transaction_file);
  if (bytes && place.store->client().put(path, *bytes, IfExists::Fail))
    log_warning(
        log_target::kCommit,
        "The server of {} ignores If-None-Match: with more than one writer, rows get lost without an error. Use "
        "the scheme s3+ddb://, which lets a table of DynamoDB decide between writers.",
        place.base.text());
}

// After a lost response: the location of the version if this write did publish it, or nullopt if it is another
// writer's.
Result<std::optional<ManifestLocation>> find_own(const Dataset::Place& place, uint64_t version, NamingScheme scheme,
                                                 const std::string& transaction_file) {
  auto location = TRY(place.versions.find(version, scheme));
  auto summary = TRY(read_manifest_summary(*place.store, location.path, location.size));
  return summary.transaction_file == transaction_file ? std::optional(std::move(location)) : std::nullopt;
}

// nullopt if another writer published this version first. Durable once the folder is released.
Result<std::optional<Dataset>> publish(const std::shared_ptr<const Dataset::Place>& place, NextVersion next,
                                       const Transaction& transaction, const std::string& transaction_file,
                                       NamingScheme scheme, DirectoryHandle* folder) {
  next.manifest.transaction_file = transaction_file;
  next.manifest.timestamp = now();
  auto published = place->versions.publish(next.manifest, next.indices, scheme, folder);
  if (!published && published.error().is(kNotFound)) return dropped(place->base);
  // The store may have published it and still report an error.
  if (!published) {
    auto found = find_own(*place, next.manifest.version, scheme, transaction_file);
    if (found)
      published = *std::move(found);
    else if (place->store->traits().remote && !found.error().is(kNotFound) && !published.error().is(kUnknownOutcome))
      return unknown_outcome(next.manifest.version, published.error());
  }
  auto location = TRY(std::move(published));
  if (!location) return std::nullopt;
  if (!location->etag.empty())
    place->cache.put<Transaction>(location->etag, std::make_shared<const Transaction>(transaction));
  return Dataset(place,
                 {std::make_shared<const Manifest>(std::move(next.manifest)),
                  std::make_shared<const std::vector<IndexMetadata>>(std::move(next.indices)), *std::move(location)});
}

// Publishes a detached version.
Result<Dataset> publish_detached(const Dataset& dataset, const Transaction& transaction, const VersionOptions& options,
                                 uint32_t attempts, DirectoryHandle* folder) {
  std::string transaction_file = TRY(write_transaction(*dataset.store(), dataset.base(), transaction));
  auto try_numbers = [&]() -> Result<Dataset> {
    NextVersion next = TRY(version_after(dataset, transaction, options));
    for (uint32_t attempt = 0; attempt < attempts; ++attempt) {
      next.manifest.version = thread_random()() | uint64_t(1) << 63;
      auto made = TRY(publish(dataset.place(), next, transaction, transaction_file, NamingScheme::V2, folder));
      if (made) return *std::move(made);
    }
    return fail(kCommitConflict, "0", fmt::format("Failed find unused random u64 after {} retries.", attempts));
  };
  auto new_version = try_numbers();
  if (!new_version && !new_version.error().is(kUnknownOutcome))
    (void)dataset.store()->remove(transaction_path(dataset.base(), transaction_file));
  return new_version;
}

// Adds blobs to the blob table, and returns its new version. That is a detached one, which nobody sees if this write
// fails. Its rows have the row ids that the main table is about to assign.
Result<Dataset> add_blobs(const Dataset& newest, const Operation& blobs, const CommitOptions& options) {
  auto side = TRY(newest.blobs());
  if (!side) return fail(kInvalidInput, "a table that was made without blob columns cannot have any");
  VersionOptions version{.storage_version = options.storage_version, .first_row_id = newest.manifest()->next_row_id};
  return publish_detached(*side, {side->version(), blobs}, version, std::max(options.attempts, 1u), nullptr);
}

// Creates the blob table of a new table.
Result<uint64_t> create_blobs(const Dataset::Place& table, const Operation& blobs, const CommitOptions& options) {
  auto place = table.blobs();
  if (place->store->manifest_store()) TRY(place->versions.exist());  // forgets the entries of a dropped table
  Transaction transaction{0, blobs};
  VersionOptions version{.storage_version = options.storage_version, .stable_row_ids = true};
  auto folder = TRY(place->versions.create_folder());
  std::string transaction_file = TRY(write_transaction(*place->store, place->base, transaction));
  NextVersion first = TRY(next_version(transaction, nullptr, {}, version));
  if (auto made = TRY(publish(place, std::move(first), transaction, transaction_file, NamingScheme::V2, folder.get())))
    return made->version();
  // There is one already: from a table whose creation failed, or that is being created right now.
  Dataset other = TRY(Dataset::load(place, TRY(place->versions.latest())));
  version.first_row_id = 0;
  return TRY(publish_detached(other, transaction, version, std::max(options.attempts, 1u), folder.get())).version();
}

Result<> check_format(const Manifest& manifest, const Transaction& transaction, const CommitOptions& options) {
  if (!options.storage_version || std::holds_alternative<op::Overwrite>(transaction.operation)) return {};
  // A table may name its format in other words: "stable", "0.3".
  FileVersion wanted = resolve(*options.storage_version);
  if (resolve(TRY(manifest.data_format.file_version())) == wanted) return {};
  return fail(kInvalidInput, fmt::format("Storage format mismatch. Existing dataset uses {}, but new data uses {}",
                                         manifest.data_format.version, to_text(wanted)));
}

// Commits one transaction. Each attempt checks it against versions that others published, builds the next version on
// the newest one, and tries to publish it.
class Commit {
 public:
  // `read`: the version that the writer saw.
  Commit(const Dataset& read, Transaction transaction, const CommitOptions& options)
      : options_(options),
        newest_(read),
        read_indices_(read.indices()),
        rebase_(begin_rebase(std::move(transaction), *read.manifest(),
                             options.affected_rows.has_value() || options.moved_rows)) {}

  // kVersionTaken if another writer publishes the next version first.
  Result<Dataset> attempt();
  // The error to report after a failed attempt: kUnknownOutcome if it may have published its version.
  Error outcome(const Error& failure) const;
  // Removes the transaction file and deletion files of the last attempt, which must not have published its version.
  void remove_files();
  // Removes the version of the blob table that this write has made, if no version of the table can refer to it.
  void remove_blobs();

 private:
  struct Next {
    Transaction transaction;
    std::string transaction_file;
    NextVersion version;
  };

  bool keeps_its_transaction() const;
  bool joins_still_fit() const;
  Result<std::optional<Dataset>> look();
  Result<Next> prepare(std::optional<Task<std::string>> writing, bool held);
  Result<Dataset> publish(Next next, std::shared_ptr<DirectoryHandle> held, platform::BootClock::time_point looked,
                          WriterTurn& turn);

  const CommitOptions& options_;
  Dataset newest_;  // that the next version builds on
  const IndexList read_indices_;
  Rebase rebase_;
  // The files of an attempt. The next one uses them again or calls remove_files(), and so does a write that gives up.
  std::string transaction_file_;                   // once written
  std::vector<StorePath> joined_;                  // deletion files of the last attempt, merged with those of others
  std::optional<Transaction> joined_transaction_;  // with these files
  std::optional<Dataset> joined_with_;             // the version that they were merged with
  std::optional<Dataset> blobs_;                   // the blob table with the blobs of this write
  uint64_t tried_ = 0;                             // the version number that was last tried
  uint32_t unseen_ = 0;                            // how often it was taken, although no such version could be found
  bool cleaned_up_ = false;                        // whether the version that was known was removed
  bool may_be_own_ = false;                        // whether the version with that number may be this write's
};

Result<Dataset> Commit::attempt() {
  // While this is held, no cleanup removes versions, and another table that takes this one's place is out of reach.
  auto hold = [&]() -> Result<std::shared_ptr<DirectoryHandle>> {
    bool restores = std::holds_alternative<op::Restore>(rebase_.transaction.operation);
    auto held =
        newest_.place()->versions.lock_shared(restores ? Versions::WhenStalled::Fail : Versions::WhenStalled::GoOn);
    if (!held && held.error().is(kNotFound)) return dropped(newest_.base());
    return held;
  };
  // Writers of a busy table should need their turn only for the last step. So everything that can be done before is
  // done while others have theirs.
  WriterTurn turn(newest_);
  if (turn.has_queue() && !turn.begin_at_once()) {
    auto held = TRY(hold());
    if (auto done = TRY(look())) return *std::move(done);  // perhaps thousands of versions, after a long time
    if (transaction_file_.empty() && keeps_its_transaction())
      transaction_file_ = TRY(write_transaction(*newest_.store(), newest_.base(), rebase_.transaction));
    held.reset();
    turn.become_next();
    held = TRY(hold());
    if (auto done = TRY(look())) return *std::move(done);
    held.reset();
    turn.begin();
  }
  auto held = TRY(hold());
  auto looked = platform::BootClock::now();
  // Over a network, what we did travels while we learn what others did.
  std::optional<Task<std::string>> writing;
  if (transaction_file_.empty() && newest_.store()->traits().remote)
    writing.emplace(jobs(), [this, place = newest_.place()] {
      return write_transaction(*place->store, place->base, rebase_.transaction);
    });
  const Dataset known = newest_;
  if (auto done = TRY(look())) return *std::move(done);
  Next next = TRY(prepare(std::move(writing), held != nullptr));
  // In a longer time, another table may have taken this one's place. lacks_files() doesn't see that if the transaction
  // file was written later, or if versions of the other table were read.
  if (newest_.store()->traits().remote && platform::BootClock::now() - looked >= Versions::kQuickCommit)
    TRY(known.check_not_dropped());
  return publish(std::move(next), std::move(held), looked, turn);
}

// Whether the transaction will probably be committed as it is, whatever others publish first.
bool Commit::keeps_its_transaction() const {
  return rebase_.deletions_to_join.empty() && !options_.moved_rows &&
         !std::holds_alternative<op::CreateIndex>(rebase_.transaction.operation);
}

// Whether the fragments that this write changes are still those that its deletions were joined with.
bool Commit::joins_still_fit() const {
  return joined_transaction_ && std::ranges::all_of(rebase_.base, [&](auto& changed) {
           auto then = joined_with_->fragment(changed.first), now = newest_.fragment(changed.first);
           return then && now ? then->record() == now->record() : !then && !now;
         });
}

// Checks for conflicts with versions that others published since the last look. Returns this write's own version if it
// is among them, because only the response to the put was lost.
Result<std::optional<Dataset>> Commit::look() {
  // The check only reads, so it runs while the transactions are loaded, and is cancelled if they conflict with this
  // write. If the schema has changed, it begins after them: it relies on the types of the columns.
  std::optional<Task<>> check;
  auto begin_check = [&, stop = Stop::current()](const Dataset& newest) {
    CancellationScope scope(stop);  // the calling task ends before the check, and couldn't cancel it any more
    if (newest.schema()->check_compatible(*newest_.schema(), {.compare_field_ids = true}))
      check.emplace(jobs(), [this, newest] { return options_.check(newest); });
  };
  auto published =
      TRY(published_after(newest_, &cleaned_up_, options_.check ? begin_check : std::function<void(const Dataset&)>()));
  for (auto& one : published)
    if (one.transaction->uuid == rebase_.transaction.uuid) return TRY(Dataset::load(newest_.place(), one.location));
  may_be_own_ = false;
  for (auto one = published.rbegin(); one != published.rend(); ++one)
    TRY(check_conflict(rebase_, *one->transaction, one->location.version));
  if (!published.empty()) {
    newest_ = TRY(Dataset::load(newest_.place(), published.back().location));
    if (has_erased_values(rebase_, published, newest_))
      return fail(kRetryableCommitConflict, std::to_string(newest_.version()),
                  "Others have erased values that this write has copied. Please retry.");
    remove_blobs();  // others may have added blobs too
    if (options_.check) TRY(check ? check->wait() : options_.check(newest_));
  }
  return std::nullopt;
}

// Builds the next version on the newest one. `writing`: the upload of the transaction file, if that has begun. `held`:
// whether the lock on the versions is held.
Result<Commit::Next> Commit::prepare(std::optional<Task<std::string>> writing, bool held) {
  TRY(newest_.manifest()->check_writable());
  // Otherwise the next version number would exist already, in every attempt.
  if (newest_.version() != newest_.location().version)
    return fail(kCorruptFile, newest_.location().path.text(),
                fmt::format("the manifest of version {} says that it is version {}", newest_.location().version,
                            newest_.version()));
  if (is_detached(newest_.version() + 1))
    return fail(kInternal,
                "more than 2^65 versions have been created and so regular version numbers are appearing as "
                "'detached' versions.");

  // Joining takes several requests: if each attempt did it, writers that only add would always be faster.
  bool is_joined = joins_still_fit();
  Transaction transaction = is_joined ? *joined_transaction_ : rebase_.transaction;
  bool joins = !is_joined && !rebase_.deletions_to_join.empty();
  if (joins || (!is_joined && joined_transaction_)) remove_files();
  if (joins) TRY(join_deletions(rebase_, *options_.affected_rows, newest_, transaction));
  auto* rewrite = std::get_if<op::Rewrite>(&transaction.operation);
  if (rewrite && options_.moved_rows && !is_joined)
    joins = TRY(carry_deletions(*rewrite, *options_.moved_rows, newest_));
  if (joins) {
    transaction.read_version = newest_.version();
    auto note = [&](const std::vector<Fragment>& fragments) {
      for (const Fragment& one : fragments)
        if (one.deletion_file && (rewrite || rebase_.deletions_to_join.contains(one.id)))
          joined_.push_back(deletion_file_path(newest_.base(), one.id, *one.deletion_file));
    };
    if (rewrite)
      for (auto& group : rewrite->groups) note(group.new_fragments);
    else if (auto* deletion = std::get_if<op::Delete>(&transaction.operation))
      note(deletion->updated_fragments);
    else
      note(std::get<op::Update>(transaction.operation).updated_fragments);
    joined_transaction_ = transaction;
    joined_with_ = newest_;
  }
  TRY(check_indexes_remain(read_indices_, newest_, transaction.operation));
  TRY(join_reuse_index(read_indices_, newest_, transaction.operation));
  if (joins || (transaction_file_.empty() && !writing))
    transaction_file_ = TRY(write_transaction(*newest_.store(), newest_.base(), transaction));
  else if (writing)
    transaction_file_ = TRY(writing->wait());

  auto side = transaction.blobs ? TRY(newest_.blobs()) : std::nullopt;
  // A cleanup that removed the version before may have removed files of this write, too.
  if ((held || std::exchange(cleaned_up_, false)) &&
      !(TRY(has_its_files(*newest_.place(), &newest_, transaction.operation)) &&
        (!side || TRY(has_its_files(*side->place(), &*side, *transaction.blobs)))))
    return fail(kRetryableCommitConflict, std::to_string(newest_.version()),
                "Files of this write were removed before it was done, as if it had broken off. Please retry.");

  if (transaction.blobs && !blobs_) blobs_ = TRY(add_blobs(newest_, *transaction.blobs, options_));
  auto blob_version = blobs_ ? std::optional(blobs_->version()) : std::nullopt;
  NextVersion version = TRY(
      version_after(newest_, transaction, {.storage_version = options_.storage_version, .blob_version = blob_version}));
  return Next{std::move(transaction), transaction_file_, std::move(version)};
}

// Over a network, a repeated put may fail because the first one succeeded. If that version were taken for another
// writer's, rows would be written twice, or their files removed.
Error Commit::outcome(const Error& failure) const {
  if (!may_be_own_ || failure.is(kDatasetNotFound) || failure.is(kUnknownOutcome)) return failure;
  return unknown_outcome(tried_, failure).error();
}

void Commit::remove_files() {
  if (!transaction_file_.empty()) joined_.push_back(transaction_path(newest_.base(), transaction_file_));
  transaction_file_.clear();
  joined_transaction_.reset();
  for (const StorePath& path : std::exchange(joined_, {})) (void)newest_.store()->remove(path);
}

void Commit::remove_blobs() {
  if (!blobs_) return;
  (void)blobs_->store()->remove(blobs_->location().path);
  (void)blobs_->store()->remove(transaction_path(blobs_->base(), *blobs_->manifest()->transaction_file));
  blobs_.reset();
}

Result<Dataset> Commit::publish(Next next, std::shared_ptr<DirectoryHandle> held,
                                platform::BootClock::time_point looked, WriterTurn& turn) {
  uint64_t number = newest_.version() + 1;
  unseen_ = std::exchange(tried_, number) == number ? unseen_ + 1 : 0;
  if (unseen_ >= std::max(options_.attempts, 1u))
    return fail(kCommitConflict, std::to_string(number),
                fmt::format("Failed to commit the transaction after {} retries.", options_.attempts));
  auto new_version = TRY(tamber::publish(newest_.place(), std::move(next.version), next.transaction,
                                         next.transaction_file, newest_.location().scheme, held.get()));
  // Over a network, nothing else keeps a table from being dropped, or cleaned up, during a slow put. On disks the lock
  // does, but a writer that has waited too long for it goes on without: then the version before may be gone.
  bool remote = newest_.store()->traits().remote;
  bool quick = remote ? platform::BootClock::now() - looked < Versions::kQuickCommit
                      : !new_version || newest_.store()->exists(newest_.location().path).value_or(true);
  // The next writer needn't wait until this version is durable.
  turn.end();
  held.reset();
  if (!new_version) {
    may_be_own_ = newest_.store()->traits().remote && !newest_.store()->manifest_store();
    return fail(kVersionTaken, std::to_string(number));
  }
  if (!quick) {
    Task<bool> looking(jobs(), [&] { return came_too_late(newest_, *new_version); });
    bool gone = remote && lacks_files(newest_, *new_version);
    // Others may have compacted new rows since, and cleaned up this version with their files. That is no drop, and the
    // newer versions need the other files of this write.
    if (gone && !newest_.store()->exists(new_version->location().path).value_or(true)) {
      auto there = newest_.check_not_dropped();
      if (!there && !there.error().is(kDatasetNotFound)) return unknown_outcome(new_version->version(), there.error());
      gone = !there;
    }
    auto late = looking.wait();
    if (!gone && !late) return unknown_outcome(new_version->version(), late.error());
    if (gone || *late)
      if (auto withdrawn = newest_.place()->versions.withdraw(new_version->location()); !withdrawn)
        return unknown_outcome(new_version->version(), withdrawn.error());
    if (gone) return dropped(newest_.base());
    if (*late)
      return fail(kRetryableCommitConflict, std::to_string(new_version->version()),
                  "Newer versions were made and older ones cleaned up while this one was on its way. Please retry.");
  }
  clean_up_after_commit(newest_, *new_version->manifest());
  return *std::move(new_version);
}

}  // namespace

Result<Dataset> commit(const Dataset& dataset, Transaction transaction, const CommitOptions& options) {
  TRY(check_format(*dataset.manifest(), transaction, options));
  // The version that the writer read; that of `dataset` if the transaction doesn't say.
  Dataset read = dataset;
  if (transaction.read_version && transaction.read_version != dataset.version()) {
    auto seen = dataset.checkout(transaction.read_version);
    if (!seen && (seen.error().is(kNotFound) || seen.error().is(kDatasetNotFound)))
      return unknown_change(transaction.read_version, seen.error());
    read = TRY(std::move(seen));
  }
  if (is_detached(read.version()))
    return fail(kInvalidInput, fmt::format("version {} is detached, so that no version can follow it", read.version()));
  Commit commit(read, std::move(transaction), options);
  const WriteOrder order = read.store()->traits().remote ? WriteOrder::None : WriteOrder::Queue;
  auto made = retry_write({.conflicts = 0}, order, [&] { return commit.attempt(); });
  if (made) return made;
  Error failure = commit.outcome(made.error());
  if (!failure.is(kUnknownOutcome)) {
    commit.remove_files();
    commit.remove_blobs();
  }
  return std::unexpected(std::move(failure));
}

Result<Dataset> mark_erasure(const Dataset& dataset) {
  auto last = dataset.transaction();
  if (last && marks_erasure(**last)) return dataset;
  return commit(dataset, {dataset.version(), op::ReserveFragments{0}});
}

Result<std::vector<op::Rewrite::Group>> remove_conflicting(const Dataset& read, const Dataset& newest,
                                                           const Compaction& moved,
                                                           std::vector<op::Rewrite::Group>& groups) {
  Dataset known = read;
  auto published = published_after(known);
  if (!published && !published.error().is(kRetryableCommitConflict)) return std::unexpected(published.error());
  auto changed = std::ranges::stable_partition(groups, [&](const op::Rewrite::Group& group) {
    // Some of the versions were cleaned up. Then a missing fragment may have lost its rows, or have been compacted by
    // others, and a restored version may have rows or columns that were not copied.
    if (!published)
      return have_same_types(group.new_fragments, *read.schema(), *newest.schema()) &&
             std::ranges::all_of(newest.schema()->field_ids(), [&](int32_t id) { return read.schema()->field(id); }) &&
             std::ranges::all_of(group.old_fragments, [&](const Fragment& old) {
               auto now = newest.fragment(old.id);
               return now && now->record().files == old.files &&
                      (now->record().deletion_file == old.deletion_file || has_copied(moved, *now).value_or(true));
             });
    Rebase alone = begin_rebase({read.version(), op::Rewrite{{group}}}, *read.manifest(), true);
    return !has_erased_values(alone, *published, newest) && std::ranges::all_of(*published, [&](const Published& one) {
      // Indexes that came meanwhile can still follow.
      return std::holds_alternative<op::CreateIndex>(one.transaction->operation) ||
             check_conflict(alone, *one.transaction, one.location.version);
    });
  });
  std::vector<op::Rewrite::Group> taken(std::make_move_iterator(changed.begin()),
                                        std::make_move_iterator(changed.end()));
  groups.erase(changed.begin(), changed.end());
  return taken;
}

Result<Dataset> commit_detached(const Dataset& dataset, const Transaction& transaction, const CommitOptions& options) {
  TRY(check_format(*dataset.manifest(), transaction, options));
  if (dataset.location().scheme == NamingScheme::V1)
    return fail(kNotSupported, "detached commits cannot be used with v1 manifest paths");
  TRY(dataset.manifest()->check_writable());
  auto folder = dataset.place()->versions.lock_shared();
  if (!folder && folder.error().is(kNotFound)) return dropped(dataset.base());
  auto held = TRY(std::move(folder));
  // Nobody can clean up while the lock is held, but they may have done so before.
  if (!TRY(dataset.store()->exists(dataset.location().path)))
    return unknown_change(dataset.version(), Error(kNotFound, dataset.location().path.text()));
  VersionOptions version{.storage_version = options.storage_version};
  if (transaction.blobs) version.blob_version = TRY(add_blobs(dataset, *transaction.blobs, options)).version();
  return publish_detached(dataset, transaction, version, options.attempts, held.get());
}

Result<Dataset> commit(std::string uri, const Transaction& transaction, const CreateOptions& options) {
  return commit(TRY(Dataset::Place::find(std::move(uri), options.open)), transaction, options);
}

Result<Dataset> commit(const std::shared_ptr<const Dataset::Place>& place, const Transaction& transaction,
                       const CreateOptions& options) {
  // Also if its first version was cleaned up long ago.
  if (TRY(place->versions.exist())) return fail(kDatasetAlreadyExists, place->base.text());
  if (!std::holds_alternative<op::Overwrite>(transaction.operation))
    return fail(kDatasetNotFound, place->base.text(),
                "The dataset must already exist unless the operation is Overwrite");
  auto folder = options.folder ? options.folder : TRY(place->versions.create_folder());
  std::optional<uint64_t> blob_version;
  if (transaction.blobs) blob_version = TRY(create_blobs(*place, *transaction.blobs, options.commit));

  // Another process may have created it meanwhile, and cleaned up its first version.
  auto lock = place->versions.lock_shared();
  if (!lock && lock.error().is(kNotFound)) return dropped(place->base);
  auto held = TRY(std::move(lock));
  if (held && place->versions.latest()) return fail(kDatasetAlreadyExists, place->base.text());
  // Or it dropped a table of this name. Then the new data files are gone too, unless this write holds the folder.
  auto looked = platform::BootClock::now();
  auto has_files = [&]() -> Result<bool> {
    if (folder) return true;
    auto side = place->blobs();
    return TRY(has_its_files(*place, nullptr, transaction.operation)) &&
           (!transaction.blobs ||
            (TRY(has_its_files(*side, nullptr, *transaction.blobs)) &&
             TRY(place->store->exists(manifest_path(side->base, *blob_version, NamingScheme::V2)))));
  };
  Task<std::string> writing(jobs(), [&]() -> Result<std::string> {
    std::string name = TRY(write_transaction(*place->store, place->base, transaction));
    check_create_only(*place, name, transaction);
    return name;
  });
  bool whole = TRY(has_files());
  std::string transaction_file = TRY(writing.wait());
  StorePath recorded = transaction_path(place->base, transaction_file);

  auto publish_first = [&]() -> Result<Dataset> {
    if (!whole) return dropped(place->base);
    NextVersion first = TRY(next_version(transaction, nullptr, {},
                                         {.storage_version = options.commit.storage_version,
                                          .stable_row_ids = options.stable_row_ids || blob_version,
                                          .blob_version = blob_version}));
    TRY(adopt_dictionaries(*place, nullptr, first.manifest));
    uint64_t version = first.manifest.version;
    NamingScheme scheme = options.v2_manifest_paths ? NamingScheme::V2 : NamingScheme::V1;
    auto new_version = TRY(publish(place, std::move(first), transaction, transaction_file, scheme, folder.get()));
    if (!new_version) {
      // It may be this write's own, if the response was lost.
      auto own = find_own(*place, version, scheme, transaction_file);
      if (!own && own.error().is(kNotFound)) return dropped(place->base);
      if (!own) return unknown_outcome(version, own.error());
      if (!*own) return fail(kDatasetAlreadyExists, place->base.text());
      auto loaded = Dataset::load(place, **own);
      if (!loaded) return unknown_outcome(version, loaded.error());
      new_version = *std::move(loaded);
    }
    // Dropping a table over a network waits for quick commits.
    if (!place->store->traits().remote || platform::BootClock::now() - looked < Versions::kQuickCommit)
      return *std::move(new_version);
    auto still_there = has_files();
    if (still_there && *still_there) still_there = place->store->exists(recorded);
    if (!still_there) return unknown_outcome(version, still_there.error());
    if (*still_there) return *std::move(new_version);
    if (auto withdrawn = place->versions.withdraw(new_version->location()); !withdrawn)
      return unknown_outcome(version, withdrawn.error());
    return dropped(place->base);
  };
  auto made = publish_first();
  // Otherwise buckets would still list a table of this name.
  if (!made && !made.error().is(kUnknownOutcome)) (void)place->store->remove(recorded);
  return made;
}

}  // namespace tamber
