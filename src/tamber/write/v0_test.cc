// Tables of storage version 0.x beside tables of 2.0: the same writes make the same rows, and filters find the same.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "tamber-file/v0/file.pb.h"
#include "tamber-io/messages.h"
#include "tamber/commit/commit.h"
#include "tamber/commit/retry.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

using Copies = std::vector<std::pair<std::string, std::string>>;

ArrowSchemaPtr columns() {
  return schema({field("id", int32(), false), field("x", float64()), field("flag", boolean()), field("note", utf8()),
                 field("color", dictionary(int8(), utf8())),
                 field("p", struct_type({field("day", int16()), field("raw", binary())})),
                 field("tags", list(item_field(utf8()))), field("vector", fixed_size_list(item_field(float32()), 2))});
}

// Rows with ids from `begin` on. All but texts have values, and no text is empty.
RecordBatch make_rows(int begin, size_t count, std::mt19937& random) {
  const char* colors[] = {"red", "green", "blue", "grey", "pink"};
  std::string rows = "[";
  for (size_t i = 0; i < count; ++i) {
    int id = begin + static_cast<int>(i);
    auto text = [&](std::string value) { return random() % 5 ? "\"" + value + "\"" : "null"; };
    rows += fmt::format(R"({}{{"id":{},"x":{},"flag":{},"note":{},"color":{},"p":{{"day":{},"raw":null}},"tags":[)",
                        i ? "," : "", id, static_cast<int>(random() % 1000) - 500, id % 2000 < 1000,
                        text(std::string(random() % 90 + 1, static_cast<char>('a' + id / 500 % 26))),
                        text(colors[std::min<size_t>(id / 1500, 4)]), id / 7);
    for (unsigned k = random() % 3; k > 0; --k) rows += text("t" + std::to_string(k)) + (k > 1 ? "," : "");
    rows += fmt::format(R"(],"vector":[{},1.5]}})", id);
  }
  auto parsed = parse_batch(columns(), rows + "]");
  EXPECT_TRUE(parsed) << parsed.error().display();
  RecordBatch batch = *parsed;
  // NaN is greater than every number, and in no bounds.
  if (begin % 3 == 0) {
    std::vector<double> x(batch.column<double>(1).begin(), batch.column<double>(1).end());
    x[random() % count] = std::nan("");
    batch.columns[1] = make_fixed(float64(), std::move(x));
  }
  return batch;
}

struct Tables {
  Dataset old, now;

  static Tables make(const RecordBatch& rows) {
    auto create = [&](const char* uri, FileVersion version) {
      auto stream = stream_of(rows.schema, {rows});
      auto made = insert(uri, *stream, {.limits = {.max_rows = 3000}, .version = version});
      EXPECT_TRUE(made) << made.error().display();
      return *made;
    };
    return {create("memory:///old", FileVersion::Legacy), create("memory:///now", FileVersion::V2_0)};
  }

  void apply(const std::function<Result<Dataset>(const Dataset&)>& change) {
    for (Dataset* table : {&old, &now}) {
      auto changed = change(*table);
      ASSERT_TRUE(changed) << changed.error().display();
      *table = *std::move(changed);
    }
  }
};

RecordBatch read(Scanner scanner, std::shared_ptr<Counters> counters = {}) {
  auto stream = scanner.stream({.counters = std::move(counters)});
  EXPECT_TRUE(stream) << stream.error().display();
  auto batches = collect(**stream);
  EXPECT_TRUE(batches) << batches.error().display();
  return concat((*stream)->schema(), *batches).value();
}

