// Writers, cleanups and drops that meet where nobody can be locked out: each test lets one of them do its work at the
// worst moment of another.
#include <gtest/gtest.h>

#include <semaphore>
#include <thread>

#include "platform/store/testing.h"
#include "tamber/commit/cleanup.h"
#include "tamber/commit/retry.h"
#include "tamber/commit/testing.h"
#include "tamber/dataset/tags.h"

namespace tamber {
namespace {

using namespace std::chrono_literals;

// Objects behind a network. Before or instead of a call, a test may do something else, once.
class Bucket final : public ForwardingStore {
 public:
  struct Event {
    std::string_view call;
    std::string path;  // begins so
    std::function<void()> action;
    std::optional<Error> lost_answer = {};  // in place of the call's own, which is done all the same
  };
  std::function<void()> pause;       // before and after each call
  std::chrono::hours age_of_all{0};  // in listings

  void before(Event event) {
    std::lock_guard lock(mutex_);
    events_.push_back(std::move(event));
  }

  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    return meet("put", path, [&] { return ForwardingStore::put(path, bytes, if_exists); });
  }
  Result<> remove(const StorePath& path) override {
    return meet("remove", path, [&] { return ForwardingStore::remove(path); });
  }
  // In two steps, as some servers do: the target is gone for good if the source is removed in between.
  Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    TRY(ForwardingStore::head(from));
    (void)ForwardingStore::remove(to);
    return meet("copy", from, [&] { return ForwardingStore::copy(from, to, if_exists); });
  }
  Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) override {
    if (auto event = next_event("list", directory)) event->action();
    return ForwardingStore::list(directory, after, [&](ObjectInfo object) {
      object.modified -= age_of_all;
      return visit(object);
    });
  }
  Result<Buffer> get(const StorePath& path) override {
    return meet("get", path, [&] { return ForwardingStore::get(path); });
  }
  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    if (auto event = next_event("read", path)) event->action();
    return ForwardingStore::read(path, offset, into);
  }
  Result<ObjectInfo> head(const StorePath& path) override {
    return meet("head", path, [&] { return ForwardingStore::head(path); });
  }

 private:
  std::optional<Event> next_event(std::string_view call, const StorePath& path) {
    std::lock_guard lock(mutex_);
    auto found = std::ranges::find_if(
        events_, [&](const Event& one) { return one.call == call && path.text().starts_with(one.path); });
    if (found == events_.end()) return std::nullopt;
    Event event = std::move(*found);
    events_.erase(found);
    return event;
  }

  template <class Call>
  auto meet(std::string_view call, const StorePath& path, const Call& done) -> decltype(done()) {
    auto event = next_event(call, path);
    if (event && event->action) event->action();
    if (pause) pause();
    auto result = done();
    if (pause) pause();
    if (event && event->lost_answer) return std::unexpected(*event->lost_answer);
    return result;
  }

  std::mutex mutex_;
  std::vector<Event> events_;
};

// Says which versions there are, as a table beside the bucket does.
class MemoryManifestStore final : public ExternalManifestStore {
 public:
  std::map<uint64_t, VersionEntry> entries;

  Result<std::optional<VersionEntry>> latest(const std::string&) override {
    std::lock_guard lock(mutex_);
    return entries.empty() ? std::nullopt : std::optional(entries.rbegin()->second);
  }
  Result<std::optional<VersionEntry>> find(const std::string&, uint64_t version) override {
    std::lock_guard lock(mutex_);
    return entries.contains(version) ? std::optional(entries[version]) : std::nullopt;
  }
  Result<bool> insert(const std::string&, const VersionEntry& entry) override {
    std::lock_guard lock(mutex_);
    return entries.emplace(entry.version, entry).second;
  }
  Result<> replace(const std::string&, const VersionEntry& entry) override {
    std::lock_guard lock(mutex_);
    if (!entries.contains(entry.version)) return fail(kIo, "there is no such entry");
    entries[entry.version] = entry;
    return {};
  }
  Result<> remove(const std::string&, const VersionEntry& entry) override {
    std::lock_guard lock(mutex_);
    auto found = entries.find(entry.version);
    if (found != entries.end() && found->second.path == entry.path && found->second.etag == entry.etag)
      entries.erase(found);
    return {};
  }
  Result<> remove_all(const std::string&) override {
    std::lock_guard lock(mutex_);
    entries.clear();
    return {};
  }

