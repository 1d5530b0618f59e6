// Tables with large values, which are written once and read only where somebody wants them.
#include "tamber/read/blobs.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <numeric>
#include <thread>

#include "platform/arrow/text.h"
#include "tamber/commit/cleanup.h"
#include "tamber/commit/commit.h"
#include "tamber/commit/process_testing.h"
#include "tamber/dataset/tags.h"
#include "tamber/read/scanner.h"
#include "tamber/read/take.h"
#include "tamber/write/columns.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

std::string read(const Result<Dataset>& table) {
  if (!table) return table.error().display();
  auto stream = Scanner{.dataset = *table}.stream().value();
  auto batches = collect(*stream);
  return batches ? to_json(concat(stream->schema(), *batches).value()) : batches.error().display();
}

// Beside the pages of their column.
TEST(Blobs, AreDescribedToProgramsAndKeptByWrites) {
  auto columns = schema({field("id", int32()), field("photo", large_binary(), true, {{"tamber-encoding:blob", ""}})});
  auto add = [&](const Dataset* table, std::string_view rows) {
    auto stream = stream_of(columns, {parse_batch(columns, rows).value()});
    return table ? insert(*table, *stream, {.mode = WriteMode::Append}) : insert("memory:///photos", *stream, {});
  };
  Dataset table = add(nullptr, R"([{"id":1,"photo":"a"},{"id":2,"photo":null},{"id":3,"photo":""}])").value();
  table = add(&table, R"([{"id":4,"photo":"bbb"}])").value();
  const std::string places = R"([{"id":1,"photo":{"position":0,"size":1}},{"id":2,"photo":null},)"
                             R"({"id":3,"photo":{"position":0,"size":0}},{"id":4,"photo":{"position":0,"size":3}}])";
  EXPECT_EQ(read(describe_blobs(table)), places);

  table = update_rows(table, "id = 4", std::vector{std::pair<std::string, std::string>("id", "5")}).value().dataset;
  table = delete_rows(table, "photo IS NULL OR photo.size = 0").value();
  EXPECT_EQ(read(table), R"([{"id":1,"photo":"a"},{"id":5,"photo":"bbb"}])");
}

// In a side table, which has the same rows.
class SideTable : public testing::Test {
 protected:
  static Result<Dataset> write(const Dataset* table, std::string_view rows, WriteMode mode = WriteMode::Append) {
    auto stream = stream_of(columns_, {parse_batch(columns_, rows).value()});
    return table ? insert(*table, *stream, {.mode = mode}) : insert("memory:///videos", *stream, {});
  }
  // Of the rows with these ids.
  static std::string take(const Dataset& table, std::vector<uint64_t> ids,
                          std::vector<std::string> columns = {"id", "video"}) {
    auto rows = take_rows_by_id(table, ids, table.schema()->project(columns).value());
    return rows ? to_json(*rows) : rows.error().display();
  }

  static inline const ArrowSchemaPtr columns_ =
      schema({field("id", int32()), field("video", binary(), true, {{std::string(kStorageClassKey), "blob"}})});
  Dataset table_ = write(nullptr, R"([{"id":10,"video":"a"},{"id":11,"video":null},{"id":12,"video":"ccc"}])").value();
};

TEST_F(SideTable, GivesTheBlobsOfRowsThatAreAskedFor) {
  EXPECT_EQ(read(table_), R"([{"id":10},{"id":11},{"id":12}])");
  EXPECT_TRUE(Scanner(table_, std::vector<std::string>{"video"})
                  .stream()
                  .value()
                  ->next()
                  .error()
                  .display()
                  .contains("Scanning blob columns such as \"video\" is not yet supported"));
  EXPECT_EQ(Scanner(table_, {}, "video IS NULL").count().error().message(),
            "non-default storage columns cannot be used as filters");
  EXPECT_EQ(take(table_, {2, 0, 1, 2, 99}), R"([{"id":12,"video":"ccc"},{"id":10,"video":"a"},)"
                                            R"({"id":11,"video":null},{"id":12,"video":"ccc"}])");
  EXPECT_EQ(take(table_, {0}, {"video"}), R"([{"video":"a"}])");
  Dataset less = delete_rows(table_, "id = 10").value();
  EXPECT_EQ(take(less, {0, 2}), R"([{"id":12,"video":"ccc"}])");
  EXPECT_EQ(take(less, {}), "[]");
}