void expect_same(const Tables& tables, std::mt19937& random) {
  RecordBatch old = read({tables.old}), now = read({tables.now});
  ASSERT_EQ(old.num_rows, now.num_rows);
  for (size_t i = 0; i < now.columns.size(); ++i)
    ASSERT_TRUE(equal(*old.columns[i], *now.columns[i])) << now.schema->fields[i]->name;
  for (int i = 0; i < 40; ++i) {
    auto number = [&] { return static_cast<int>(random() % 8000); };
    std::string letter(1, static_cast<char>('a' + random() % 20));
    std::string conditions[] = {
        fmt::format("id < {}", number()),
        fmt::format("id BETWEEN {} AND {}", number(), number()),
        fmt::format("NOT id >= {}", number()),
        fmt::format("id IN ({}, {})", number(), number()),
        fmt::format("id <> {}", number()),
        fmt::format("x > {}", number() % 600 - 50),
        fmt::format("NOT x <= {}", 499),
        fmt::format("x = {}", number() % 500),
        fmt::format("note >= '{}'", letter),
        fmt::format("note = '{}'", std::string(70, letter[0])),
        fmt::format("note < '{}'", letter),
        "note IS NULL",
        "note IS NOT NULL",
        "flag",
        "NOT flag",
        "color = 'blue'",
        fmt::format("p.day > {}", number() / 7),
    };
    std::string filter = conditions[random() % std::size(conditions)];
    if (random() % 2)
      filter = fmt::format("({}) {} ({})", filter, random() % 2 ? "AND" : "OR", conditions[random() % 15]);
    if (filter.contains("p.day")) filter = fmt::format("id < {}", number());
    Scanner from_old{.dataset = tables.old, .columns = {{"id", "color"}}, .filter = filter}, from_now = from_old;
    from_now.dataset = tables.now;
    RecordBatch found = read(from_old), expected = read(from_now);
    ASSERT_EQ(found.num_rows, expected.num_rows) << filter;
    ASSERT_TRUE(equal(found, expected)) << filter;
    ASSERT_EQ(from_old.count().value(), expected.num_rows) << filter;
  }
}

TEST(OldTables, LiveLikeNewOnes) {
  std::mt19937 random(4);
  Tables tables = Tables::make(make_rows(0, 5000, random));
  expect_same(tables, random);
  tables.apply([rows = make_rows(5000, 2500, random)](const Dataset& table) {
    auto stream = stream_of(rows.schema, {rows.slice(0, 1), rows.slice(1, 1500), rows.slice(1501, 999)});
    return insert(table, *stream, {.mode = WriteMode::Append});
  });
  expect_same(tables, random);
  tables.apply([](const Dataset& table) { return delete_rows(table, "id % 7 = 3 OR id BETWEEN 1000 AND 2100"); });
  tables.apply([](const Dataset& table) -> Result<Dataset> {
    std::pair<std::string, std::string> values[] = {{"color", "'violet'"}, {"x", "x + 1"}};
    return TRY(update_rows(table, "id % 50 = 1", values)).dataset;
  });
  expect_same(tables, random);
  // Some columns in place, for rows of several fragments, and new rows.
  tables.apply([&](const Dataset& table) -> Result<Dataset> {
    auto some = schema({columns()->fields[0], columns()->fields[4], columns()->fields[3]});
    std::string rows = "[";
    for (int id = 0; id < 7500; id += 40)
      rows += fmt::format(R"({}{{"id":{},"color":"new {}","note":"merged"}})", id ? "," : "", id, id / 400);
    auto batch = parse_batch(some, rows + "]").value();
    return TRY(merge_insert(table, batch, {.on = {"id"}, .update = true, .insert = false})).dataset;
  });
  expect_same(tables, random);
  tables.apply([](const Dataset& table) {
    std::pair<std::string, std::string> added[] = {
        {"twice", "id * 2"}, {"paint", "color"}, {"nothing", "CAST(NULL AS STRING)"}};
    return add_columns(table, added);
  });
  tables.apply([](const Dataset& table) {
    std::string gone[] = {"x", "p"};
    return drop_columns(table, gone);
  });
  for (Dataset* table : {&tables.old, &tables.now})
    *table = Dataset::open(table->uri(), {.session = table->session()}).value();
  RecordBatch old = read({tables.old}), now = read({tables.now});
  for (size_t i = 0; i < now.columns.size(); ++i)
    EXPECT_TRUE(equal(*old.columns[i], *now.columns[i])) << now.schema->fields[i]->name;
  for (const FileFragment& fragment : tables.old.fragments())
    for (const DataFile& file : fragment.record().files) EXPECT_EQ(file.version, (VersionNumbers{0, 2}));
}

TEST(OldTables, FiltersReadOnlyBatchesThatMayHaveRows) {
  std::mt19937 random(5);
  Tables tables = Tables::make(make_rows(0, 5000, random));
  auto bytes = [&](std::string filter) {
    auto counters = std::make_shared<Counters>();
    read({.dataset = tables.old, .filter = std::move(filter)}, counters);
    return counters->values().at("bytes_read");
  };
  EXPECT_LT(bytes("id = 2500") * 3, bytes("id % 5000 = 2500"));
  EXPECT_EQ(bytes("id > 6000"), 0u);
}

