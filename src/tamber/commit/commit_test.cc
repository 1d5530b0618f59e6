#include "tamber/commit/commit.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "platform/runtime/stop.h"
#include "platform/store/testing.h"
#include "tamber-table/reuse.h"
#include "tamber/commit/testing.h"
#include "tamber/dataset/tags.h"

namespace tamber {
namespace {

// A folder of its own that goes with the test.
class Commit : public testing::TestWithParam<bool> {
 protected:
  Commit() { std::filesystem::create_directories(folder_); }
  ~Commit() override { std::filesystem::remove_all(folder_); }

  const std::string folder_ = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
  const std::string uri_ = folder_ + "/table";
};

TEST_P(Commit, VersionsFollowEachOtherAndNeverChange) {
  auto first = create(uri_, {new_rows("a")}, {.v2_manifest_paths = GetParam()});
  ASSERT_TRUE(first) << first.error().display();
  EXPECT_EQ(first->location().scheme, GetParam() ? NamingScheme::V2 : NamingScheme::V1);
  auto table = *first;
  for (int i = 2; i <= 12; ++i) {
    table = append(table, fmt::format("b{}", i)).value();
    EXPECT_EQ(table.version(), i);
  }
  EXPECT_EQ(table.location().scheme, first->location().scheme);

  // Nothing is remembered by a new session.
  auto opened = Dataset::open(uri_).value();
  EXPECT_EQ(opened.version(), 12u);
  EXPECT_EQ(opened.location().etag, table.location().etag);
  EXPECT_EQ(contents(opened), contents(table));
  EXPECT_EQ(opened.count_rows().value(), 120u);
  EXPECT_EQ(contents(opened.checkout(1).value()), "a");
  EXPECT_EQ(contents(Dataset::open(uri_, {.version = 2}).value()), "a b2");
  EXPECT_EQ(contents(first->latest().value()), contents(table));
  EXPECT_EQ(first->latest_version().value(), 12u);
  EXPECT_TRUE(opened.checkout(13).error().is(kNotFound));
  EXPECT_EQ(name_of(opened.transaction().value()->operation), "Append");

  auto versions = opened.versions().value();
  ASSERT_EQ(versions.size(), 12u);
  for (size_t i = 0; i < versions.size(); ++i) {
    EXPECT_EQ(versions[i].version, i + 1);
    EXPECT_GE(versions[i].timestamp, versions[i ? i - 1 : 0].timestamp);
  }

  auto restored = commit(opened, {12, op::Restore{1}}).value();
  EXPECT_EQ(restored.version(), 13u);
  EXPECT_EQ(contents(restored), "a");
  // Fragment ids that were in use are not given to other rows.
  EXPECT_EQ(append(restored, "c").value().fragments().back().id(), 12u);
}
INSTANTIATE_TEST_SUITE_P(NamingSchemes, Commit, testing::Bool());

TEST_F(Commit, WhatElseLiesInTheFolderIsPassedOver) {
  auto table = append(create(uri_).value(), "a").value();
  std::string versions = uri_ + "/_versions/";
  for (std::string name :
       {"x.tmp", "3.manifest-aa", "d9223372036854775808.manifest", ".tmp1-3.manifest", "nine.manifest"})
    ASSERT_TRUE(ObjectStore::local()->put(path_of_file(versions + name).value(), Buffer::copy_of("?")));
  EXPECT_EQ(Dataset::open(uri_).value().version(), 2u);
  EXPECT_EQ(table.versions().value().size(), 2u);
  EXPECT_EQ(append(table, "b").value().version(), 3u);
}

TEST_F(Commit, DetachedVersionsStandOutsideTheRow) {
  auto table = create(uri_, {new_rows("a")}, {.v2_manifest_paths = true}).value();
  auto detached = commit_detached(table, {1, op::Append{{new_rows("b")}}}).value();
  auto further = commit_detached(detached, {detached.version(), op::Append{{new_rows("c")}}}).value();
  EXPECT_TRUE(is_detached(detached.version()) && is_detached(further.version()));
  // Others don't meet them.
  auto opened = Dataset::open(uri_).value();
  EXPECT_EQ(opened.version(), 1u);
  EXPECT_EQ(opened.versions().value().size(), 1u);
  EXPECT_EQ(contents(append(table, "d").value()), "a d");
  EXPECT_EQ(contents(opened.checkout(detached.version()).value()), "a b");
  EXPECT_EQ(contents(Dataset::open(uri_, {.version = further.version()}).value()), "a b c");
  EXPECT_EQ(contents(commit_detached(further, {1, op::Restore{1}}).value()), "a");
  EXPECT_TRUE(append(detached, "c").error().is(kInvalidInput));

  auto old = create(uri_ + "1").value();
  EXPECT_EQ(commit_detached(old, {1, op::Append{}}).error().message(),
            "detached commits cannot be used with v1 manifest paths");
}

TEST_F(Commit, DamagedManifestsAreErrors) {
  auto table = append(create(uri_).value(), "a").value();
  Buffer good = table.store()->read(table.location().path).value();
  for (size_t length : {size_t(0), size_t(10), good.size() / 2, good.size() - 1}) {
    ASSERT_TRUE(table.store()->put(table.location().path, good.slice(0, length)));
    EXPECT_FALSE(Dataset::open(uri_)) << length;
  }
  for (size_t at = 0; at < good.size(); ++at) {
    MutableBuffer damaged;
    damaged.append(good.text());
    damaged.data()[at] ^= 0x55;
    ASSERT_TRUE(table.store()->put(table.location().path, std::move(damaged).freeze()));
    table.cache().clear();
    (void)Dataset::open(uri_);  // an error or another reading, never worse
  }
}

TEST_F(Commit, WritersOfOneVersion) {
  auto table = create(uri_, {new_rows("a"), new_rows("b")}).value();

  // Nobody is disturbed by rows that come in elsewhere.
  ASSERT_TRUE(append(table, "c"));
  ASSERT_TRUE(append(table, "d"));

  // Deletions in one fragment are joined.
  ASSERT_TRUE(change(table, "a", {1}));
  auto joined = change(table, "a", {2, 3});
  ASSERT_TRUE(joined) << joined.error().display();
  EXPECT_EQ(contents(*joined), "a-[1, 2, 3] b c d");
  EXPECT_EQ(joined->count_rows().value(), 37u);

  // But nobody changes a row twice.
  auto twice = change(table, "a", {3, 4}, "e");
  ASSERT_FALSE(twice);
  EXPECT_TRUE(twice.error().is(kRetryableCommitConflict));
  EXPECT_TRUE(twice.error().message().ends_with("(both modified rows at addresses [3]). Please retry"))
      << twice.error().message();
  EXPECT_TRUE(change(table, "a", {5}, {}, false).error().is(kRetryableCommitConflict));

  // Together they may delete a fragment's last row.
  auto empty = change(table, "a", {0, 4, 5, 6, 7, 8, 9}, "e").value();
  EXPECT_EQ(contents(empty), "b c d e");

  // Each of two who replace all rows of a fragment must see the other's.
  std::vector<uint32_t> all = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
  ASSERT_TRUE(change(table, "b", all, "f"));
  EXPECT_TRUE(change(table, "b", all, "g").error().is(kRetryableCommitConflict));
  EXPECT_EQ(contents(table.latest().value()), "c d e f");

  EXPECT_TRUE(commit(table, {1, op::Append{{new_rows("h")}}}, {.storage_version = FileVersion::V2_1})
                  .error()
                  .is(kInvalidInput));
  // The table's own format, which it calls by another name.
  Manifest manifest = *table.latest().value().manifest();
  ++manifest.version;
  manifest.data_format.version = "stable";
  ASSERT_TRUE(table.place()->versions.publish(manifest, {}, table.location().scheme).value());
  Dataset stable = table.latest().value();
  EXPECT_TRUE(
      commit(stable, {stable.version(), op::Append{{new_rows(stable, "h")}}}, {.storage_version = FileVersion::V2_0}));
}

TEST_F(Commit, OnlyOneCreatesATable) {
  EXPECT_TRUE(Dataset::open(uri_).error().is(kDatasetNotFound));
  EXPECT_TRUE(commit(uri_, {0, op::Append{{new_rows("a")}}}).error().is(kDatasetNotFound));
  std::atomic<int> made = 0;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&] {
        auto table = create(uri_, {new_rows("a")});
        if (table)
          ++made;
        else
          EXPECT_TRUE(table.error().is(kDatasetAlreadyExists)) << table.error().display();
      });
  }
  EXPECT_EQ(made, 1);
  // Not even when the first version is gone.
  auto table = Dataset::open(uri_).value();
  ASSERT_TRUE(append(table, "b"));
  ASSERT_TRUE(table.store()->remove(table.location().path));
  EXPECT_TRUE(create(uri_).error().is(kDatasetAlreadyExists));
  EXPECT_EQ(contents(Dataset::open(uri_).value()), "a b");
}