 private:
  std::mutex mutex_;
};

class InBucket : public testing::TestWithParam<bool> {
 protected:
  std::shared_ptr<const Dataset::Place> place_with(std::shared_ptr<ExternalManifestStore> manifest_store) const {
    return std::make_shared<const Dataset::Place>(
        "t", StorePath().child("t"), std::make_shared<const ObjectStore>(bucket_, StoreOptions(), manifest_store),
        std::make_shared<Session>(), Cache::disabled());
  }
  Result<Dataset> create(const std::string& name) const {
    (void)place_->store->put(data_file_path(place_->base, name), {});
    return commit(place_, {0, op::Overwrite{{new_rows(name)}, schema_of({0, 1})}});
  }
  Result<Dataset> create_again(const std::string& name) const {
    auto made = create(name);
    for (int tries = 5; !made && made.error().is(kDatasetNotFound) && tries; --tries) made = create(name);
    return made;
  }
  Result<> drop() const { return place_->versions.drop(); }
  Result<Dataset> open() const { return Dataset::load_latest(place_); }

  // As if a version had been made an hour ago.
  void make_older(uint64_t version) const {
    auto location = place_->versions.find(version).value();
    auto file = read_manifest(*place_->store, location.path).value();
    file.manifest.timestamp -= std::chrono::nanoseconds(1h).count();
    ASSERT_TRUE(place_->store->put(location.path, encode_manifest(file.manifest, file.indices).value()));
  }

  // Which files the versions name that are not there.
  static std::vector<std::string> missing(const Dataset::Place& place) {
    std::vector<std::string> names;
    for (auto& location : std::vector(place.versions.list().value())) {
      FileNames files;
      ManifestFile version = read_manifest(*place.store, location.path).value();
      add_files(version.manifest, version.indices, files);
      for (auto& file : files)
        if (!place.store->exists(StorePath::parse(place.base.text() + "/" + file).value()).value())
          names.push_back(fmt::format("{} of {}", file, location.version));
    }
    return names;
  }
  std::vector<std::string> missing() const { return missing(*place_); }

  static std::string manifest(uint64_t version) {
    return manifest_path(StorePath().child("t"), version, NamingScheme::V1).text();
  }

  const std::shared_ptr<Bucket> bucket_ = std::make_shared<Bucket>();
  const std::shared_ptr<MemoryManifestStore> manifest_store_ =
      GetParam() ? std::make_shared<MemoryManifestStore>() : nullptr;
  const std::shared_ptr<const Dataset::Place> place_ = place_with(manifest_store_);
};
INSTANTIATE_TEST_SUITE_P(ManifestStore, InBucket, testing::Bool());

TEST_P(InBucket, ATableMadeWhileItsNameIsDroppedIsWholeOrNotThere) {
  for (std::string moment : {"t/_transactions", "t/_versions"})
    for (auto held_up : {0ms, 700ms}) {
      SCOPED_TRACE(fmt::format("{} {}", moment, held_up.count()));
      bucket_->before({"put", moment, [&] {
                         EXPECT_TRUE(drop());
                         std::this_thread::sleep_for(held_up);
                       }});
      auto made = create_again("a");
      ASSERT_TRUE(made) << made.error().display();
      EXPECT_EQ(missing(), std::vector<std::string>());
      EXPECT_EQ(contents(open().value()), "a");
      ASSERT_TRUE(drop());
    }
  // The drop's second look comes when the table is there already.
  std::optional<Result<Dataset>> made;
  ASSERT_TRUE(place_->store->put(data_file_path(place_->base, "a"), {}));
  bucket_->before({"remove", "t/data/a", [&] {
                     bucket_->before({"put", "t/_versions", {}});
                     made = commit(place_, {0, op::Overwrite{{new_rows("a")}, schema_of({0, 1})}});
                   }});
  ASSERT_TRUE(drop());
  ASSERT_TRUE(made && *made);
  EXPECT_FALSE(open());
  EXPECT_TRUE(create("b"));
}

TEST_P(InBucket, ATagMadeWhileItsTableIsDroppedGoesToo) {
  auto table = append(create("a").value(), "b").value();
  bucket_->before({"remove", "t/_versions", [&] { EXPECT_TRUE(Tags(table).create("late", 2)); }});
  ASSERT_TRUE(drop());
  EXPECT_TRUE(Tags(create_again("c").value()).list()->empty());
}