TEST(OldTables, RefuseWhatTheyCannotKeep) {
  std::pair<TypePtr, const char*> cases[] = {
      {int32(), "[{\"c\": 1}, {\"c\": null}]"},
      {struct_type({field("a", utf8())}), "[{\"c\": null}]"},
      {list(item_field(int8())), "[{\"c\": [1, null]}]"},
      {fixed_size_list(item_field(float32()), 2), "[{\"c\": [1, null]}]"},
      {dictionary(int8(), int32()), "[{\"c\": 5}, {\"c\": null}]"},
  };
  for (const auto& [type, rows] : cases) {
    auto columns = schema({field("c", type)});
    auto stream = stream_of(columns, {parse_batch(columns, rows).value()});
    auto made = insert("memory:///refused", *stream, {.version = FileVersion::Legacy});
    ASSERT_FALSE(made) << rows;
    EXPECT_TRUE(made.error().message().contains("has nulls")) << made.error().display();
  }
  auto stream = stream_of(schema({field("b", large_binary(), true, {{"tamber-encoding:blob", "true"}})}), {});
  EXPECT_FALSE(insert("memory:///refused", *stream, {.version = FileVersion::Legacy}));
}

// Rows may come without a column whose nulls no file could hold. They stay without it.
TEST(OldTables, CompactRowsThatLackColumns) {
  auto all = schema({field("id", int32()), field("x", float64()), field("note", utf8())});
  auto stream = stream_of(all, {parse_batch(all, R"([{"id": 0, "x": 0.5, "note": "a"}])").value()});
  Dataset table = insert("memory:///lacking", *stream, {.version = FileVersion::Legacy}).value();
  for (std::vector<size_t> columns : {std::vector<size_t>{0, 1}, {0, 2}, {0}, {2, 0}, {0, 1, 2}}) {
    RecordBatch rows = parse_batch(all, R"([{"id": 1, "x": 1.5, "note": "b"}])").value().project(columns);
    table = insert(table, *stream_of(rows.schema, {rows}), {.mode = WriteMode::Append}).value();
  }
  auto rows_of = [](const Dataset& version) {
    return to_json(read({.dataset = version, .ordering = {{"id"}, {"x"}, {"note"}}}));
  };
  std::string before = rows_of(table);
  auto compacted = compact_files(table);
  ASSERT_TRUE(compacted) << compacted.error().display();
  EXPECT_EQ(compacted->dataset.fragments().size(), 3);
  EXPECT_EQ(rows_of(compacted->dataset), before);
}

TEST(OldTables, UpdateRowsThatLackColumns) {
  auto all = schema({field("id", int32()), field("color", dictionary(int8(), utf8())), field("price", float64())});
  auto stream = stream_of(all, {parse_batch(all, R"([{"id": 1, "color": "a", "price": 0.5}])").value()});
  Dataset table = insert("memory:///few", *stream, {.version = FileVersion::Legacy}).value();
  for (int id : {2, 3}) {
    auto rows =
        parse_batch(all, fmt::format(R"([{{"id": {}, "color": "a"}}])", id)).value().project(std::vector<size_t>{0, 1});
    table = insert(table, *stream_of(rows.schema, {rows}), {.mode = WriteMode::Append}).value();
  }
  auto set = [&](const char* condition, const char* column, const char* value) {
    std::pair<std::string, std::string> values[] = {{column, value}};
    auto updated = update_rows(table, condition, values);
    ASSERT_TRUE(updated) << updated.error().display();
    table = updated->dataset;
  };
  // Both kinds of rows bring a new value to the same dictionary.
  set("id < 3", "color", "CAST(id AS string)");
  set("id = 3", "price", "1.5");
  EXPECT_EQ(to_json(read({.dataset = table, .ordering = {{"id"}}})),
            R"([{"id":1,"color":"1","price":0.5},{"id":2,"color":"2","price":null},{"id":3,"color":"a","price":1.5}])");
}