TEST_F(Commit, APublicationWhoseAnswerWasLostCountsOnce) {
  auto table = create(uri_).value();
  Transaction transaction{1, op::Append{{new_rows(table, "a")}}};
  auto once = commit(table, transaction).value();
  ASSERT_TRUE(append(table, "b"));
  auto again = commit(table, transaction).value();
  EXPECT_EQ(again.version(), once.version());
  EXPECT_EQ(contents(again.latest().value()), "a b");
}

TEST_F(Commit, ATableThatWasDroppedMeanwhile) {
  auto table = append(create(uri_).value(), "a").value();
  std::filesystem::remove_all(uri_);
  EXPECT_TRUE(append(table, "b").error().is(kDatasetNotFound));
  auto other = append(create(uri_).value(), "c").value();
  EXPECT_TRUE(append(table, "b").error().is(kDatasetNotFound));
  EXPECT_EQ(contents(other.latest().value()), "c");

  // Nor do the times of files tell one from the other: both may be made within one tick.
  std::filesystem::path folder = uri_ + "/_versions";
  auto time = std::filesystem::last_write_time(folder);
  std::filesystem::remove_all(uri_);
  auto last = append(create(uri_).value(), "d").value();
  std::filesystem::last_write_time(folder, time);
  EXPECT_EQ(contents(other.latest().value()), "d");
  EXPECT_TRUE(append(other, "e").error().is(kDatasetNotFound));
}

