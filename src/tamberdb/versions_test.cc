// Tables at other versions than the newest, and what is told about them.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "tamberdb/database.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

using namespace std::chrono_literals;

// Tests what a table shows and allows as its versions change: checkout, restore, tags, statistics,
// waiting for indexes, optimizing and automatic cleanup. Each write adds a version, and the tests
// count on the exact numbers, so adding or moving a write shifts the expectations after it. Most
// tests start from the fixture's one-row table and compare its contents as a string of ids.
const ArrowSchemaPtr kColumns = schema({field("id", int32())});

// Every test gets its own database in memory with a table "t", whose version 1 holds the single id
// 1. The database is declared before the table because the table's initializer uses it.
class TableVersions : public testing::Test {
 protected:
  static std::vector<RecordBatch> rows(std::initializer_list<int> ids) {
    return {RecordBatch::make(kColumns, {make_fixed(int32(), std::vector<int32_t>(ids))}).value()};
  }
  // Returns the ids in the order found, separated by spaces, or the error's text, so that a failed
  // search shows up in the comparison.
  std::string ids(Table& table) {
    auto found = table.find({});
    if (!found) return found.error().display();
    std::vector<int> ids;
    for (auto& batch : found->batches)
      for (int id : batch.column<int32_t>(0)) ids.push_back(id);
    return fmt::format("{}", fmt::join(ids, " "));
  }

  std::shared_ptr<Database> database_ = Database::connect("memory:///", {}).value();
  std::shared_ptr<Table> table_ = database_->create_table("t", rows({1})).value();
};

TEST_F(TableVersions, AreVisitedAndRestored) {
  // These writes make versions 2, 3 and 4, so version n holds the ids 1 to n.
  for (int id : {2, 3, 4}) ASSERT_TRUE(table_->add(rows({id})));
  auto other = database_->open_table("t").value();
  TableTags tags = table_->tags().value();
  ASSERT_TRUE(tags.create("two", 2));

  EXPECT_EQ(table_->restore().error().display(), "Invalid input, you must run checkout before running restore");
  ASSERT_TRUE(table_->checkout(3));
  EXPECT_EQ(ids(*table_), "1 2 3");
  ASSERT_TRUE(other->delete_rows("id = 1"));
  // A checkout that fails, by number or by tag, leaves version 3 checked out.
  EXPECT_FALSE(table_->checkout(9));
  EXPECT_FALSE(table_->checkout("three"));
  EXPECT_EQ(ids(*table_), "1 2 3");
  std::string refused = "Invalid input, table cannot be modified when a specific version is checked out";
  EXPECT_EQ(table_->add(rows({5})).error().display(), refused);
  EXPECT_EQ(table_->clean_up({}).error().display(), refused);

  ASSERT_TRUE(table_->checkout("two"));
  EXPECT_EQ(ids(*table_), "1 2");
  ASSERT_TRUE(table_->checkout_latest());
  EXPECT_EQ(ids(*table_), "2 3 4");
  // A change made through another handle, here version 6, stays unseen until the next
  // checkout_latest.
  ASSERT_TRUE(other->delete_rows("id = 2"));
  EXPECT_EQ(ids(*table_), "2 3 4");
  ASSERT_TRUE(table_->checkout_latest());
  EXPECT_EQ(ids(*table_), "3 4");

  // Restoring puts the contents of version 3 on top as version 7 and keeps the history. The table
  // accepts writes again, so the add below makes version 8.
  ASSERT_TRUE(table_->checkout(3) && table_->restore());
  EXPECT_EQ(ids(*table_), "1 2 3");
  EXPECT_EQ(table_->current()->version(), 7u);
  ASSERT_TRUE(table_->add(rows({7})));
  EXPECT_EQ(ids(*database_->open_table("t").value()), "1 2 3 7");
  std::vector<uint64_t> versions;
  for (auto& info : std::vector(table_->versions().value())) versions.push_back(info.version);
  EXPECT_EQ(versions, (std::vector<uint64_t>{1, 2, 3, 4, 5, 6, 7, 8}));
  EXPECT_EQ(tags.version("two").value(), 2u);
}