// It would be in neither table, and new rows would be refused from then on.
TEST_F(SideTable, GetsNoNewColumns) {
  EXPECT_FALSE(
      add_columns(table_, *schema({field("more", binary(), true, {{std::string(kStorageClassKey), "blob"}})})));
  Dataset empty = insert("memory:///empty", *stream_of(columns_, {}), {}).value();
  EXPECT_FALSE(create_index(empty, {.column = "video", .kind = "Inverted"}));
}

// Every version has its own of the side table, and rows the same ids in both, whoever writes beside whom.
TEST_F(SideTable, FollowsTheTable) {
  Dataset first = write(&table_, R"([{"id":13,"video":"d"}])").value();
  Dataset second = write(&table_, R"([{"id":14,"video":"e"}])").value();
  EXPECT_EQ(take(second, {3, 4}), R"([{"id":13,"video":"d"},{"id":14,"video":"e"}])");
  EXPECT_EQ(take(first, {3, 4}), R"([{"id":13,"video":"d"}])");

  Dataset restored = commit(second, {second.version(), op::Restore{table_.version()}}).value();
  Dataset more = write(&restored, R"([{"id":15,"video":"f"}])").value();
  EXPECT_EQ(take(more, {2, 3, 4, 5}), R"([{"id":12,"video":"ccc"},{"id":15,"video":"f"}])");
  Dataset anew = write(&more, R"([{"id":16,"video":"g"}])", WriteMode::Overwrite).value();
  EXPECT_EQ(take(anew, {0, 5, 6}), R"([{"id":16,"video":"g"}])");

  auto without = schema({field("id", int32())});
  auto rows = stream_of(without, {parse_batch(without, R"([{"id":17}])").value()});
  EXPECT_FALSE(insert(anew, *rows, {.mode = WriteMode::Append})) << "the side table would lack a row";
  rows = stream_of(without, {parse_batch(without, R"([{"id":17}])").value()});
  Dataset plain = insert(anew, *rows, {.mode = WriteMode::Overwrite}).value();
  Dataset again = write(&plain, R"([{"id":18,"video":"h"}])", WriteMode::Overwrite).value();
  EXPECT_EQ(take(again, {8}), R"([{"id":18,"video":"h"}])");
  EXPECT_FALSE(update_rows(again, {}, std::vector{std::pair<std::string, std::string>("id", "5")}));
}

TEST_F(SideTable, StaysAsItIsWhenTheTableIsCompacted) {
  Dataset more = write(&table_, R"([{"id":13,"video":"d"},{"id":14,"video":"e"}])").value();
  auto compacted = compact_files(delete_rows(more, "id IN (11, 13)").value());
  ASSERT_TRUE(compacted) << compacted.error().display();
  EXPECT_EQ(compacted->dataset.manifest()->fragments->size(), 1u);
  EXPECT_EQ(compacted->dataset.blobs().value()->version(), more.blobs().value()->version());
  Dataset table = write(&compacted->dataset, R"([{"id":15,"video":"f"}])").value();
  EXPECT_EQ(take(table, {5, 4, 3, 2, 0}), R"([{"id":15,"video":"f"},{"id":14,"video":"e"},{"id":12,"video":"ccc"},)"
                                          R"({"id":10,"video":"a"}])");
}

TEST_F(SideTable, LosesNothingOfWritersAtTheSameMoment) {
  std::vector<std::jthread> writers;
  for (int writer = 0; writer < 4; ++writer)
    writers.emplace_back([&, writer] {
      for (int i = 0; i < 5; ++i) {
        int id = 100 + 10 * writer + i;
        auto written = write(&table_, fmt::format(R"([{{"id":{},"video":"{}"}}])", id, id));
        EXPECT_TRUE(written) << written.error().display();
      }
    });
  writers.clear();
  std::vector<uint64_t> ids(23);
  std::iota(ids.begin(), ids.end(), 0);
  auto rows = take_rows_by_id(table_.latest().value(), ids, *table_.schema()).value();
  ASSERT_EQ(rows.num_rows, 23u);
  for (size_t i = 3; i < rows.num_rows; ++i)
    EXPECT_EQ(std::to_string(rows.column<int32_t>(0)[i]), rows.columns[1]->text(i));
}