// Its columns may have the same field ids in another order.
TEST_F(Commit, ATableWhoseVersionsWereCleanedUpMayBeAnother) {
  auto old = append(create(uri_).value(), "a").value();
  std::filesystem::remove_all(uri_);
  auto table = append(append(create(uri_).value(), "b").value(), "c").value();
  for (uint64_t version : {1, 2}) ASSERT_TRUE(table.store()->remove(table.checkout(version).value().location().path));
  EXPECT_TRUE(append(old, "d").error().is(kRetryableCommitConflict));
  EXPECT_EQ(contents(table.latest().value()), "b c");
}

TEST_F(Commit, AWriteGoesOnIfOnlyTheVersionThatItReadWasCleanedUp) {
  auto read = append(create(uri_).value(), "a").value();
  ASSERT_TRUE(append(append(read, "b").value(), "c"));
  for (uint64_t version : {1, 2}) ASSERT_TRUE(read.store()->remove(read.checkout(version).value().location().path));
  auto made = change(read, "a", {1});
  ASSERT_TRUE(made) << made.error().display();
  EXPECT_EQ(contents(*made), "a-[1] b c");
}

// Its writer stood still, and died before it could withdraw it.
TEST_F(Commit, AWriteDoesNotGoOnWithAVersionThatCameTooLate) {
  auto read = append(create(uri_).value(), "a").value();
  StorePath third = append(read, "b").value().location().path;
  Buffer late = read.store()->read(third).value();
  ASSERT_TRUE(read.store()->remove(third));
  ASSERT_TRUE(append(change(read, "a", {1}).value(), "c"));
  for (uint64_t version : {1, 2, 3}) ASSERT_TRUE(read.store()->remove(read.checkout(version).value().location().path));
  ASSERT_TRUE(read.store()->put(third, late));
  EXPECT_FALSE(change(read, "a", {1}));
  EXPECT_EQ(contents(read.latest().value()), "a-[1] c");
}