TEST_P(InBucket, AVersionThatIsTaggedWhileItIsCleanedUpStays) {
  auto table = create("a").value();
  for (std::string name : {"b", "c"}) table = append(table, name).value();
  table = commit(table, {table.version(), op::Overwrite{{new_rows(table, "d")}, schema_of({0, 1})}}).value();
  for (uint64_t version : {1, 2, 3}) make_older(version);
  bucket_->before({"remove", manifest(2), [&] { EXPECT_TRUE(Tags(table).create("keep", 2)); }});
  auto removed = cleanup_old_versions(table, {.older_than = 0s}).value();
  EXPECT_EQ(removed.old_versions, 2u);
  EXPECT_EQ(contents(table.checkout(Tags(table).version("keep").value()).value()), "a b");
  EXPECT_EQ(missing(), std::vector<std::string>());
}

TEST_P(InBucket, ARestoreThatBrokeOffKeepsNoOtherFiles) {
  auto table = create("a.tamber").value();
  for (std::string name : {"b.tamber", "c.tamber"})
    table = commit(table, {table.version(), op::Overwrite{{new_rows(table, name)}, schema_of({0, 1})}}).value();
  // Young versions may have been found by readers and writers who have yet to read them.
  EXPECT_EQ(cleanup_old_versions(table, {.older_than = 0s}).value().old_versions, 0u);
  for (uint64_t version : {1, 2}) make_older(version);
  bucket_->age_of_all = 1h;
  ASSERT_TRUE(write_transaction(*table.store(), table.base(), {3, op::Restore{1}}));
  EXPECT_EQ(cleanup_old_versions(table, {.older_than = 0s}).value().old_versions, 1u);
  EXPECT_EQ(table.store()->read_directory(data_folder(table.base())).value(),
            (std::vector<std::string>{"a.tamber", "c.tamber"}));
  EXPECT_EQ(contents(table.checkout(1).value()), "a.tamber");
}

TEST_P(InBucket, ARestoreThatCleanupCannotReadKeepsItsFiles) {
  auto table = create("a.tamber").value();
  for (std::string name : {"b.tamber", "c.tamber"})
    table = commit(table, {table.version(), op::Overwrite{{new_rows(table, name)}, schema_of({0, 1})}}).value();
  for (uint64_t version : {1, 2}) make_older(version);
  bucket_->age_of_all = 1h;
  bucket_->before({"put", "t/_versions/4", [&] {
                     for (auto call : {"get", "head"})
                       bucket_->before({call, "t/_transactions/3-", {}, Error(kStoreBusy, "t", "come again")});
                     EXPECT_FALSE(cleanup_old_versions(table, {.older_than = 0s}));
                   }});
  EXPECT_EQ(contents(commit(table, {3, op::Restore{1}}).value()), "a.tamber");
  EXPECT_EQ(missing(), std::vector<std::string>());
  EXPECT_EQ(table.versions()->size(), 4u);
}

// The versions after it may be gone, so that only a listing shows the newest.
TEST_P(InBucket, AVersionThatWasLeftForItsTagIsNotTakenForTheNewest) {
  auto known = create("a").value(), table = known;
  ASSERT_TRUE(Tags(known).create("keep", 1));
  for (std::string name : {"b", "c", "d"}) table = append(table, name).value();
  CleanupOptions options{.older_than = 0s, .delete_unverified = true, .error_if_tagged_old_versions = false};
  EXPECT_EQ(cleanup_old_versions(table, options).value().old_versions, 2u);
  EXPECT_TRUE(append(known, "e").error().is(kRetryableCommitConflict));
  EXPECT_EQ(contents(append(known.latest().value(), "e").value()), "a b c d e");
}

// Its clock may be fast, or the writer's machine have slept.
TEST_P(InBucket, AnAddThatComesAfterItsNumberWasCleanedUpIsNotLost) {
  auto first = create("a").value();
  auto second = append(first, "b").value();
  bucket_->before({"put", "t/_versions/3", [&] {
                     auto fourth = append(change(second, "a", {1}).value(), "d").value();
                     for (uint64_t version : {1, 2, 3}) make_older(version);
                     EXPECT_EQ(cleanup_old_versions(fourth, {.older_than = 0s}).value().old_versions, 3u);
                     std::this_thread::sleep_for(Versions::kQuickCommit);
                     bucket_->before({"list", "t/_versions", [&] { EXPECT_FALSE(change(second, "a", {2})); }});
                   }});
  auto added = append(second, "e");
  if (!added) {
    EXPECT_TRUE(added.error().is(kRetryableCommitConflict)) << added.error().display();
    added = append(open().value(), "e");
  }
  ASSERT_TRUE(added);
  EXPECT_EQ(contents(open().value()), "a-[1] b d e");
}

