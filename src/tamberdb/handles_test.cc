// Several handles of one table, of which some never look for the versions of others.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "platform/arrow/text.h"
#include "tamberdb/database.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

using namespace std::chrono_literals;

// Tests what a Table handle reads and changes while another handle alters, compacts or cleans up
// the same table. The tests run once in memory and once on disk. The first three play out fixed
// sequences; the last draws random changes and compares two handles with a model kept in maps.
// Contents, a map from id to the values a and b, is the common form of the rows in the model, in
// the batches and in what a table returns.
const ArrowSchemaPtr kColumns = schema({field("id", int32()), field("a", int32()), field("b", int32())});

struct Row {
  int a, b;
  bool operator==(const Row&) const = default;
};
using Contents = std::map<int, Row>;

RecordBatch batch_of(const Contents& rows) {
  std::vector<int32_t> ids, a, b;
  for (auto [id, row] : rows) {
    ids.push_back(id);
    a.push_back(row.a);
    b.push_back(row.b);
  }
  return RecordBatch::make(kColumns, {make_fixed(int32(), ids), make_fixed(int32(), a), make_fixed(int32(), b)})
      .value();
}

// Asks for the columns by name and reads them by position, so the order in the request matters.
// Further columns, such as `sum` in a later test, have no effect.
Result<Contents> contents(Table& table) {
  Contents rows;
  auto found = TRY(table.find({.columns = {{"id", "a", "b"}}}));
  for (const RecordBatch& batch : found.batches)
    for (size_t i = 0; i < batch.num_rows; ++i)
      rows[batch.column<int32_t>(0)[i]] = {batch.column<int32_t>(1)[i], batch.column<int32_t>(2)[i]};
  return rows;
}

std::string text(const Contents& rows) {
  std::string text;
  for (auto [id, row] : rows) text += fmt::format("{}:{},{} ", id, row.a, row.b);
  return text;
}

class Handles : public testing::TestWithParam<bool> {
 protected:
  // The body runs before the members are destroyed, so `database_` still exists here. A missing
  // folder is no error for remove_all.
  ~Handles() override { std::filesystem::remove_all(folder_); }

  const std::string folder_ = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
  const std::shared_ptr<Database> database_ = Database::connect(GetParam() ? folder_ : "memory:///").value();
};
INSTANTIATE_TEST_SUITE_P(OnDisk, Handles, testing::Bool());

TEST_P(Handles, MaintainWhatOthersAdded) {
  auto table = database_->create_table("t", batch_of({{0, {}}})).value();
  auto old = database_->open_table("t").value();
  for (int id = 1; id < 20; ++id) ASSERT_TRUE(table->add(batch_of({{id, {}}})));
  EXPECT_EQ(old->count_rows(), 1u);
  // Compaction works on the newest version, not on the one that `old` was reading: the first row
  // and the 19 added ones make 20 fragments. Afterwards `old` reads the result.
  EXPECT_EQ(old->compact_files()->fragments_removed, 20u);
  EXPECT_EQ(old->count_rows(), 20u);
  ASSERT_TRUE(table->add(batch_of({{20, {}}})));
  // An age of -1 s puts the limit one second into the future, so that even versions made just now
  // count as old. The newest one stays.
  EXPECT_GE(old->clean_up({.older_than = -1s})->old_versions, 20u);
  EXPECT_EQ(old->versions()->size(), 1u);
  // Offset 20 is the 21st row, which came with the last add, so the clean-up has moved `old` on as
  // well.
  EXPECT_EQ(old->take_offsets({20})->num_rows, 1u);
}

TEST_P(Handles, ReadTheNewestVersionWhenTheirsIsCleanedUp) {
  auto table = database_->create_table("t", batch_of({{0, {}}, {1, {}}})).value();
  auto search = [](Table& old) { return (*old.search({}))->next().has_value(); };
  const std::pair<const char*, std::function<bool(Table&)>> kReads[] = {
      {"take_offsets", [](Table& old) { return old.take_offsets({0}).has_value(); }},
      {"sample", [](Table& old) { return old.sample(1).has_value(); }},
      {"statistics", [](Table& old) { return old.statistics().has_value(); }},
      {"preload_index", [](Table& old) { return old.preload_index("a_idx").has_value(); }},
      {"list_indices", [](Table& old) { return old.list_indices()->size() == 1; }},
      {"search", [&](Table& old) { return search(old) || search(old); }},  // a stream can't begin again by itself
  };
  // In each round the update and the second index replace what `old` was opened with, and the
  // clean-up removes it. To succeed, a read has to move on to the newest version.
  for (auto& [name, read] : kReads) {
    ASSERT_TRUE(table->create_index({.column = "a"}));
    auto old = database_->open_table("t").value();
    ASSERT_TRUE(table->update({}, {{"a", "a + 1"}}));
    ASSERT_TRUE(table->create_index({.column = "a"}));
    ASSERT_TRUE(table->clean_up({.older_than = -1s}));
    EXPECT_TRUE(read(*old)) << name;
  }
}