TEST(OldTables, CheckUpdatesAlsoWithoutRows) {
  auto columns = schema({field("id", int32()), field("color", dictionary(int8(), utf8()))});
  Dataset table = insert("memory:///none", *stream_of(columns, {}), {.version = FileVersion::Legacy}).value();
  std::pair<std::string, std::string> values[] = {{"color", "'red'"}};
  EXPECT_FALSE(update_rows(table, "nobody = 1", values));
  auto updated = update_rows(table, "id = 1", values);
  ASSERT_TRUE(updated) << updated.error().display();
  EXPECT_EQ(updated->num_rows, 0);
}

// Each column has one dictionary for the whole table, whose keys must not come to stand for two values.
TEST(OldTables, WritersAddValuesAtTheSameTime) {
  auto columns = schema({field("c", dictionary(int8(), utf8()))});
  auto add = [&](const Dataset& table, std::string_view rows) {
    auto stream = stream_of(columns, {parse_batch(columns, rows).value()});
    return insert(table, *stream, {.mode = WriteMode::Append});
  };
  auto stream = stream_of(columns, {parse_batch(columns, R"([{"c": "a"}, {"c": null}])").value()});
  Dataset table = insert("memory:///both", *stream, {.version = FileVersion::Legacy}).value();
  Dataset one = add(table, R"([{"c": "b"}])").value();
  EXPECT_TRUE(add(table, R"([{"c": "a"}])"));
  auto other = add(table, R"([{"c": "d"}])");
  ASSERT_FALSE(other);
  EXPECT_TRUE(other.error().is(kRetryableCommitConflict)) << other.error().display();
  table = add(table.latest().value(), R"([{"c": "d"}, {"c": "b"}])").value();
  EXPECT_EQ(to_json(read({table})), R"([{"c":"a"},{"c":null},{"c":"b"},{"c":"a"},{"c":"d"},{"c":"b"}])");
}

// Each column has one dictionary for the whole table. Others add to it while a write is based on an older version.
TEST(OldTables, KeepTextsThatOthersAddMeanwhile) {
  auto columns = schema({field("s", dictionary(int32(), utf8())), field("n", int32())});
  auto row = [&](std::string_view text) {
    return parse_batch(columns, fmt::format(R"([{{"s":"{}"}}])", text)).value().project(std::vector<size_t>{0});
  };
  auto add = [&](Dataset table, std::string_view text) -> Result<Dataset> {
    Insert rows(row(text), {.mode = WriteMode::Append});
    return write_to_newest(table, {}, [&](const Dataset& newest) { return rows.into(newest); });
  };
  auto merge = [&](const Dataset& table, std::string_view text) -> Result<Dataset> {
    return TRY(merge_insert(table, row(text), {.on = {"s"}, .update = true})).dataset;
  };
  using Write = std::function<Result<Dataset>(const Dataset&)>;
  const std::tuple<const char*, Write, std::string_view> cases[] = {
      {"add", [&](auto& table) { return add(table, "d"); }, "abcde"},
      {"merge a new key", [&](auto& table) { return merge(table, "d"); }, "abcde"},
      {"merge the same key", [&](auto& table) { return merge(table, "c"); }, "abce"},
      {"copy",
       [](auto& table) {
         return add_columns(table, Copies{{"copy", "s"}});
       },
       "abce"},
      {"drop", [](auto& table) { return drop_columns(table, std::vector<std::string>{"n"}); }, "abce"},
      {"rename",
       [](auto& table) {
         return alter_columns(table, std::vector<ColumnChange>{{"n", "m"}});
       },
       "abce"},
      {"compact", [](auto& table) -> Result<Dataset> { return TRY(compact_files(table)).dataset; }, "abce"},
  };
  for (auto& [name, write, expected] : cases) {
    SCOPED_TRACE(name);
    auto first = parse_batch(columns, R"([{"s":"a","n":1}])").value();
    Dataset table =
        insert("memory:///meanwhile", *stream_of(columns, {first}), {.version = FileVersion::Legacy}).value();
    table = add(add(table, "b").value(), "b").value();
    ASSERT_TRUE(add(table, "c"));
    auto made = write(table);
    ASSERT_TRUE(made) << made.error().display();
    made = add(*made, "e");
    ASSERT_TRUE(made) << made.error().display();
    // As others see it, who have nothing in memory.
    Dataset now = Dataset::open(made->uri(), {.session = made->session()}).value();
    now.cache().clear();
    std::string seen;
    RecordBatch rows = read({.dataset = now, .columns = {{"s"}}});
    ArrayPtr texts = cast(rows.columns[0], utf8()).value();
    for (size_t i = 0; i < rows.num_rows; ++i) seen += texts->text(i);
    std::ranges::sort(seen);
    seen.erase(std::unique(seen.begin(), seen.end()), seen.end());
    EXPECT_EQ(seen, expected);
  }
}