// The version before is there, but only for its tag.
TEST_P(InBucket, ADeleteThatComesAfterItsNumberWasCleanedUpIsNotLost) {
  auto second = append(create("a").value(), "b").value();
  ASSERT_TRUE(Tags(second).create("keep", 2));
  bucket_->before({"put", "t/_versions/3", [&] {
                     auto fourth = append(append(second, "c").value(), "d").value();
                     make_older(3);
                     CleanupOptions options{.older_than = 0s, .error_if_tagged_old_versions = false};
                     EXPECT_EQ(cleanup_old_versions(fourth, options).value().old_versions, 1u);
                     std::this_thread::sleep_for(Versions::kQuickCommit);
                   }});
  EXPECT_FALSE(change(second, "a", {1}));
  EXPECT_EQ(contents(open().value()), "a b c d");
}

// As if its machine had slept for days.
TEST_P(InBucket, AWriteWhoseFilesWereCleanedUpWithItsVersionIsRefused) {
  auto second = append(create("a.tamber").value(), "b.tamber").value();
  Fragment rows = new_rows(second, "c.tamber");
  auto third = append(second, "d.tamber").value();
  for (uint64_t version : {1, 2}) make_older(version);
  bucket_->age_of_all = 24h * 8;
  EXPECT_EQ(cleanup_old_versions(third, {.older_than = 0s}).value().old_versions, 2u);
  auto made = commit(second, {2, op::Append{{rows}}});
  EXPECT_TRUE(!made && made.error().is(kRetryableCommitConflict));
  EXPECT_EQ(missing(), std::vector<std::string>());
}

// Otherwise it would lose each race against writers that need fewer requests, as adds do.
TEST_P(InBucket, AWriteThatOthersOvertakeKeepsTheDeletionsThatItJoined) {
  int joined_again = 0;
  auto count = [&] { ++joined_again; };
  auto compact = [](const Dataset& table) {
    Compaction moved{.written = {{5, 10}}};
    for (uint32_t row = 0; row < 10; ++row) moved.kept.insert(row_address(0, row));
    Fragment copy = new_rows(table, "d");
    copy.id = 5;
    CommitOptions options{.moved_rows = &moved};
    return commit(table, {table.version(), op::Rewrite{{{{table.fragments()[0].record()}, {copy}}}}}, options);
  };
  const std::pair<std::string, std::function<Result<Dataset>(const Dataset&)>> kWrites[] = {
      {"a-[1, 2, 3] b c", [](auto& table) { return change(table, "a", {2}); }},
      {"a-[1, 2, 3] b c d", [](auto& table) { return change(table, "a", {2}, "d"); }},
      {"b c d-[1, 3]", compact},
  };
  for (auto& [expected, write] : kWrites) {
    joined_again = 0;
    auto table = create("a").value();
    ASSERT_TRUE(change(table, "a", {1}));
    bucket_->before({"put", manifest(3), [&] { EXPECT_TRUE(append(open().value(), "b")); }});
    bucket_->before({"put", manifest(4), [&] { EXPECT_TRUE(change(open().value(), "a", {3})); }});
    bucket_->before({"put", manifest(5), [&] { EXPECT_TRUE(append(open().value(), "c")); }});
    for (int i = 0; i < 3; ++i) bucket_->before({"remove", "t/_deletions", count});
    auto made = write(table);
    ASSERT_TRUE(made) << made.error().display();
    EXPECT_EQ(contents(*made), expected);
    EXPECT_EQ(joined_again, 1) << expected;
    EXPECT_EQ(missing(), std::vector<std::string>());
    ASSERT_TRUE(drop());
  }
}