// As if the lock on the versions was not to be had.
TEST_F(Commit, AVersionBehindNewerOnesIsWithdrawn) {
  auto table = create(uri_).value();
  auto second = append(table, "a").value();
  bool stood_still = false;
  CommitOptions options{.check = [&](const Dataset&) -> Result<> {
    if (std::exchange(stood_still, true)) return {};
    auto third = TRY(append(second, "b"));
    TRY(append(third, "c"));
    TRY(table.store()->remove(second.location().path));
    return table.store()->remove(third.location().path);
  }};
  auto late = commit(table, {1, op::Append{{new_rows(table, "d")}}}, options);
  ASSERT_FALSE(late);
  EXPECT_TRUE(late.error().is(kRetryableCommitConflict)) << late.error().display();
  EXPECT_TRUE(table.checkout(3).error().is(kNotFound));
  EXPECT_EQ(contents(table.latest().value()), "a b c");
}

struct StoreOfMany final : ForwardingStore {
  std::function<void()> before_look;  // at a manifest
  Result<ObjectInfo> head(const StorePath& path) override {
    if (path.parent().name() == "_versions" && before_look) std::exchange(before_look, nullptr)();
    return ForwardingStore::head(path);
  }
};

TEST_F(Commit, ATableIsNotDroppedWhenAllVersionsOfAListAreCleanedUp) {
  auto client = std::make_shared<StoreOfMany>();
  client->shape.lists_in_order = false;
  auto place = std::make_shared<const Dataset::Place>("t", StorePath().child("t"),
                                                      std::make_shared<const ObjectStore>(client, StoreOptions()),
                                                      std::make_shared<Session>(), Cache::disabled());
  Manifest empty = version_of({});
  Dataset table = Dataset::load(place, *place->versions.publish(empty, {}, NamingScheme::V2).value()).value();
  table = append(table, "a").value();
  Dataset newest = append(table, "b").value();
  std::vector<op::Rewrite::Group> groups{{{table.fragments()[0].record()}, {new_rows(table, "c")}}};
  client->before_look = [&] {
    ASSERT_TRUE(append(newest, "d"));
    for (const Dataset& old : {table, newest}) ASSERT_TRUE(client->remove(old.location().path));
  };
  auto removed = remove_conflicting(table, newest, {}, groups);
  ASSERT_TRUE(removed) << removed.error().display();
  EXPECT_FALSE(client->before_look);
  EXPECT_TRUE(removed->empty());
}

TEST_F(Commit, AnOptimizedIndexDoesNotBringBackOneThatIsGone) {
  Dataset table = create(uri_, {new_rows("a")}).value();
  auto make_index = [&] {
    IndexMetadata index = index_on(0, RoaringBitmap{0});
    EXPECT_TRUE(table.store()->put(index_path(table.base(), index.uuid).child("index.idx"), {}));
    return index;
  };
  IndexMetadata old = make_index();
  struct Case {
    int line;
    op::CreateIndex others, own;
    bool stands;
  };
  const Case cases[] = {
      {__LINE__, {{}, {old}}, {{make_index()}, {old}}, false},
      {__LINE__, {{}, {old}}, {{old, make_index()}}, false},
      {__LINE__, {{make_index()}}, {{make_index()}, {old}}, false},
      {__LINE__, {{make_index()}}, {{old, make_index()}}, false},
      // Neither goes on with the old one.
      {__LINE__, {{make_index()}}, {{make_index()}}, true},
      {__LINE__, {{}, {old}}, {{}, {old}}, true},
  };
  for (auto& [line, others, own, stands] : cases) {
    SCOPED_TRACE(fmt::format("line {}", line));
    table = commit(table.latest().value(), {0, op::CreateIndex{{old}}}).value();
    ASSERT_TRUE(commit(table, {table.version(), others}));
    auto made = commit(table, {table.version(), own});
    EXPECT_EQ(made.has_value(), stands);
    EXPECT_TRUE(made || made.error().is(kRetryableCommitConflict));
  }
}

