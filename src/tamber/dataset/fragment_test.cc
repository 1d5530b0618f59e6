#include "tamber/dataset/fragment.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "platform/arrow/text.h"
#include "platform/sql/token.h"
#include "tamber-table/deletion_file.h"
#include "tamber/commit/commit.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/delete.h"
#include "tamber/write/updater.h"

namespace tamber {
namespace {

// A table of one fragment: id counts from 0, s says so in words, place is a struct.
class Fragments : public testing::Test {
 protected:
  Fragments() { std::filesystem::create_directories(folder_); }
  ~Fragments() override { std::filesystem::remove_all(folder_); }

  Dataset make_table(int rows) {
    auto arrow = schema({field("id", int32(), false), field("s", utf8()),
                         field("place", struct_type({field("x", int64()), field("y", int64())}))});
    std::string json;
    for (int i = 0; i < rows; ++i)
      json += fmt::format(R"({}{{"id": {}, "s": "n{}", "place": {{"x": {}, "y": {}}}}})", i ? "," : "", i, i, i, -i);
    Schema columns = Schema::from_arrow(*arrow).value();
    auto store = ObjectStore::local();
    StorePath base = path_of_file(folder_).value();
    auto writer = DataFileWriter::create(*store, base, columns, FileVersion::V2_0).value();
    EXPECT_TRUE(writer.write(parse_batch(arrow, "[" + json + "]").value()));
    Fragment fragment{.physical_rows = rows};
    fragment.files.push_back(writer.finish().value());
    auto made = commit(folder_, {0, op::Overwrite{{fragment}, std::make_shared<const Schema>(columns)}});
    EXPECT_TRUE(made) << made.error().display();
    return *made;
  }

  static Dataset delete_offsets(const Dataset& table, std::vector<uint32_t> offsets) {
    auto record = table.fragments()[0].delete_rows(offsets).value();
    return commit(table, {table.version(), op::Delete{{*record}, {}, ""}}).value();
  }

  static std::string read(const Dataset& table, std::vector<std::string> columns, const RowSelection& rows = {},
                          const FragmentReadOptions& options = {}) {
    auto reader = table.fragments()[0].open(table.schema()->project(columns).value(), options);
    if (!reader) return reader.error().display();
    auto batch = reader->read_all(rows);
    if (!batch) return batch.error().display();
    EXPECT_EQ(*batch->schema, *reader->schema());
    return to_json(*batch);
  }