TEST_P(InBucket, AnAddDoesNotGoToATableThatTookThePlaceOfItsOwnMeanwhile) {
  auto table = create("a").value();
  ASSERT_TRUE(append(table, "b"));
  bucket_->before({"read", manifest(2), [&] {
                     EXPECT_TRUE(drop());
                     EXPECT_TRUE(append(create_again("c").value(), "d"));
                   }});
  auto late = append(table, "e");
  EXPECT_FALSE(late);
  EXPECT_EQ(contents(open().value()), "c d");
  EXPECT_EQ(missing(), std::vector<std::string>());
}

// Without new data files, less tells of the drop.
TEST_P(InBucket, ADeleteLeavesATableAloneThatTookThePlaceOfItsOwn) {
  const std::pair<std::string_view, std::string> kMoments[] = {
      {"put", "t/_transactions"}, {"put", "t/_versions/2"}, {"read", manifest(2)}};
  for (auto& [call, path] : kMoments) {
    SCOPED_TRACE(path);
    bool others_add = call == "read";
    auto table = create("a").value();
    EXPECT_TRUE(!others_add || append(table, "b"));
    auto replace = [&] {
      std::this_thread::sleep_for(100ms);  // until the delete has seen the table
      EXPECT_TRUE(drop());
      auto other = create_again("c");
      EXPECT_TRUE(other && (!others_add || append(*other, "d")));
    };
    // In a thread of its own, because a delete that fails cancels this one.
    bucket_->before({call, path, [&] { std::jthread(replace).join(); }});
    EXPECT_FALSE(commit(table, {1, op::Delete{.deleted_fragment_ids = {0}}}));
    EXPECT_EQ(contents(open().value()), others_add ? "c d" : "c");
    ASSERT_TRUE(drop());
  }
}

// Each round trip may cost a writer the next version number.
TEST_P(InBucket, AWriteIsCheckedWhileTransactionsAreRead) {
  auto table = create("a").value();
  ASSERT_TRUE(append(table, "b"));
  std::binary_semaphore checking(0);
  bool early = false;
  bucket_->before({"get", "t/_transactions/1-", [&] { early = checking.try_acquire_for(5s); }});
  auto check = [&](const Dataset& newest) -> Result<> {
    EXPECT_EQ(newest.version(), 2u);
    checking.release();
    return {};
  };
  auto made = commit(table, {1, op::Append{{new_rows(table, "c")}}}, {.check = check});
  ASSERT_TRUE(made) << made.error().display();
  EXPECT_TRUE(early);
}

using WithoutManifestStore = InBucket;
INSTANTIATE_TEST_SUITE_P(ManifestStore, WithoutManifestStore, testing::Values(false));

// Others may have moved the new rows to another file by then. That the first file is gone doesn't mean a drop.
TEST_P(WithoutManifestStore, AWriteWhoseAnswerComesLateKeepsItsFiles) {
  auto table = create("a").value();
  ASSERT_TRUE(change(table, "a", {1}));
  int moments = -1;  // before and after calls; -1: not yet counted
  bucket_->before({"put", manifest(3), [&] { moments = 0; }});
  bucket_->pause = [&] {
    if (moments < 0 || ++moments != 2) return;  // 2: the version is published
    moments = -1;
    auto newest = open().value();
    Fragment copy = new_rows(newest, "e");
    copy.id = 7;
    auto next = commit(newest, {newest.version(), op::Rewrite{{{{newest.fragments()[1].record()}, {copy}}}}});
    ASSERT_TRUE(next) << next.error().display();
    for (uint64_t version : {1, 2, 3}) make_older(version);
    bucket_->age_of_all = 1h;
    EXPECT_EQ(cleanup_old_versions(*next, {.older_than = 0s}).value().old_versions, 3u);
    std::this_thread::sleep_for(Versions::kQuickCommit);
  };
  auto made = change(table, "a", {2}, "d");
  bucket_->pause = {};
  ASSERT_TRUE(made) << made.error().display();
  EXPECT_EQ(contents(open().value()), "a-[1, 2] e");
  EXPECT_EQ(missing(), std::vector<std::string>());
}

