#include "tamber/commit/cleanup.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "tamber-table/deletion_file.h"
#include "tamber/commit/process_testing.h"
#include "tamber/commit/testing.h"
#include "tamber/dataset/tags.h"

namespace tamber {
namespace {

using namespace std::chrono_literals;
using std::chrono::days;
namespace fs = std::filesystem;

void put_file(const std::string& path, days age = {}) {
  fs::create_directories(fs::path(path).parent_path());
  std::ofstream(path) << path;
  fs::last_write_time(path, fs::file_time_type::clock::now() - age);
}

std::set<std::string> files_in(const std::string& folder) {
  std::set<std::string> files;
  for (auto& entry : fs::recursive_directory_iterator(folder))
    if (entry.is_regular_file()) files.insert(fs::relative(entry.path(), folder));
  return files;
}

// Rows in a file that exists, other than those of the tests of commits.
Result<Dataset> append_file(const Dataset& table, const std::string& name, days age = {}) {
  put_file(file_name(data_file_path(table.base(), name)), age);
  return append(table, name);
}

// Which files the versions of a table name that are not there.
std::vector<std::string> missing(const Dataset& table) {
  std::vector<std::string> names;
  for (auto& info : std::vector(table.versions().value())) {
    auto version = table.checkout(info.version).value();
    std::vector<StorePath> files = {transaction_path(version.base(), version.manifest()->transaction_file.value())};
    for (auto& fragment : version.fragments()) {
      for (auto& file : fragment.record().files) files.push_back(fragment.path_of(file));
      if (auto& deletions = fragment.record().deletion_file)
        files.push_back(deletion_file_path(version.base(), fragment.id(), *deletions));
    }
    for (auto& index : *version.indices()) files.push_back(index_path(version.base(), index.uuid).child("index.idx"));
    for (auto& file : files)
      if (!version.store()->exists(file).value()) names.push_back(fmt::format("{} of {}", file.name(), info.version));
  }
  return names;
}

std::vector<uint64_t> versions_of(const Dataset& table) {
  std::vector<uint64_t> versions;
  for (auto& info : std::vector(table.versions().value())) versions.push_back(info.version);
  return versions;
}

class Cleanup : public testing::Test {
 protected:
  ~Cleanup() override { fs::remove_all(uri_); }

  // A version as if it had been made before.
  void make_older(const Dataset& table, uint64_t version, std::chrono::nanoseconds age) {
    auto path = table.checkout(version).value().location().path;
    auto file = read_manifest(*table.store(), path).value();
    file.manifest.timestamp -= age.count();
    ASSERT_TRUE(table.store()->put(path, encode_manifest(file.manifest, file.indices).value()));
  }