  const std::string folder_ = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
};

TEST_F(Fragments, ReadWhatIsAskedFor) {
  Dataset table = delete_offsets(make_table(8), {3, 6});
  EXPECT_EQ(table.count_rows().value(), 6u);
  EXPECT_EQ(read(table, {"id"}), R"([{"id":0},{"id":1},{"id":2},{"id":4},{"id":5},{"id":7}])");
  EXPECT_EQ(read(table, {"s", "id"}, RowSelection::range(2, 5)), R"([{"s":"n2","id":2},{"s":"n4","id":4}])");
  EXPECT_EQ(read(table, {"place.y"}, RowSelection::offsets({5, 3, 0})), R"([{"place":{"y":-5}},{"place":{"y":0}}])");
  EXPECT_EQ(read(table, {"id"}, RowSelection::offsets({7, 1}), {.with_row_id = true, .with_row_address = true}),
            R"([{"id":7,"_rowid":7,"_rowaddr":7},{"id":1,"_rowid":1,"_rowaddr":1}])");
  EXPECT_EQ(read(table, {"id"}, RowSelection::range(5, 8), {.with_row_address = true, .keep_deleted = true}),
            R"([{"id":5,"_rowaddr":5},{"id":6,"_rowaddr":null},{"id":7,"_rowaddr":7}])");
  EXPECT_EQ(read(table, {}, RowSelection::range(5, 8), {.with_row_id = true}), R"([{"_rowid":5},{"_rowid":7}])");
  EXPECT_TRUE(read(table, {"id"}, RowSelection::range(0, 9)).starts_with("Invalid user input: Invalid read params"));

  auto reader = table.fragments()[0].open(*table.schema()).value();
  EXPECT_EQ(reader.physical_range({2, 5}), (RowRange{2, 6}));
  EXPECT_EQ(reader.physical_range({3, 5}), (RowRange{4, 6}));
  auto batches = reader.read({}, 3).value();
  std::vector<size_t> rows;
  while (auto batch = batches.next()) rows.push_back(batch->read().value().num_rows);
  EXPECT_EQ(rows, (std::vector<size_t>{3, 2, 1}));
}

TEST_F(Fragments, NewColumnsStandBesideTheOldOnes) {
  // Deleted rows at the start, a whole batch of them, and at the end.
  Dataset table = delete_offsets(make_table(12), {0, 3, 4, 5, 11});
  auto updater =
      Updater::open(table.fragments()[0], {.columns = std::vector<std::string>{"id"}, .batch_size = 3}).value();
  auto doubled = schema({field("twice", int32(), false)});
  while (auto batch = updater.next().value()) {
    std::vector<int32_t> values;
    for (int32_t id : batch->column<int32_t>(0)) values.push_back(2 * id);
    EXPECT_FALSE(updater.update(make_empty(doubled)));
    ASSERT_TRUE(updater.update(RecordBatch::make(doubled, {make_fixed(int32(), values)}).value()));
  }
  Fragment record = updater.finish().value();
  ASSERT_EQ(record.files.size(), 2u);
  Schema wider = table.schema()->merge(*doubled).value();
  wider.assign_missing_ids(table.manifest()->max_field_id());
  table = commit(table, {table.version(), op::Merge{{record}, std::make_shared<const Schema>(wider)}}).value();
  EXPECT_EQ(read(table, {"twice", "id"}, RowSelection::range(0, 8)),
            R"([{"twice":2,"id":1},{"twice":4,"id":2},{"twice":12,"id":6},{"twice":14,"id":7}])");
  EXPECT_EQ(read(table, {"id", "twice"}, RowSelection::range(10, 12)), R"([{"id":10,"twice":20}])");

  // A column that no file has reads as nulls, also inside a struct.
  wider = table.schema()
              ->merge(*schema({field("later", utf8()), field("place", struct_type({field("z", int8())}))}))
              .value();
  wider.assign_missing_ids(table.manifest()->max_field_id());
  table = commit(table, {table.version(), op::Project{std::make_shared<const Schema>(wider)}}).value();
  EXPECT_EQ(read(table, {"later", "place.x", "place.z"}, RowSelection::range(1, 2)),
            R"([{"later":null,"place":{"x":1,"z":null}}])");
  EXPECT_EQ(read(table, {"later"}, RowSelection::range(1, 2)), R"([{"later":null}])");

  // Rows remain when the last file that held some of their columns goes.
  auto only = std::make_shared<const Schema>(table.schema()->project({"later"}).value());
  table = commit(table, {table.version(), op::Project{only}}).value();
  EXPECT_TRUE(table.fragments()[0].record().files.empty());
  EXPECT_EQ(read(table, {"later"}, RowSelection::range(1, 4)), R"([{"later":null},{"later":null}])");
  EXPECT_EQ(delete_offsets(table, {1}).count_rows().value(), 6u);
}

TEST_F(Fragments, DeleteByCondition) {
  Dataset table = make_table(8);
  Dataset rest = delete_rows(table, "id % 3 = 0 OR `place`.y = -5").value();
  EXPECT_EQ(read(rest, {"id"}), R"([{"id":1},{"id":2},{"id":4},{"id":7}])");
  EXPECT_EQ(read(table, {"id"}, RowSelection::range(0, 2)), R"([{"id":0},{"id":1}])");

  // Two who start from the same version: other rows go together, the same rows do not.
  rest = delete_rows(table, "id = 4").value();
  EXPECT_EQ(rest.count_rows().value(), 3u);
  EXPECT_TRUE(delete_rows(table, "id < 5").error().is(kRetryableCommitConflict));

  EXPECT_TRUE(delete_rows(rest, "id = 1 adn s = 'x'").error().is(sql::kSyntaxError));
  EXPECT_FALSE(delete_rows(rest, "nothing = 1"));
  EXPECT_EQ(delete_rows(rest, "s IS NULL").value().version(), rest.version() + 1);
  EXPECT_EQ(delete_rows(rest, "false").value().count_rows().value(), 3u);
  EXPECT_TRUE(delete_rows(rest, "id > 0 AND id < 100").value().fragments().empty());
  EXPECT_TRUE(delete_rows(rest.latest().value(), " TRUE ").value().fragments().empty());
}

TEST_F(Fragments, DeletionsStayInside) {
  Dataset table = make_table(4);
  FileFragment fragment = table.fragments()[0];
  EXPECT_EQ(fragment.delete_rows(std::vector<uint32_t>{0, 1, 2, 3}).value(), std::nullopt);
  auto outside = fragment.delete_rows(std::vector<uint32_t>{1, 9, 4});
  ASSERT_FALSE(outside);
  EXPECT_TRUE(outside.error().message().ends_with("Num physical rows 4; Deletion vector length: 3; Examples: [4, 9]"));
}

TEST_F(Fragments, WithoutRowsAreNoHindrance) {
  // We take such fragments out of a table; other writers leave them in.
  Dataset table = make_table(2);
  Fragment deleted = table.fragments()[0].record();
  DeletionVector both;
  both.extend(std::vector<uint32_t>{0, 1});
  deleted.deletion_file = write_deletions(*table.store(), table.base(), 0, 1, both).value();
  table = commit(table, {1, op::Delete{{deleted}, {}, ""}}).value();
  auto writer = DataFileWriter::create(*table.store(), table.base(), *table.schema(), FileVersion::V2_0).value();
  table = commit(table, {2, op::Append{{{.files = {writer.finish().value()}, .physical_rows = 0}}}}).value();
  ASSERT_EQ(table.fragments().size(), 2u);

  auto rows = [](const Scanner& scanner) {
    auto batches = collect(*scanner.stream().value());
    return batches ? fmt::format("{} batches", batches->size()) : batches.error().display();
  };
  EXPECT_EQ(rows({table}), "0 batches");
  EXPECT_EQ(rows({table, {}, "id = 1"}), "0 batches");
  // Nothing may be null in this column, and no file has it.
  const std::pair<std::string, std::string> twice[] = {{"twice", "id * 2"}};
  EXPECT_EQ(rows({add_columns(table, twice).value()}), "0 batches");
}

TEST_F(Fragments, MissingAndForeignFilesAreErrors) {
  Dataset table = make_table(4);
  auto fragment = table.fragments()[0];
  auto refused = [&](Fragment record) {
    record.id = 0;
    auto wrong = commit(table, {table.version(), op::Overwrite{{record}, table.schema()}}).value();
    auto opened = wrong.fragments()[0].open(*wrong.schema());
    return !opened && opened.error().is(kCorruptFile);
  };
  Fragment longer = fragment.record();
  ++*longer.physical_rows;
  EXPECT_TRUE(refused(longer));
  Fragment deleted = fragment.record();
  deleted.deletion_file = *write_deletions(*table.store(), table.base(), 0, 1,
                                           [] {
                                             DeletionVector rows;
                                             rows.extend(std::vector<uint32_t>{1, 4});
                                             return rows;
                                           }())
                               .value();
  EXPECT_TRUE(refused(deleted));
  EXPECT_FALSE(refused(fragment.record()));

  std::string name = file_name(fragment.path_of(fragment.record().files[0]));
  Dataset fresh = Dataset::open(folder_).value();
  fresh.cache().clear();  // which may know the file as it was
  std::filesystem::resize_file(name, std::filesystem::file_size(name) / 2);
  EXPECT_FALSE(fresh.fragments()[0].open(*fresh.schema()));
  std::filesystem::remove(name);
  auto missing = fresh.fragments()[0].open(*fresh.schema());
  ASSERT_FALSE(missing);
  EXPECT_TRUE(missing.error().is(kNotFound));
}

}  // namespace
}  // namespace tamber