TEST_P(Handles, KeepAVersionThatTheyCanRead) {
  auto table = database_->create_table("t", batch_of({{0, {}}})).value();
  auto old = database_->open_table("t").value();
  auto stream = old->search({}).value();
  ASSERT_TRUE(table->update({}, {{"a", "a + 1"}}));
  ASSERT_TRUE(table->clean_up({.older_than = -1s}));
  ASSERT_TRUE(old->find({}));  // takes the newest
  // The stream began with version 1, which is gone. It does not follow `old` to another version.
  EXPECT_FALSE(stream->next());
  ASSERT_TRUE(table->add(batch_of({{1, {}}})));
  ASSERT_TRUE(old->search({}));
  // The add made version 3, but version 2 can still be read, so `old` stays with it.
  EXPECT_EQ(old->version(), 2u);

  // Of a version that was checked out, what is left.
  for (const char* column : {"id", "a"}) ASSERT_TRUE(table->create_index({.column = column}));
  // A checkout ties the handle to this version, so it must make do with the files that remain
  // instead of taking a newer version.
  ASSERT_TRUE(old->checkout(table->version().value()));
  ASSERT_TRUE(table->create_index({.column = "a"}));
  ASSERT_TRUE(table->clean_up({.older_than = -1s}));
  auto left = old->list_indices();
  ASSERT_TRUE(left) << left.error().display();
  // The second index on `a` replaced the first, whose files went with the clean-up. The index on
  // `id` also belongs to the newest version and is still there.
  EXPECT_EQ(left->size(), 1u);
}