TEST_F(Commit, TheNewestVersionIsKnownWithoutTheNamesOfAll) {
  auto table = append(create(uri_).value(), "a").value();
  const Versions& versions = table.place()->versions;
  EXPECT_TRUE(versions.is_still_newest(table.location()));
  std::filesystem::path folder = uri_ + "/_versions";
  auto time = std::filesystem::last_write_time(folder);
  auto other = append(Dataset::open(uri_).value(), "b").value();
  auto now = std::filesystem::last_write_time(folder);
  std::filesystem::last_write_time(folder, time);  // both within one tick
  EXPECT_FALSE(versions.is_still_newest(table.location()));
  std::filesystem::last_write_time(folder, now);
  EXPECT_FALSE(versions.is_still_newest(table.location()));
  EXPECT_TRUE(versions.is_still_newest(other.location()));
  EXPECT_EQ(table.latest().value().version(), other.version());

  // Something happened, but no new version; a look at the names tells.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  ASSERT_TRUE(table.store()->remove(manifest_path(table.base(), 1, NamingScheme::V1)));
  EXPECT_FALSE(versions.is_still_newest(other.location()));
  EXPECT_TRUE(versions.is_still_newest(other.latest().value().location()));
  // Where only whole seconds are counted, a lot may have happened in one.
  std::filesystem::last_write_time(folder, std::chrono::floor<std::chrono::seconds>(now));
  EXPECT_FALSE(versions.is_still_newest(other.latest().value().location()));
  std::filesystem::remove_all(uri_);
  EXPECT_FALSE(versions.is_still_newest(other.location()));
}

// As programs do that give all manifests the names of the other scheme.
TEST_F(Commit, ANumberIsUsedOnceWhateverTheNamesOfManifests) {
  auto table = append(create(uri_).value(), "a").value();
  for (uint64_t version : {1, 2})
    ASSERT_TRUE(table.store()->client().rename(manifest_path(table.base(), version, NamingScheme::V1),
                                               manifest_path(table.base(), version, NamingScheme::V2)));
  auto third = append(table, "b").value();
  EXPECT_EQ(third.location().scheme, NamingScheme::V2);
  EXPECT_EQ(contents(table.checkout(1).value()), "");
  // Who looked before all that publishes at the same moment.
  Manifest late = *table.manifest();
  late.version = 3;
  EXPECT_FALSE(table.place()->versions.publish(late, {}, NamingScheme::V1).value());
  EXPECT_EQ(contents(append(table, "c").value()), "a b c");
}

TEST_F(Commit, WhoNeedsAnOldVersionWaitsForCleanups) {
  auto table = append(create(uri_).value(), "a").value();
  auto cleanup = table.place()->versions.lock_exclusive({}).value();
  ASSERT_TRUE(cleanup);
  CancellationScope impatient(Stop::within(std::chrono::milliseconds(20)));
  EXPECT_TRUE(commit(table, {2, op::Restore{1}}).error().is(kTimedOut));
  EXPECT_TRUE(Tags(table).create("first", 1).error().is(kTimedOut));
  EXPECT_TRUE(append(table, "b"));  // takes no harm
}

TEST_F(Commit, VersionsThatCannotBeChecked) {
  auto table = create(uri_).value();
  auto second = append(table, "a").value();
  auto third = append(second, "b").value();
  ASSERT_TRUE(table.store()->remove(second.location().path));
  EXPECT_TRUE(append(table, "c").error().is(kRetryableCommitConflict));
  EXPECT_EQ(contents(append(third, "c").value()), "a b c");

  // A damaged transaction stands in the way of those alone who have to know it.
  StorePath file = transaction_path(third.base(), *third.manifest()->transaction_file);
  ASSERT_TRUE(third.store()->put(file, Buffer::copy_of("?")));
  auto late = Dataset::open(uri_, {.version = 3}).value();
  ASSERT_TRUE(third.store()->put(file.parent().child(*append(late, "d").value().manifest()->transaction_file),
                                 Buffer::copy_of("?")));
  auto blocked = commit(Dataset::open(uri_, {.version = 4}).value(), {4, op::Append{{new_rows("e")}}});
  EXPECT_TRUE(blocked.error().is(kRetryableCommitConflict));
  EXPECT_EQ(contents(append(late.latest().value(), "e").value()), "a b c d e");
}

class FailingManifestStore final : public ExternalManifestStore {
 public:
  explicit FailingManifestStore(Failure& call) : call(call) {}