TEST_F(TableVersions, TellHowTheyLie) {
  ASSERT_TRUE(table_->delete_rows("id = 1"));
  auto empty = table_->statistics().value();
  // One sum checks that all five figures are zero once the only row is deleted.
  EXPECT_EQ(empty.rows + empty.stored_bytes + empty.fragments + empty.small_fragments + empty.fragment_rows.p99, 0u);

  std::vector<int32_t> many(100'000);
  auto batch = RecordBatch::make(kColumns, {make_fixed(int32(), many)}).value();
  // Both batches go into one write and end up in a single fragment of 200,000 rows.
  ASSERT_TRUE(table_->add(std::vector{batch, batch}));
  ASSERT_TRUE(table_->add(batch));
  ASSERT_TRUE(table_->add(rows({1, 2, 3})));
  ASSERT_TRUE(table_->delete_rows("id = 2"));
  ASSERT_TRUE(table_->create_index({.column = "id"}));
  auto found = table_->statistics().value();
  // 200,000 + 100,000 + 3 rows, less the deleted one.
  EXPECT_EQ(found.rows, 300'002u);
  EXPECT_EQ(found.indexes, 1u);
  EXPECT_GT(found.stored_bytes, 12u);
  EXPECT_EQ(found.fragments, 3u);
  EXPECT_EQ(found.small_fragments, 1u);
  auto& rows = found.fragment_rows;
  // The fragment sizes still count the deleted row: they are 3, 100,000 and 200,000, with a mean
  // of 300,003 / 3 = 100,001.
  EXPECT_EQ((std::array{rows.min, rows.max, rows.mean, rows.p25, rows.p50, rows.p75, rows.p99}),
            (std::array<uint64_t, 7>{3, 200'000, 100'001, 3, 100'000, 200'000, 200'000}));
}

TEST_F(TableVersions, WaitForTheirIndexes) {
  // The limit is exact: 7200s passes, and one nanosecond more is refused. With no names to wait
  // for, the accepted call has nothing to hold it up.
  EXPECT_EQ(table_->wait_for_indices({}, 7200s + 1ns).error().display(),
            "Invalid input, timeout must be less than 7200s");
  EXPECT_TRUE(table_->wait_for_indices({}, 7200s));
  EXPECT_EQ(table_->wait_for_indices({"id_idx", "x"}, 0s).error().display(),
            "Timeout error: timed out waiting for indices: [\"id_idx\", \"x\"] after 0ns");
  // The index is created by another task after a pause, so the wait has to cope with an index that
  // does not exist yet.
  Task<void> building(jobs(), [&]() -> Result<> {
    TRY(pause(200ms));
    return table_->create_index({.column = "id"});
  });
  EXPECT_TRUE(table_->wait_for_indices({"id_idx"}, 60s));
  ASSERT_TRUE(building.wait());
  // An index that lacks rows does not count as ready: the new row is not in it, so the wait runs
  // out.
  ASSERT_TRUE(table_->add(rows({2})));
  EXPECT_EQ(table_->wait_for_indices({"id_idx"}, 1500us).error().display(),
            "Timeout error: timed out waiting for indices: [\"id_idx\"] after 1.5ms");
}

TEST_F(TableVersions, StayWithTheirTagWhenTheTableIsOptimized) {
  ASSERT_TRUE(table_->create_index({.column = "id"}));
  ASSERT_TRUE(table_->add(rows({2})));
  ASSERT_TRUE(table_->tags()->create("first", 1));
  Dataset newest = table_->current().value();
  // Rewrites the manifests of versions 1 and 2 with timestamps eight days back, since optimizing
  // leaves fresh versions alone. Timestamps are in nanoseconds.
  for (uint64_t version : {1, 2}) {
    auto location = newest.place()->versions.find(version, newest.location().scheme).value();
    auto file = read_manifest(*newest.store(), location.path).value();
    file.manifest.timestamp -= std::chrono::nanoseconds(24h * 8).count();
    ASSERT_TRUE(newest.store()->put(location.path, encode_manifest(file.manifest, file.indices).value()));
  }
  auto done = table_->optimize();
  ASSERT_TRUE(done) << done.error().display();
  // Only version 2 goes: version 1 is as old, but its tag keeps it.
  EXPECT_EQ(done->prune.old_versions, 1u);
  EXPECT_EQ(table_->index_statistics("id_idx").value()->num_unindexed_rows, 0u);
  ASSERT_TRUE(table_->checkout("first"));
  EXPECT_EQ(ids(*table_), "1");
}

TEST_F(TableVersions, AreRemovedByWritesIfTheTableSaysSo) {
  // Creating the table and adding four times makes five versions. Without cleanup all five remain;
  // with the second setting the writes themselves remove two of them.
  for (auto [cleanup, count] : {std::pair(std::optional<AutoCleanup>(), 5u), {AutoCleanup{4, 0s}, 3u}}) {
    auto table = database_->create_table("new", rows({1}), {.mode = CreateMode::FailIfExists, .auto_cleanup = cleanup});
    ASSERT_TRUE(table);
    for (int id : {2, 3, 4, 5}) ASSERT_TRUE((*table)->add(rows({id})));
    EXPECT_EQ((*table)->versions()->size(), count);
    // The next round creates the same name with FailIfExists, so the table has to go first.
    ASSERT_TRUE(database_->drop_table("new"));
  }
}

TEST_F(TableVersions, AreKeptTidy) {
  ASSERT_TRUE(table_->create_index({.column = "id"}));
  for (int id : {2, 3, 4, 5}) ASSERT_TRUE(table_->add(rows({id})));
  // Deleting id 4 empties its fragment, which leaves those of 2, 3 and 5 to be merged into one.
  ASSERT_TRUE(table_->delete_rows("id = 4"));
  auto done = table_->optimize();
  ASSERT_TRUE(done) << done.error().display();
  // The row that the index has stays where it is: only those that it lacks may be put together.
  EXPECT_EQ(done->compaction.fragments_removed, 3u);
  EXPECT_EQ(done->compaction.fragments_added, 1u);
  EXPECT_EQ(done->prune.old_versions, 0u);
  EXPECT_EQ(table_->index_statistics("id_idx").value()->num_unindexed_rows, 0u);
  EXPECT_EQ(ids(*table_), "1 2 3 5");
}

}  // namespace
}  // namespace tamber::db