// Two handles beside a model. Both change the newest version. One looks for it before each read; the other never does,
// and reads what was there after its own last change.
TEST_P(Handles, ChangeTheNewestVersion) {
  std::mt19937 random(5);
  auto below = [&](size_t end) { return static_cast<int>(random() % end); };
  int next_id = 0;
  auto new_rows = [&](int count) {
    Contents rows;
    while (count--) rows[next_id++] = {below(100), below(100)};
    return rows;
  };
  std::shared_ptr<Table> looks, never;
  Contents now, seen;                     // the rows of the table, and those that `never` reads
  std::map<uint64_t, Contents> versions;  // that can be restored
  bool may_look = false;                  // the version that `never` reads was removed
  auto open = [&] {
    never = database_->open_table("t").value();
    // The 0ns sets this handle apart: it looks for a newer version at each read. Both handles
    // start from the same dataset.
    looks = std::make_shared<Table>("t", never->current().value(), 0ns, std::make_shared<EmbeddingFunctionRegistry>());
    seen = now;
    versions = {{never->version().value(), now}};
  };
  now = new_rows(2);
  ASSERT_TRUE(database_->create_table("t", batch_of(now)));
  open();

  for (int step = 0; step < 250; ++step) {
    bool looked = below(2);
    Table& table = looked ? *looks : *never;
    Table& other = looked ? *never : *looks;
    const int kind = below(13), rest = below(3);
    SCOPED_TRACE(fmt::format("step {}: {} of the handle that {} looks", step, kind, looked ? "always" : "never"));
    const std::string some = fmt::format("id % 3 = {}", rest);
    const auto is_hit = [&](const auto& row) { return row.first % 3 == rest; };
    const auto hits = static_cast<uint64_t>(std::ranges::count_if(now, is_hit));
    bool changes = true;
    switch (kind) {
      case 0:
      case 1: {
        Contents more = new_rows(1 + below(3));
        ASSERT_TRUE(table.add(batch_of(more)));
        now.merge(more);
        break;
      }
      case 2:
        ASSERT_EQ(table.delete_rows(some)->deleted_rows, hits);
        std::erase_if(now, is_hit);
        break;
      case 3:
        // Both expressions see the row as it was: a = 3, b = 5 becomes a = 5, b = 4, and not b =
        // 6.
        ASSERT_EQ(table.update(some, {{"a", "b"}, {"b", "a + 1"}})->updated_rows, hits);
        for (auto& row : now)
          if (is_hit(row)) row.second = {row.second.b, row.second.a + 1};
        break;
      case 4: {
        // Two rows with unused ids are inserted, and about a third of the existing ones updated.
        // Hence `updated_rows` is two less than the size of the batch.
        Contents rows = new_rows(2);
        for (auto [id, row] : now)
          if (below(3) == 0) rows[id] = {row.b, 7};
        auto merged = table.merge_insert(batch_of(rows), {.on = {"id"}, .update = true, .insert = true});
        ASSERT_TRUE(merged) << merged.error().display();
        ASSERT_EQ(merged->updated_rows, rows.size() - 2);
        for (auto [id, row] : rows) now[id] = row;
        break;
      }
      case 5: {  // the names of two columns change places
        for (auto [from, to] : {std::pair("a", "c"), {"b", "a"}, {"c", "b"}})
          ASSERT_TRUE(table.alter_columns({{.path = from, .new_name = to}}));
        for (auto& [id, row] : now) std::swap(row.a, row.b);
        break;
      }
      case 6:
        // One handle adds the column and the other drops it, which works only if the second acts
        // on the newest version. Whichever comes first, `never` has made a change and should read
        // the current rows.
        ASSERT_TRUE(table.add_columns({{"sum", "a + b"}}));
        ASSERT_EQ(table.count_rows("sum = a + b"), now.size());
        ASSERT_TRUE(other.drop_columns({"sum"}));
        seen = now;
        break;
      case 7:
        if (now.empty()) continue;  // the index would go with its last row
        ASSERT_TRUE(table.create_index({.column = "a"}));
        ASSERT_TRUE(other.drop_index("a_idx"));
        seen = now;
        break;
      case 8: ASSERT_TRUE(table.compact_files()); break;
      case 9:
        ASSERT_TRUE(table.clean_up({.older_than = -1s}));
        ASSERT_EQ(table.versions()->size(), 1u);
        // Removed versions can't be restored. The newest is entered again after the switch, so the
        // map is never empty when case 10 draws from it.
        versions.clear();
        // After a clean-up by `looks`, `never` may still be able to read its own version or may
        // have to take the newest. Both are accepted below.
        may_look = looked;
        break;
      case 10: {
        auto [version, rows] = *std::next(versions.begin(), below(versions.size()));
        ASSERT_TRUE(table.checkout(version));
        ASSERT_EQ(text(contents(table).value()), text(rows));
        ASSERT_TRUE(table.restore());
        now = rows;
        break;
      }
      case 11:
        // There is no such column, so the call fails. A failed change must not move `never` to a
        // newer version.
        ASSERT_FALSE(table.delete_rows("nobody = 1"));
        changes = false;
        break;
      case 12: {
        if (below(3)) continue;
        if (below(2)) {
          ASSERT_TRUE(table.checkout(versions.begin()->first));
        }
        ASSERT_TRUE(database_->drop_table("t"));
        now = new_rows(2);
        auto made = database_->create_table("t", batch_of(now)).value();
        // Adds 0 to 3 versions with the same rows, so that the new table's version number varies
        // against the one that `never` holds.
        for (int more = below(4); more--;) ASSERT_TRUE(made->update("true", {{"a", "a"}}));
        // The name now belongs to another table, which a handle of the dropped one must not
        // change, whether it is checked out or not.
        EXPECT_FALSE(never->add(batch_of({{1, {}}})));
        EXPECT_FALSE(never->clean_up({.older_than = -1s}));
        EXPECT_FALSE(never->restore());
        EXPECT_FALSE(never->tags()->create("tag", 1));
        open();
        changes = false;
        break;
      }
    }
    if (changes) versions[looks->version().value()] = now;
    if (changes && !looked) {
      seen = now;
      may_look = false;
    }
    ASSERT_EQ(text(contents(*looks).value()), text(now));
    std::string found = text(contents(*never).value());
    if (may_look && found == text(now)) seen = now;
    ASSERT_EQ(found, text(seen));
  }
}

}  // namespace
}  // namespace tamber::db