  Result<std::optional<VersionEntry>> latest(const std::string&) override {
    return call([&]() -> Result<std::optional<VersionEntry>> {
      return entries_.empty() ? std::nullopt : std::optional(entries_.rbegin()->second);
    });
  }
  Result<std::optional<VersionEntry>> find(const std::string&, uint64_t version) override {
    return call([&]() -> Result<std::optional<VersionEntry>> {
      return entries_.contains(version) ? std::optional(entries_[version]) : std::nullopt;
    });
  }
  Result<bool> insert(const std::string&, const VersionEntry& entry) override {
    return call([&]() -> Result<bool> { return entries_.emplace(entry.version, entry).second; });
  }
  Result<> replace(const std::string&, const VersionEntry& entry) override {
    return call([&]() -> Result<> { return entries_.at(entry.version) = entry, Result<>(); });
  }
  Result<> remove(const std::string&, const VersionEntry& entry) override {
    return call([&]() -> Result<> {
      std::erase_if(entries_, [&](auto& one) { return one.first == entry.version && one.second.path == entry.path; });
      return {};
    });
  }
  Result<> remove_all(const std::string&) override {
    return call([&]() -> Result<> { return entries_.clear(), Result<>(); });
  }

 private:
  Failure& call;
  std::map<uint64_t, VersionEntry> entries_;
};

TEST_F(Commit, WhicheverCallOfTheStoreFails) {
  int failures = 0;
  for (auto [afterwards, with_manifest_store] : {std::pair(false, false), {true, false}, {false, true}, {true, true}})
    for (size_t step = 1; step < std::size(kSteps); ++step)
      for (int n = 1;; ++n) {
        SCOPED_TRACE(fmt::format("call {} of step {}{}", n, step, afterwards ? ", afterwards" : "") +
                     (with_manifest_store ? ", with a manifest store" : ""));
        Failure failure{.afterwards = afterwards};
        auto client = std::make_shared<FailingStore>(failure);
        auto manifest_store = with_manifest_store ? std::make_shared<FailingManifestStore>(failure) : nullptr;
        client->shape = {.lists_in_order = n % 2 == 0, .at_once = 4};
        auto place = std::make_shared<const Dataset::Place>(
            "t", StorePath().child("t"), std::make_shared<const ObjectStore>(client, StoreOptions(), manifest_store),
            std::make_shared<Session>(), Cache::disabled());
        Manifest empty = version_of({});
        auto location = place->versions.publish(empty, {}, NamingScheme::V2).value();
        Dataset table = Dataset::load(place, *location).value();
        for (size_t before = 1; before < step; ++before) table = make_step(table, before).value();

        failure.failing = n;
        auto made = make_step(table, step);
        bool called = failure.failing == 0;
        failure.failing = 0;
        std::string seen = contents(table.latest().value());
        if (made)
          EXPECT_EQ(seen, kSteps[step]);
        else if (!afterwards)
          EXPECT_EQ(seen, kSteps[step - 1]);
        else
          EXPECT_TRUE(seen == kSteps[step] || seen == kSteps[step - 1]) << seen;
        EXPECT_TRUE(append(table.latest().value(), "z"));
        if (!called) break;
        failures += !made;  // reads are tried again
      }
  EXPECT_GT(failures, 20);
}

// A request that was repeated finds what it made itself, and then nobody can say whose that is.
TEST_F(Commit, DoesNotTakeItsOwnVersionForAnother) {
  Failure none;
  auto client = std::make_shared<FailingStore>(none);
  auto place = std::make_shared<const Dataset::Place>("t", StorePath().child("t"),
                                                      std::make_shared<const ObjectStore>(client, StoreOptions()),
                                                      std::make_shared<Session>(), Cache::disabled());
  Manifest empty = version_of({});
  Dataset table = Dataset::load(place, *place->versions.publish(empty, {}, NamingScheme::V2).value()).value();
  client->answer = [&](const StorePath& path, Result<std::string> put) -> Result<std::string> {
    if (path.parent().name() != "_versions") return put;
    auto made = Dataset::load(place, place->versions.latest().value()).value();
    EXPECT_TRUE(client->remove(transaction_path(table.base(), *made.manifest()->transaction_file)));
    return fail(kObjectExists, path.text(), "it is there");
  };
  auto made = append(table, "a");
  ASSERT_FALSE(made);
  EXPECT_TRUE(made.error().is(kUnknownOutcome)) << made.error().display();
  EXPECT_EQ(contents(table.latest().value()), "a");
}