// Bytes with a message in place of what follows a position, and a footer that tells where it begins.
Buffer with_end(const Buffer& bytes, uint64_t position, const google::protobuf::MessageLite& message) {
  MutableBuffer result;
  result.append(bytes.data(), position);
  result.append_value(static_cast<uint32_t>(message.ByteSizeLong()));
  result.append(message.SerializeAsString());
  result.append_value(position);
  result.append_value(uint16_t(0));
  result.append_value(uint16_t(1));
  result.append("TMBR");
  return std::move(result).freeze();
}

// Leaves a data file as the first writers made them, without statistics and a schema.
void strip(const ObjectStore& store, const StorePath& path) {
  Buffer bytes = store.read(path).value();
  uint64_t position = read_metadata_offset(bytes.bytes()).value();
  auto metadata = read_message<file::v0::Metadata>(bytes.slice(position).bytes()).value();
  metadata.clear_manifest_position();
  metadata.clear_statistics();
  store.put(path, with_end(bytes, position, metadata)).value();
}

// The first writers recorded next to nothing: no sizes, no numbers of rows, not even their own name; and their data
// files had neither statistics nor a schema.
TEST(OldTables, ThoseOfTheFirstWritersOpenAndChange) {
  std::mt19937 random(6);
  RecordBatch rows = make_rows(0, 3000, random).project(std::vector<size_t>{0, 1, 3, 5, 6});
  auto stream = stream_of(rows.schema, {rows});
  Dataset table = insert("memory:///first", *stream, {.version = FileVersion::Legacy}).value();
  const ObjectStore& store = *table.store();
  table::Manifest manifest = to_message(*table.manifest());
  manifest.set_version(2);
  manifest.clear_writer_version();
  manifest.clear_data_format();
  manifest.clear_transaction_file();
  manifest.clear_max_fragment_id();
  for (auto& fragment : *manifest.mutable_fragments()) {
    fragment.clear_physical_rows();
    for (auto& file : *fragment.mutable_files()) {
      file.clear_file_size_bytes();
      file.set_file_minor_version(0);
      strip(store, data_file_path(table.base(), file.path()));
    }
  }
  store.put(manifest_path(table.base(), 2, table.location().scheme), with_end({}, 0, manifest)).value();

  table = table.latest().value();
  ASSERT_EQ(table.version(), 2u);
  RecordBatch back = read({table});
  for (size_t i = 0; i < rows.columns.size(); ++i) EXPECT_TRUE(equal(*back.columns[i], *rows.columns[i])) << i;
  EXPECT_EQ((Scanner{.dataset = table, .filter = "id >= 1000 AND p.day < 400"}.count().value()), 1800u);
  auto more = stream_of(rows.schema, {rows.slice(0, 10)});
  table = insert(table, *more, {.mode = WriteMode::Append}).value();
  table = delete_rows(table, "id < 5").value();
  EXPECT_EQ(table.count_rows().value(), 3000u);
  EXPECT_EQ(table.manifest()->fragments->front().physical_rows, 3000u);
}

TEST(OldTables, ThoseOfTheFirstWritersAreRestoredWithTheirDictionaries) {
  auto columns = schema({field("c", dictionary(int8(), utf8()))});
  std::string_view rows = R"([{"c":"a"},{"c":null},{"c":"b"}])";
  auto stream = stream_of(columns, {parse_batch(columns, rows).value()});
  Dataset table = insert("memory:///first", *stream, {.version = FileVersion::Legacy}).value();
  strip(*table.store(), data_file_path(table.base(), table.manifest()->fragments->at(0).files[0].path));
  auto others = stream_of(columns, {parse_batch(columns, R"([{"c":"x"}])").value()});
  table = insert(table, *others, {.mode = WriteMode::Overwrite}).value();
  auto restored = commit(table, {table.version(), op::Restore{1}});
  ASSERT_TRUE(restored) << restored.error().display();
  EXPECT_EQ(to_json(read({*restored})), rows);
}

}  // namespace
}  // namespace tamber