TEST_F(SideTable, IsCleanedUpWithTheTable) {
  Dataset tagged = write(&table_, R"([{"id":13,"video":"d"}])").value();
  ASSERT_TRUE(Tags(tagged).create("keep", tagged.version()));
  Dataset gone = write(&tagged, R"([{"id":14,"video":"e"}])").value();
  Dataset newest = write(&gone, R"([{"id":15,"video":"f"}])", WriteMode::Overwrite).value();
  auto blobs = [&] {
    size_t files = 0;
    EXPECT_TRUE(newest.store()->list(data_folder(blobs_folder(newest.base())), [&](auto&) { return ++files; }));
    return files;
  };
  CleanupOptions all{.older_than = std::chrono::seconds(0), .error_if_tagged_old_versions = false};
  ASSERT_TRUE(cleanup_old_versions(newest, all));
  EXPECT_EQ(blobs(), 4u) << "a write that still runs might need them";
  all.delete_unverified = true;
  ASSERT_TRUE(cleanup_old_versions(newest, all));
  EXPECT_EQ(blobs(), 3u);
  EXPECT_EQ(take(newest, {5}), R"([{"id":15,"video":"f"}])");
  EXPECT_EQ(take(newest.checkout(tagged.version()).value(), {0, 3}),
            R"([{"id":10,"video":"a"},{"id":13,"video":"d"}])");
  EXPECT_EQ(take(write(&newest, R"([{"id":16,"video":"g"}])").value(), {6, 5}),
            R"([{"id":16,"video":"g"},{"id":15,"video":"f"}])");
}

TEST_F(Processes, DISABLED_AddBlobs) {
  auto columns =
      schema({field("id", int32()), field("video", utf8(), true, {{std::string(kStorageClassKey), "blob"}})});
  auto row = parse_batch(columns, fmt::format(R"([{{"id":{0},"video":"{0}"}}])", getenv("TAMBER_TEST_NUMBER")));
  WriteMode mode = Dataset::open(folder_ + "/table") ? WriteMode::Append : WriteMode::Create;
  ASSERT_TRUE(insert(folder_ + "/table", *stream_of(columns, {*row}), {.mode = mode}));
}

// The table is made on the way. What is there has its blobs, and takes more.
TEST_F(Processes, KilledAtAnyMomentAWriterLeavesRowsWithTheirBlobs) {
  size_t before = 0;
  bool killed = true;
  for (int call = 1; killed; call += 2) {
    killed = kill_at(start("AddBlobs", folder_, std::to_string(call), true), call);
    auto table = Dataset::open(folder_ + "/table");
    EXPECT_TRUE(table || killed);
    if (!table) continue;
    std::vector<uint64_t> ids(table->manifest()->next_row_id);
    std::iota(ids.begin(), ids.end(), 0);
    auto rows = take_rows_by_id(*table, ids, *table->schema()).value();
    ASSERT_TRUE(rows.num_rows == before || rows.num_rows == before + 1) << "after call " << call;
    for (size_t i = 0; i < rows.num_rows; ++i)
      ASSERT_EQ(std::to_string(rows.column<int32_t>(0)[i]), rows.columns[1]->text(i)) << "after call " << call;
    // Now those of a write that adds to it.
    if (before == 0) call = 0;
    before = rows.num_rows;
  }
  EXPECT_GT(before, 1u);
}

// Where a crash came between the two, nobody knows of the table.
TEST_F(SideTable, MayBeLeftOfATableThatNeverCameToBe) {
  ASSERT_TRUE(table_.store()->remove_directory(versions_folder(table_.base())));
  Dataset made = write(nullptr, R"([{"id":20,"video":"x"}])").value();
  EXPECT_EQ(take(made, {0, 1}), R"([{"id":20,"video":"x"}])");
}

}  // namespace
}  // namespace tamber