  const std::string uri_ = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
};

TEST_F(Cleanup, RemovesWhatNothingNeedsAndIsOurs) {
  auto table = create(uri_).value();
  table = append_file(table, "old.tamber").value();
  table = append_file(table, "new.tamber").value();
  table = change(table, "old.tamber", {1, 2}).value();
  table = change(table, "old.tamber", {0, 3, 4, 5, 6, 7, 8, 9}).value();
  table = change(table, "new.tamber", {1}).value();
  IndexMetadata first = index_on(0, RoaringBitmap({1})), second = index_on(0, RoaringBitmap({1}));
  for (auto& index : {first, second}) put_file(fmt::format("{}/_indices/{}/index.idx", uri_, to_text(index.uuid)));
  table = commit(table, {table.version(), op::CreateIndex{{first}}}).value();
  table = commit(table, {table.version(), op::CreateIndex{{second}, {first}}}).value();

  std::string uuid = make_uuid_text();
  struct Stray {
    std::string name;
    days age;
    bool goes;
  };
  const Stray strays[] = {
      {"data/lost.tamber", days(8), true},
      {"data/busy.tamber", days(3), false},
      {"data/.tmp" + uuid + "-x.tamber", days(8), true},
      {"data/notes.txt", days(99), false},
      {"data/mine/t.tamber/data/x.tamber", days(99), false},
      {"database/x.tamber", days(99), false},
      {"_deletions/1-1-1.bin", days(8), true},
      {"_deletions/1-1-2.arrow", days(3), false},
      {"_transactions/1-x.txn", days(8), true},
      {"_transactions/1-y.txn", days(3), false},
      {"_indices/" + uuid + "/deep/x.idx", days(8), true},
      {"_indices/" + make_uuid_text() + "/x.idx", days(3), false},
      {"_indices/mine/x.idx", days(99), false},
      {"_indices/readme", days(99), false},
      {"_versions/.tmp" + uuid + "-3.manifest", days(8), true},
      {"_versions/3.manifest-" + uuid, days(8), true},
      {"_versions/4.manifest-" + uuid, days(3), false},
      {"_versions/notes", days(99), false},
      {"_refs/tags/notes", days(99), false},
      {"_refs/tags/.tmp" + uuid + "-x.json", days(8), true},
  };
  for (auto& stray : strays) put_file(uri_ + "/" + stray.name, stray.age);

  auto before = files_in(uri_);
  auto sizes = [&](const std::set<std::string>& files) {
    uint64_t sum = 0;
    for (auto& file : files) sum += fs::file_size(uri_ + "/" + file);
    return sum;
  };
  uint64_t size = sizes(before);
  auto removed = cleanup_old_versions(table, {.older_than = 0s}).value();
  EXPECT_EQ(removed.old_versions, 7u);

  std::set<std::string> expected = {"data/new.tamber", fmt::format("_versions/{}.manifest", table.version()),
                                    "_transactions/" + *table.manifest()->transaction_file,
                                    fmt::format("_indices/{}/index.idx", to_text(second.uuid)),
                                    deletion_file_path({}, 1, *table.fragments()[0].record().deletion_file).text()};
  for (auto& stray : strays)
    if (!stray.goes) expected.insert(stray.name);
  auto left = files_in(uri_);
  EXPECT_EQ(left, expected);
  EXPECT_EQ(removed.bytes_removed, size - sizes(left));
  EXPECT_EQ(missing(table), std::vector<std::string>());
  EXPECT_FALSE(fs::exists(fmt::format("{}/_indices/{}", uri_, to_text(first.uuid))));

  removed = cleanup_old_versions(table, {.older_than = 0s, .delete_unverified = true}).value();
  EXPECT_EQ(removed.old_versions, 0u);
  for (auto& stray : strays)
    if (stray.age == days(3)) expected.erase(stray.name);
  EXPECT_EQ(files_in(uri_), expected);
  EXPECT_EQ(contents(append_file(table, "next.tamber").value()), "new.tamber-[1] next.tamber");
}

// Other writers may name files so that their paths need escaping.
TEST_F(Cleanup, SparesFilesWithAnyName) {
  auto table = append_file(create(uri_).value(), "rows/1.tamber", days(8)).value();
  auto version = read_manifest(*table.store(), table.location().path).value();
  version.manifest.transaction_file = "writes/1.txn";
  ASSERT_TRUE(table.store()->put(table.location().path, encode_manifest(version.manifest, {}).value()));
  put_file(file_name(transaction_path(table.base(), "writes/1.txn")), days(8));
  table = Dataset::open(uri_).value();
  EXPECT_EQ(cleanup_old_versions(table, {.older_than = 0s}).value().old_versions, 1u);
  EXPECT_EQ(missing(table), std::vector<std::string>());
}

TEST_F(Cleanup, GoesByAgeAndSparesWhatComesAfterTheHandle) {
  auto second = append(create(uri_).value(), "a").value();
  auto table = second;
  for (int i = 3; i <= 6; ++i) table = append(table, fmt::format("{}", i)).value();
  for (auto [version, age] : {std::pair(1, days(10)), {2, days(9)}, {3, days(8)}, {4, days(6)}})
    make_older(table, version, age);
  second = Dataset::open(uri_, {.version = 2}).value();
  EXPECT_FALSE(cleanup_old_versions(table, {.older_than = std::chrono::years(300'000)}));
  EXPECT_EQ(cleanup_old_versions(table, {.older_than = std::chrono::years(3'000)}).value().old_versions, 0u);
  auto counted = [](const Dataset& table, days age) {
    auto count = count_versions(table, age).value();
    return fmt::format("{} of {}", count.old, count.all);
  };
  EXPECT_EQ(counted(table, days(20)), "0 of 6");
  EXPECT_EQ(counted(table, days(7)), "3 of 6");
  make_older(table, 1, -days(100));  // the clock was ahead
  EXPECT_EQ(counted(table, days(7)), "3 of 6");
  make_older(table, 1, days(100));
  EXPECT_EQ(counted(table, days(0)), "5 of 6");
  EXPECT_EQ(counted(second, days(7)), "1 of 2");

  EXPECT_EQ(cleanup_old_versions(second).value().old_versions, 1u);
  EXPECT_EQ(versions_of(table), (std::vector<uint64_t>{2, 3, 4, 5, 6}));
  EXPECT_EQ(cleanup_old_versions(table).value().old_versions, 2u);
  EXPECT_EQ(versions_of(table), (std::vector<uint64_t>{4, 5, 6}));
  EXPECT_EQ(counted(table, days(7)), "0 of 3");
  // A handle of what is gone removes nothing, nor does one of a table that another one took the place of.
  EXPECT_EQ(cleanup_old_versions(second, {.older_than = 0s}).value().old_versions, 0u);
  fs::remove_all(uri_);
  auto other = append(create(uri_).value(), "b").value();
  EXPECT_TRUE(cleanup_old_versions(table, {.older_than = 0s}).error().is(kDatasetNotFound));
  EXPECT_EQ(versions_of(other), (std::vector<uint64_t>{1, 2}));
}

// Each write of blobs leaves a version of their table, which lists all its files. A write that goes on without its lock
// may be about to refer to the last of them.
TEST_F(Cleanup, RemovesVersionsOfTheBlobTableAfterTenMinutes) {
  auto table = commit(uri_, {0, op::Overwrite{{}, schema_of({0})}, op::Overwrite{{}, schema_of({1})}}).value();
  std::vector<Dataset> blobs{*table.blobs().value()};
  for (std::chrono::minutes age : {11min, 9min, 11min}) {
    table = commit(table, {table.version(), op::Append{}, op::Append{}}).value();
    blobs.push_back(*table.blobs().value());
    make_older(blobs.back(), blobs.back().version(), age);
  }
  ASSERT_TRUE(cleanup_old_versions(table, {.older_than = 0s}));
  std::vector<bool> there;
  for (const Dataset& version : blobs) there.push_back(fs::exists(file_name(version.location().path)));
  EXPECT_EQ(there, (std::vector<bool>{true, false, true, true}));  // the last one is needed
}

TEST_F(Cleanup, SparesTaggedAndDetachedVersions) {
  auto table = append_file(create(uri_).value(), "a.tamber").value();
  auto tagged = table;
  table = append_file(change(table, "a.tamber", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}).value(), "b.tamber").value();
  // A version that nothing follows, over rows that the others have no longer.
  Manifest apart = *table.manifest();
  apart.version = (uint64_t(1) << 63) + 5;
  ASSERT_TRUE(table.place()->versions.publish(apart, {}, NamingScheme::V1).value());
  table = change(table, "b.tamber", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}).value();
  Tags tags(table);
  ASSERT_TRUE(tags.create("good", 2) && tags.create("also", 2) && tags.create("now", 5));

  auto refused = cleanup_old_versions(table, {.older_than = 0s});
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().display(),
            "Cleanup error: 2 tagged version(s) have been marked for cleanup. Either set "
            "`error_if_tagged_old_versions=false` or delete the following tag(s) to enable cleanup: {\"also\": 2, "
            "\"good\": 2}");
  EXPECT_EQ(versions_of(table).size(), 5u);

  CleanupOptions options{.older_than = 0s, .error_if_tagged_old_versions = false};
  EXPECT_EQ(cleanup_old_versions(table, options).value().old_versions, 3u);
  EXPECT_EQ(versions_of(table), (std::vector<uint64_t>{2, 5}));
  EXPECT_EQ(missing(table), std::vector<std::string>());
  EXPECT_TRUE(fs::exists(uri_ + "/data/b.tamber"));
  EXPECT_EQ(count_versions(table, 0s)->old, 0u);

  ASSERT_TRUE(tags.remove("good") && tags.remove("also"));
  EXPECT_EQ(cleanup_old_versions(table, options).value().old_versions, 1u);
  EXPECT_FALSE(fs::exists(uri_ + "/data/a.tamber"));

  options.delete_detached = true;
  EXPECT_EQ(cleanup_old_versions(table, options).value().old_versions, 1u);
  EXPECT_FALSE(fs::exists(uri_ + "/data/b.tamber"));
  EXPECT_EQ(versions_of(table), (std::vector<uint64_t>{5}));
}

TEST_F(Cleanup, FollowsCommitsAsTheTableAsksForIt) {
  auto configured = [&](const std::string& age) {
    fs::remove_all(uri_);
    Metadata config = {{"tamber.auto_cleanup.interval", "3"}, {"tamber.auto_cleanup.older_than", age}};
    return commit(uri_, {0, op::Overwrite{{}, schema_of({0, 1}), config}});
  };
  auto table = configured("0s").value();
  ASSERT_TRUE(Tags(table).create("first", 1));
  for (int i = 0; i < 4; ++i) table = append_file(table, fmt::format("{}.tamber", i)).value();
  EXPECT_EQ(versions_of(table), (std::vector<uint64_t>{1, 2, 3, 4, 5}));  // the one before stays: it was version 2
  table = append_file(table, "4.tamber").value();
  EXPECT_EQ(versions_of(table), (std::vector<uint64_t>{1, 5, 6}));
  EXPECT_EQ(missing(table), std::vector<std::string>());

  for (std::string age : {"1h", "soon"}) {
    table = configured(age).value();
    for (int i = 0; i < 2; ++i) table = append(table, "a").value();
    EXPECT_EQ(versions_of(table).size(), 3u) << age;
  }
}

TEST_F(Cleanup, KeepsTheNewestVersionBesideADetachedOne) {
  auto table = create(uri_, {new_rows("a")}, {.v2_manifest_paths = true}).value();
  auto detached = commit_detached(table, {1, op::Append{{new_rows("b")}}}).value();
  ASSERT_TRUE(cleanup_old_versions(detached, {.older_than = 0s}));
  EXPECT_EQ(versions_of(table), (std::vector<uint64_t>{1}));
}

// What a write did, to be done again on a plain model.
struct Step {
  std::string added;
  std::string changed;
  std::vector<uint32_t> deleted;
  uint64_t restored = 0;
};
using Rows = std::map<std::string, std::set<uint32_t>>;  // the files of a version, and the rows deleted in them

Rows after(const Step& step, const std::map<uint64_t, Rows>& versions) {
  if (step.restored) return versions.at(step.restored);
  Rows rows = versions.rbegin()->second;
  if (!step.added.empty()) rows[step.added];
  if (!step.changed.empty()) rows.at(step.changed).insert(step.deleted.begin(), step.deleted.end());
  std::erase_if(rows, [](auto& file) { return file.second.size() == 10; });
  return rows;
}

Rows rows_of(const Dataset& table) {
  Rows rows;
  for (auto& fragment : table.fragments()) {
    auto& deleted = rows[fragment.record().files[0].path];
    if (auto deletions = fragment.deletions().value())
      for (uint32_t offset : deletions->rows().to_vector()) deleted.insert(offset);
  }
  return rows;
}

TEST_F(Cleanup, TakesNothingFromWritersTagsAndRestores) {
  constexpr int kWorkers = 8, kRounds = 80;
  const Dataset first = append_file(create(uri_).value(), "first.tamber").value();
  std::mutex mutex;
  std::map<uint64_t, Step> steps;
  std::map<std::string, uint64_t> tagged;
  std::atomic<int> removed = 0, restores = 0;

  auto work = [&](int worker) {
    Dataset table = first;
    Tags tags(table);
    for (int round = 0; round < kRounds && !HasFailure(); ++round) {
      std::string name = fmt::format("{}-{}", worker, round);
      // Some start from a version that may have gone long ago.
      if (random_below(4)) table = table.latest().value();
      uint64_t earlier = table.version() - random_below(std::min<uint64_t>(table.version(), 6));
      Step step;
      Result<Dataset> made = fail(kNotFound, "nothing to commit");
      switch (random_below(6)) {
        case 0:
        case 1:
          step.added = name + ".tamber";
          made = append_file(table, step.added, days(random_below(2) * 8));  // after the machine slept, for example
          break;
        case 2: {
          auto fragments = table.fragments();
          if (fragments.empty()) continue;
          auto& fragment = fragments[random_below(fragments.size())];
          auto deletions = fragment.deletions();
          if (!deletions) continue;  // cleaned up meanwhile
          for (uint32_t offset = 0; offset < 10; ++offset)
            if ((!*deletions || !(*deletions)->contains(offset)) && random_below(3) == 0)
              step.deleted.push_back(offset);
          step.changed = fragment.record().files[0].path;
          if (!step.deleted.empty()) made = change(table, step.changed, step.deleted);
          break;
        }
        case 3:
          step.restored = earlier;
          made = commit(table, {table.version(), op::Restore{earlier}});
          restores += made.has_value();
          break;
        case 4: {
          auto done = tags.create(name, earlier);
          if (!done) {
            EXPECT_TRUE(done.error().is(kVersionNotFound) || done.error().is(kTimedOut)) << done.error().display();
            continue;
          }
          std::lock_guard lock(mutex);
          tagged.emplace(name, earlier);
          if (tagged.size() > 5) {
            auto dropped = std::next(tagged.begin(), static_cast<long>(random_below(tagged.size())));
            EXPECT_TRUE(tags.remove(dropped->first));
            tagged.erase(dropped);
          }
          continue;
        }
        default: {
          auto done = cleanup_old_versions(table, {.older_than = 0s, .error_if_tagged_old_versions = false});
          // On a busy machine, others may keep the table's lock for longer than a cleanup waits.
          EXPECT_TRUE(done || done.error().is(kTimedOut)) << done.error().display();
          if (done) removed += static_cast<int>(done->old_versions);
          continue;
        }
      }
      if (made) {
        table = *made;
        std::lock_guard lock(mutex);
        EXPECT_TRUE(steps.emplace(table.version(), step).second) << "two of version " << table.version();
      } else {
        EXPECT_TRUE(made.error().is(kRetryableCommitConflict) || made.error().is(kCommitConflict) ||
                    made.error().is(kDatasetNotFound) || made.error().is(kNotFound) || made.error().is(kTimedOut))
            << made.error().display();
      }
    }
  };
  {
    std::vector<std::jthread> workers;
    for (int i = 0; i < kWorkers; ++i) workers.emplace_back(work, i);
  }
  EXPECT_GT(removed, 30);
  EXPECT_GT(restores, 10);

  std::map<uint64_t, Rows> expected = {{2, {{"first.tamber", {}}}}};
  expected.emplace(1, Rows());
  for (auto& [version, step] : steps) {
    ASSERT_EQ(version, expected.rbegin()->first + 1) << "a version is missing";
    expected.emplace(version, after(step, expected));
  }
  auto check = [&] {
    EXPECT_EQ(missing(first), std::vector<std::string>());
    for (uint64_t version : versions_of(first))
      EXPECT_EQ(rows_of(first.checkout(version).value()), expected.at(version)) << version;
  };
  check();
  Dataset last = first.latest().value();
  EXPECT_EQ(last.version(), expected.rbegin()->first);

  // When all is quiet, just what is needed is left.
  CleanupOptions options{.older_than = 0s, .delete_unverified = true, .error_if_tagged_old_versions = false};
  ASSERT_TRUE(cleanup_old_versions(last, options));
  std::set<uint64_t> kept = {last.version()};
  for (auto& [name, version] : tagged) kept.insert(version);
  auto versions = versions_of(last);
  EXPECT_EQ(std::set<uint64_t>(versions.begin(), versions.end()), kept);
  check();
  std::set<std::string> files;
  for (uint64_t version : kept)
    for (auto& [file, deleted] : expected.at(version)) files.insert(file);
  EXPECT_EQ(files_in(uri_ + "/data"), files);
}

TEST_F(Processes, DISABLED_CleanUp) {
  auto table = Dataset::open(folder_);
  auto done = table ? cleanup_old_versions(*table, {.older_than = 0s, .error_if_tagged_old_versions = false})
                    : std::unexpected(table.error());
  _exit(done ? 0 : 1);
}

TEST_F(Processes, KilledAtAnyMomentACleanupLeavesWholeVersions) {
  std::string whole = folder_ + "/whole";
  auto table = create(whole).value();
  for (int i = 0; i < 4; ++i) table = append_file(table, fmt::format("{}.tamber", i)).value();
  table = change(table, "0.tamber", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}).value();
  table = change(table, "1.tamber", {5}).value();
  ASSERT_TRUE(Tags(table).create("good", 3));

  int moments = 0;
  std::set<size_t> versions_left;
  for (int n = 1; !HasFailure(); ++n) {
    std::string copy = fmt::format("{}/{}", folder_, n);
    fs::copy(whole, copy, fs::copy_options::recursive);
    bool killed = kill_at(start("CleanUp", copy, "", true), n);
    auto found = Dataset::open(copy).value();
    EXPECT_EQ(contents(found), "1.tamber-[5] 2.tamber 3.tamber") << n;
    EXPECT_EQ(missing(found), std::vector<std::string>()) << n;
    versions_left.insert(versions_of(found).size());

    auto next = append_file(found, "next.tamber");
    ASSERT_TRUE(next) << next.error().display();
    ASSERT_TRUE(cleanup_old_versions(
        *next, {.older_than = 0s, .delete_unverified = true, .error_if_tagged_old_versions = false}));
    EXPECT_EQ(versions_of(*next), (std::vector<uint64_t>{3, 8})) << n;
    EXPECT_EQ(files_in(copy + "/data"),
              (std::set<std::string>{"0.tamber", "1.tamber", "2.tamber", "3.tamber", "next.tamber"}))
        << n;
    fs::remove_all(copy);
    if (!killed) break;
    ++moments;
  }
  EXPECT_GT(moments, 8);
  EXPECT_GT(versions_left.size(), 3u);
}

}  // namespace
}  // namespace tamber