// A machine may sleep for weeks in the middle of a write, and another one clean up meanwhile.
TEST_F(Commit, NeverNamesFilesThatWereRemovedMeanwhile) {
  auto table = create(uri_, {new_rows("a")}).value();
  EXPECT_TRUE(commit(table, {1, op::Append{{new_rows("gone")}}}).error().is(kRetryableCommitConflict));

  auto deleted = table.fragments()[0].delete_rows(std::vector<uint32_t>{1, 2}).value();
  std::filesystem::remove_all(uri_ + "/_deletions");
  EXPECT_TRUE(commit(table, {1, op::Delete{{*deleted}, {}, "x"}}).error().is(kRetryableCommitConflict));
  EXPECT_TRUE(
      commit(table, {1, op::CreateIndex{{index_on(0, RoaringBitmap{0})}}}).error().is(kRetryableCommitConflict));
  EXPECT_EQ(contents(table.latest().value()), "a");
}

// An index that somebody builds meanwhile may still speak for the fragment that is gone.
TEST_F(Commit, AnEmptiedTableGivesOutNewFragmentIds) {
  auto table = append(create(uri_).value(), "a").value();
  ASSERT_EQ(table.fragments()[0].id(), 0u);
  table = commit(table, {table.version(), op::Delete{{}, {0}, "true"}}).value();
  EXPECT_GT(append(table, "b").value().fragments()[0].id(), 0u);
}

TEST_F(Commit, JoinedDeletionsKeepTheColumnsOfTheSameWrite) {
  auto table = append(create(uri_).value(), "a").value();
  ASSERT_TRUE(change(table, "a", {1}));
  Fragment record = *table.fragments()[0].delete_rows(std::vector<uint32_t>{2}).value();
  (void)new_rows(table, "new values");
  record.files[0].fields = {0, -2};
  record.files.push_back({.path = "new values", .fields = {1}, .column_indices = {0}, .version = {2, 0}, .size = 100});
  CommitOptions options{.affected_rows = RowIdTreeMap()};
  options.affected_rows->insert(row_address(0, 2));
  auto joined = commit(table, {table.version(), op::Update{{}, {record}, {}}}, options);
  ASSERT_TRUE(joined) << joined.error().display();
  EXPECT_EQ(contents(*joined), "a-[1, 2]");
  EXPECT_EQ(joined->fragments()[0].record().files.size(), 2u);
}

TEST_F(Commit, FeaturesOfTheFutureAreLeftAlone) {
  auto table = create(uri_).value();
  for (bool reader : {false, true}) {
    Manifest manifest = *table.latest().value().manifest();
    ++manifest.version;
    (reader ? manifest.flags.reader : manifest.flags.writer) = 16;
    ASSERT_TRUE(table.place()->versions.publish(manifest, {}, NamingScheme::V1).value());
    EXPECT_EQ(table.latest().has_value(), !reader);
    EXPECT_FALSE(append(table, "a"));
  }
}

// Neither knew of the other, and the stored transactions don't say what the records do.
TEST_F(Commit, KeepsWhatTwoCompactionsLeftForIndexesToFollow) {
  Dataset table = create(uri_, {new_rows("a"), new_rows("b")}).value();
  IndexMetadata index = index_on(0, RoaringBitmap{0, 1});
  ASSERT_TRUE(table.store()->put(index_path(table.base(), index.uuid).child("index.idx"), {}));
  table = commit(table, {table.version(), op::CreateIndex{{index}}}).value();
  auto compact = [&](uint64_t old, uint64_t id) {
    op::Rewrite::Group group{{table.fragment(old)->record()}, {new_rows(table, std::to_string(id))}};
    group.new_fragments[0].id = id;
    RowIdTreeMap kept;
    kept.insert_range(row_address(old, 0), row_address(old, 10));
    PendingCompactions pending;
    *pending.add_versions()->add_groups() = pending_group(kept, group.old_fragments, group.new_fragments);
    auto record = write_pending(*table.store(), table.base(), pending, {}, table.version(), nullptr).value();
    return commit(table, {table.version(), op::Rewrite{{group}, {}, record}});
  };
  ASSERT_TRUE(compact(0, 7));
  Dataset both = compact(1, 8).value();
  EXPECT_EQ(both.indices()->at(0).fragment_bitmap, (RoaringBitmap{7, 8}));
  ASSERT_EQ(both.indices()->size(), 2u);
  auto moves = compactions(read_pending(*both.store(), both.base(), both.indices()->at(1)).value()).value();
  EXPECT_EQ(moves.size(), 2u);
}

}  // namespace
}  // namespace tamber