// Who has won begins its next write at that moment, and would nearly always win again if others began later.
TEST_P(InBucket, AWriterThatLostTwiceBeginsWithTheNextVersion) {
  auto table = create("a").value();
  bucket_->before({"head", manifest(2), {}});
  bucket_->before({"head", manifest(2), [&] { EXPECT_TRUE(append(open().value(), "b")); }});
  std::vector<uint64_t> begun_on;
  auto made = write_to_newest(table, {}, [&](const Dataset& newest) -> Result<Dataset> {
    begun_on.push_back(newest.version());
    if (begun_on.size() == 3) return newest;
    std::this_thread::sleep_for(100ms);
    return fail(kRetryableCommitConflict, "another writer was first");
  });
  ASSERT_TRUE(made) << made.error().display();
  EXPECT_EQ(begun_on, (std::vector<uint64_t>{1, 1, 2}));
}

TEST_P(WithoutManifestStore, AWriteIsNotRepeatedOnATableThatTookThePlaceOfItsOwn) {
  auto table = create("a").value();
  ASSERT_TRUE(append(table, "b"));
  bucket_->before({"list", "t/_versions", [&] {
                     EXPECT_TRUE(drop());
                     EXPECT_TRUE(append(create_again("c").value(), "d"));
                   }});
  auto newest = latest_unless_dropped(table);
  EXPECT_TRUE(!newest && newest.error().is(kDatasetNotFound));
  EXPECT_EQ(contents(open().value()), "c d");
}

TEST_P(WithoutManifestStore, AWriteWhoseFateIsUnknownSaysSo) {
  const Error lost(kStoreBusy, "t", "the connection was closed");
  auto lose = [&](uint64_t version, bool for_good) {
    bucket_->before({"put", manifest(version), {}, lost});
    if (for_good)
      for (std::string_view call : {"head", "get", "head", "get"}) bucket_->before({call, manifest(version), {}, lost});
  };
  lose(1, true);
  EXPECT_TRUE(create("a").error().is(kUnknownOutcome));
  EXPECT_EQ(contents(open().value()), "a");
  lose(2, true);
  EXPECT_TRUE(append(open().value(), "b").error().is(kUnknownOutcome));
  lose(3, false);
  EXPECT_EQ(contents(append(open().value(), "c").value()), "a b c");
}

TEST_P(WithoutManifestStore, ATableThatGetsAManifestStoreKeepsItsNewestVersion) {
  ASSERT_TRUE(append(create("a").value(), "b"));
  auto place = place_with(std::make_shared<MemoryManifestStore>());
  ASSERT_TRUE(place->versions.find(1));
  EXPECT_EQ(contents(Dataset::load_latest(place).value()), "a b");
}

// Anything beside anything else. What is left must be whole, have each row that was promised since the last drop, and
// keep nobody from making a new table.
TEST_P(InBucket, WhateverMeets) {
  using Clock = std::chrono::steady_clock;
  struct Table {
    std::shared_ptr<const Dataset::Place> place;
    std::mutex mutex;
    std::map<std::string, Clock::time_point> added;  // when the write began
    Clock::time_point last_loss;                     // when rows may last have gone for a good reason
  };
  constexpr int kTables = 8, kWorkers = 4;
  bucket_->pause = [] {
    std::this_thread::sleep_for(std::chrono::milliseconds(random_below(20) ? random_below(3) : 150));
  };
  std::array<Table, kTables> tables;
  for (int i = 0; i < kTables; ++i) {
    auto manifest_store = manifest_store_ ? std::make_shared<MemoryManifestStore>() : nullptr;
    tables[i].place = std::make_shared<const Dataset::Place>(
        "t", StorePath().child(fmt::format("t{}", i)),
        std::make_shared<const ObjectStore>(
            i % 4 ? std::static_pointer_cast<StoreClient>(bucket_) : make_memory_store(), StoreOptions(),
            manifest_store),
        std::make_shared<Session>(), Cache::disabled());
  }
  const auto end = Clock::now() + 4s;
  auto work = [&](Table& table, const std::string& worker) {
    for (int round = 0; Clock::now() < end; ++round) {
      std::string name = fmt::format("{}-{}", worker, round);
      auto began = Clock::now();
      std::optional<Error> failed;
      auto note = [&](const auto& result) {
        if (!result) failed = result.error();
        return result.has_value();
      };
      auto lose = [&] {
        std::lock_guard lock(table.mutex);
        table.last_loss = Clock::now();
      };
      auto found = Dataset::load_latest(table.place);
      if (!found) {
        note(found);
        (void)table.place->store->put(data_file_path(table.place->base, name), {});
        if (note(commit(table.place, {0, op::Overwrite{{new_rows(name)}, schema_of({0, 1})}}))) {
          std::lock_guard lock(table.mutex);
          table.added.emplace(name, began);
        }
      } else if (uint64_t kind = random_below(20); kind < 12) {
        if (note(append(*found, name))) {
          std::lock_guard lock(table.mutex);
          table.added.emplace(name, began);
        }
      } else if (kind < 14) {
        note(Tags(*found).create(name, random_below(found->version()) + 1));
      } else if (kind < 16) {
        note(cleanup_old_versions(*found, {.older_than = 0s, .error_if_tagged_old_versions = false}));
      } else if (kind < 18) {
        note(commit(*found, {found->version(), op::Restore{random_below(found->version()) + 1}}));
        lose();
      } else {
        note(table.place->versions.drop());
        lose();
      }
      // Over a network, nobody can say any longer who made a version that was dropped.
      bool unknown = failed && failed->is(kUnknownOutcome) && table.place->store->traits().remote;
      bool expected = !failed || unknown || failed->is(kNotFound) || is_conflict(*failed) ||
                      failed->is(kDatasetNotFound) || failed->is(kVersionNotFound);
      EXPECT_TRUE(expected) << failed->display();
    }
  };
  {
    std::vector<std::jthread> workers;
    for (Table& table : tables)
      for (int i = 0; i < kWorkers; ++i) workers.emplace_back([&, i] { work(table, std::to_string(i)); });
  }
  bucket_->pause = {};
  for (Table& table : tables) {
    SCOPED_TRACE(table.place->base.text());
    auto newest = Dataset::load_latest(table.place);
    std::string rows = newest ? contents(*newest) + " " : "";
    for (auto& [name, began] : table.added)
      EXPECT_TRUE(began <= table.last_loss || rows.contains(name + " ")) << name << " is not among " << rows;
    if (newest) {
      EXPECT_EQ(missing(*table.place), std::vector<std::string>());
      for (auto& [name, tag] : std::map(Tags(*newest).list().value()))
        EXPECT_TRUE(newest->checkout(tag.version)) << name;
      EXPECT_TRUE(append(*newest, "z"));
      EXPECT_TRUE(table.place->versions.drop());
    }
    (void)table.place->store->put(data_file_path(table.place->base, "z"), {});
    EXPECT_TRUE(commit(table.place, {0, op::Overwrite{{new_rows("z")}, schema_of({0, 1})}}));
  }
}

using WithManifestStore = InBucket;
INSTANTIATE_TEST_SUITE_P(ManifestStore, WithManifestStore, testing::Values(true));

TEST_P(WithManifestStore, EntriesOfADroppedTableDoNotBlockItsName) {
  ASSERT_TRUE(create("a"));
  auto left = manifest_store_->entries;
  auto staged = left[1];
  staged.path = StorePath::parse(manifest(1) + "-" + make_uuid_text()).value();
  ASSERT_TRUE(drop());
  for (const VersionEntry& entry : {left[1], staged}) {
    manifest_store_->entries[1] = entry;
    EXPECT_TRUE(open().error().is(kDatasetNotFound));
    auto made = create("b");
    ASSERT_TRUE(made) << made.error().display();
    EXPECT_EQ(contents(open().value()), "b");
    ASSERT_TRUE(drop());
  }
  // Who drops the table removes the manifest while its version is being claimed.
  ASSERT_TRUE(create("c"));
  auto table = open().value();
  bucket_->before({"head", manifest(2), [&] { EXPECT_TRUE(drop()); }});
  (void)append(table, "d");
  EXPECT_TRUE(open().error().is(kDatasetNotFound));
  EXPECT_TRUE(create("e"));
}

// Who may write to the manifest store's table must not have the program read or remove anything else.
TEST_P(WithManifestStore, EntriesThatNameOtherObjectsAreRefused) {
  ASSERT_TRUE(create("a"));
  for (std::string path : {"payroll/backup.tar", "t/_versions/1.manifest-x/y", "t/data/a", "u/_versions/7.manifest"}) {
    auto object = StorePath::parse(path).value();
    ASSERT_TRUE(place_->store->put(object, Buffer::copy_of("x")));
    manifest_store_->entries[7] = {7, object};
    EXPECT_TRUE(open().error().is(kCorruptFile)) << path;
    EXPECT_TRUE(place_->store->exists(object).value()) << path;
  }
}

}  // namespace
}  // namespace tamber
