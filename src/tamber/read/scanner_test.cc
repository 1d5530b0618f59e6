#include "tamber/read/scanner.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <numeric>
#include <thread>

#include "platform/arrow/builder.h"
#include "platform/arrow/list.h"
#include "platform/arrow/text.h"
#include "platform/base/testing.h"
#include "platform/store/file.h"
#include "platform/store/testing.h"
#include "tamber-core/row_ids.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/row_filter.h"
#include "tamber/read/scan.h"
#include "tamber/read/take.h"
#include "tamber/write/columns.h"
#include "tamber/write/delete.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"

namespace tamber {
using namespace std::chrono_literals;

namespace {

constexpr int kRows = 10'000;

// Three fragments in memory. `id` counts from 0, `text` says so in many words, `place` is a struct. Every tenth row of
// the second fragment is deleted.
const Dataset& table() {
  static const auto* made = [] {
    auto columns = schema({field("id", int32()), field("text", utf8()),
                           field("place", struct_type({field("x", int32()), field("y", int32())}))});
    std::optional<Dataset> table;
    for (int part = 0; part < 3; ++part) {
      FixedBuilder<int32_t> ids(int32()), places(int32());
      BytesBuilder<int32_t> texts(utf8());
      for (int id = part * kRows; id < (part + 1) * kRows; ++id) {
        ids.append(id);
        EXPECT_TRUE(texts.append(fmt::format("{:0100}", id)));
        places.append(-id);
      }
      auto member = std::move(places).finish();
      auto place = make_struct(columns->fields[2]->type, kRows, {member, member});
      RecordBatch rows{columns, kRows, {std::move(ids).finish(), std::move(texts).finish(), place}};
      auto stream = stream_of(columns, {rows});
      table = table ? insert(*table, *stream, {.mode = WriteMode::Append}).value()
                    : insert("memory:///scanner", *stream, {}).value();
    }
    return new Dataset(delete_rows(*table, "id >= 10000 AND id < 20000 AND id % 10 = 0").value());
  }();
  return *made;
}

struct Read {
  std::string rows;  // or the error
  uint64_t bytes = 0;
};
Read read(const Scanner& scanner) {
  TaskContext context{.counters = std::make_shared<Counters>()};
  std::string rows;
  {
    auto stream = scanner.stream(context);
    if (!stream) return {stream.error().display()};
    auto batches = collect(**stream);
    if (!batches) return {batches.error().display()};
    rows = to_json(concat((*stream)->schema(), *batches).value());
  }
  return {rows, context.counters->values()["bytes_read"]};
}

TEST(Scanner, ReadsOnlyWhatIsNeeded) {
  const uint64_t ids = 3 * kRows * 4, texts = 3 * kRows * 100;
  // Texts of the two rows that are found, not of all.
  auto found = read({table(), {{"text"}}, "id = 7 OR id = 20007"});
  EXPECT_EQ(found.rows, fmt::format(R"([{{"text":"{:0100}"}},{{"text":"{:0100}"}}])", 7, 20007));
  EXPECT_GE(found.bytes, ids);
  EXPECT_LT(found.bytes, ids + 100'000);
  // A limit without a filter reads its rows, wherever they are.
  Scanner some{table(), {{"id", "text"}}};
  some.offset = 10'000;
  some.limit = 2;
  auto second = read(some);
  EXPECT_EQ(second.rows,
            fmt::format(R"([{{"id":10001,"text":"{:0100}"}},{{"id":10002,"text":"{:0100}"}}])", 10001, 10002));
  EXPECT_LT(second.bytes, 50'000u);
  // A filter stops when its limit is reached, give or take what was read ahead.
  Scanner first{table(), {{"id"}}, "id >= 0"};
  first.limit = 1;
  EXPECT_EQ(read(first).rows, R"([{"id":0}])");
  EXPECT_GT(read({table()}).bytes, ids + texts);
}

// Dictionaries can have a long text for each row.
TEST(Scanner, ReadsAsManyTextsOfDictionariesAsTheLimit) {
  auto columns = schema({field("id", int32()), field("text", dictionary(int32(), utf8()))});
  std::vector<int32_t> ids(kRows);
  std::iota(ids.begin(), ids.end(), 0);
  std::vector<std::string> texts;
  for (int id : ids) texts.push_back(fmt::format("{:0100}", id));
  ArrayPtr dictionary = cast(make_text(texts), columns->fields[1]->type).value();
  RecordBatch rows{columns, kRows, {make_fixed(int32(), ids), dictionary}};
  Dataset table = insert("memory:///dictionaries", *stream_of(columns, {rows}), {}).value();
  Scanner some{table, {{"text"}}, "id >= 5"};
  some.offset = 1;
  some.limit = 2;
  auto found = read(some);
  EXPECT_EQ(found.rows, fmt::format(R"([{{"text":"{}"}},{{"text":"{}"}}])", texts[6], texts[7]));
  EXPECT_LT(found.bytes, 100'000u);
}

// Opening a small file of a remote store fetches it whole. That must happen once, whatever the filter reads.
TEST(Scanner, FetchesSmallRemoteFilesOnce) {
  auto store = std::make_shared<CountingStore>();
  auto columns = schema({field("id", int32()), field("text", utf8()),
                         field("place", struct_type({field("x", int32()), field("y", int32())}))});
  std::string rows;
  for (int id = 0; id < 60; ++id)
    rows += fmt::format(R"({}{{"id":{},"text":"t{}","place":{{"x":{},"y":{}}}}})", id ? "," : "[", id, id, id % 7, -id);
  RecordBatch batch = parse_batch(columns, rows + "]").value();
  constexpr int kFragments = 6;
  auto make = [&](const char* uri, StoreOptions options) {
    InsertOptions insertion{.limits = {.max_rows = 10}, .open = {.store = std::move(options)}};
    return delete_rows(insert(uri, *stream_of(columns, {batch}), insertion).value(), "id IN (3, 33)").value();
  };
  Dataset remote = make("custom://store/small", {.client = store}), near = make("memory:///small", {});
  for (const char* filter : {"id = 1500", "id % 3 = 0", "place.x = 3", "place.x = 3 AND text > 't3'",
                             "_rowaddr % 2 = 1", "_rowid > 5 AND place.y < -5"})
    for (const std::vector<std::string>& names :
         std::vector<std::vector<std::string>>{{"text", "place", "id"}, {"place.y"}, {"text", "place.x"}, {"id"}})
      for (bool with_row_id : {false, true}) {
        Scanner scanner{.dataset = near, .columns = names, .filter = filter};
        scanner.with_row_id = scanner.with_row_address = with_row_id;
        std::string expected = read(scanner).rows;
        scanner.dataset = remote;
        remote.cache().clear();
        store->reads = 0;
        EXPECT_EQ(read(scanner).rows, expected) << filter << ", " << names[0];
        EXPECT_EQ(store->reads, kFragments) << filter << ", " << names[0];
      }
}

// Larger ones are fetched whole for most of their columns. For short texts beside vectors, that would take longer.
TEST(Scanner, FetchesWholeRemoteFilesForMostOfTheirColumns) {
  auto store = std::make_shared<CountingStore>();
  constexpr int kFragments = 2;
  auto make = [&](int letters, int dimension) {
    auto vector = fixed_size_list(field("item", float32()), dimension);
    std::vector<std::string> texts;
    for (int i = 0; i < kRows; ++i) texts.push_back(fmt::format("{:0{}}", i, letters));
    RecordBatch rows{schema({field("id", int32()), field("text", utf8()), field("vector", vector)}),
                     kRows,
                     {make_fixed(int32(), std::vector<int32_t>(kRows)), make_text(texts),
                      make_fixed_list(vector, kRows, make_fixed(float32(), std::vector<float>(kRows * dimension)))}};
    InsertOptions options{.limits = {.max_rows = kRows}, .open = {.store = {.client = store}}};
    return insert(fmt::format("custom://store/{}", letters), *stream_of(rows.schema, {rows, rows}), options).value();
  };
  const Dataset words = make(10, 40).for_queries(), documents = make(160, 1).for_queries();
  const std::tuple<const Dataset&, std::vector<std::string>, bool> kCases[] = {
      {words, {"text"}, false},    {words, {"id", "text"}, false},       {words, {"vector"}, true},
      {documents, {"text"}, true}, {documents, {"id", "vector"}, false}, {documents, {"id", "text", "vector"}, true}};
  for (const auto& [table, columns, whole] : kCases) {
    table.cache().clear();
    store->reads = 0;
    read({table, {columns}});
    EXPECT_EQ(store->reads == kFragments, whole) << table.uri() << " " << fmt::format("{}", columns);
  }
}

// Rows of small fragments stay in the cache. They must not be taken for those of another version or other columns.
TEST(Scanner, SeesEachChangeOfSmallFragments) {
  auto columns = schema({field("id", int32()), field("x", int32())});
  auto add = [&](const Dataset* table, int first, const InsertOptions& options) {
    std::string rows;
    for (int id = first; id < first + 10; ++id)
      rows += fmt::format(R"({}{{"id":{},"x":{}}})", id == first ? "[" : ",", id, id % 7);
    auto stream = stream_of(columns, {parse_batch(columns, rows + "]").value()});
    return table ? insert(*table, *stream, options).value() : insert("memory:///changes", *stream, options).value();
  };
  using Change = std::function<Result<Dataset>(const Dataset&)>;
  const std::vector<Change> changes = {
      [&](const Dataset& table) { return add(&table, 40, {.mode = WriteMode::Append}); },
      [](const Dataset& table) { return delete_rows(table, "id = 11"); },
      [](const Dataset& table) { return delete_rows(table, "id = 12"); },
      // Another column of the same name and type, without a change of any fragment.
      [&](const Dataset& table) {
        return add_columns(drop_columns(table, {{"x"}}).value(), *schema({columns->fields[1]}));
      },
      [](const Dataset& table) {
        return add_columns(drop_columns(table, {{"x"}}).value(), {{{"x", "id + 1"}}});
      },
      [](const Dataset& table) { return alter_columns(table, {{{.path = "x", .new_name = "y"}}}); },
      [](const Dataset& table) { return alter_columns(table, {{{.path = "y", .type = int64()}}}); },
      [](const Dataset& table) { return delete_rows(table, "id >= 10 AND id < 20"); },
  };
  for (bool stable_row_ids : {false, true}) {
    Dataset before = add(nullptr, 0, {.mode = WriteMode::Overwrite, .stable_row_ids = stable_row_ids});
    for (int first : {10, 20, 30}) before = add(&before, first, {.mode = WriteMode::Append});
    std::vector<Scanner> scanners;
    for (const char* filter : {"true", "id % 3 = 0", "_rowid % 2 = 0", "_rowaddr % 2 = 1"})
      for (int choice = 0; choice < 5; ++choice) {
        Scanner& scanner = scanners.emplace_back(before, std::nullopt, filter);
        if (choice == 1) scanner.columns = {"id"};
        scanner.with_row_id = choice >= 2;
        scanner.with_row_address = choice == 3;
        scanner.include_deleted_rows = choice == 4;
      }
    auto read_all = [&](const Dataset& table, bool forget) {
      std::vector<std::string> found;
      for (Scanner scanner : scanners) {
        scanner.dataset = table;
        if (forget) table.cache().clear();
        found.push_back(read(scanner).rows);
      }
      return found;
    };
    for (const Change& change : changes) {
      Dataset after = change(before).value();
      auto expected = read_all(after, true);
      read_all(before, false);
      EXPECT_EQ(read_all(after, false), expected) << "change " << &change - changes.data();
      before = after;
    }
  }
}

// Columns that are read after the limit come from the cache, too.
TEST(Scanner, FindsRowsOfSmallFragmentsWithALimit) {
  auto columns = schema({field("id", int32()), field("text", utf8())});
  std::optional<Dataset> table;
  for (int id = 0; id < 150; id += 3) {
    auto rows = parse_batch(
        columns, fmt::format(R"([{{"id":{},"text":"a"}},{{"id":{},"text":"b"}},{{"id":{}}}])", id, id + 1, id + 2));
    auto stream = stream_of(columns, {rows.value()});
    table = table ? insert(*table, *stream, {.mode = WriteMode::Append}).value()
                  : insert("memory:///limits", *stream, {}).value();
  }
  // Another program may have written the fragments in another order.
  Manifest manifest = *table->manifest();
  auto fragments = *manifest.fragments;
  for (size_t i = 0; i < fragments.size(); ++i) fragments[i].id = i < 25 ? 64 + i : i - 25;
  manifest.fragments = std::make_shared<const std::vector<Fragment>>(std::move(fragments));
  Dataset unsorted(table->place(), {std::make_shared<const Manifest>(manifest), table->indices(), table->location()});
  Scanner first{unsorted, std::nullopt, "id >= 0"};
  first.limit = 1000;
  EXPECT_EQ(read(first).rows, read({unsorted}).rows);

  const std::function<Result<Dataset>(const Dataset&)> changes[] = {
      [](const Dataset& table) { return table; },
      [](const Dataset& table) { return delete_rows(table, "id % 7 = 0 OR id = 30 OR id = 31 OR id = 32"); },
      [&](const Dataset& table) -> Result<Dataset> {
        RecordBatch row = TRY(parse_batch(columns, R"([{"id":10,"text":"new"},{"id":20,"text":"new"}])"));
        return TRY(merge_insert(table, row, {.on = {"id"}, .update = true})).dataset;
      },
      [](const Dataset& table) {
        return add_columns(drop_columns(table, {{"text"}}).value(), {{{"text", "cast(id AS string)"}}});
      }};
  for (const auto& change : changes) {
    table = change(*table).value();
    for (const char* filter : {"id >= 0", "id % 4 = 1"}) {
      Scanner all{*table, std::nullopt, filter}, some = all;
      some.limit = 1000;
      auto expected = read(all).rows;
      for (int i = 0; i < 3; ++i) EXPECT_EQ(read(some).rows, expected) << filter;
      EXPECT_EQ(read(some).bytes, 0u) << filter;
    }
  }
}

// The cache keeps them from the second scan on, also if a larger fragment lies between them.
TEST(Scanner, KeepsSmallFragmentsOnBothSidesOfALargeOne) {
  auto columns = schema({field("id", int32())});
  std::optional<Dataset> table;
  auto add = [&](size_t rows) {
    std::string ids = "[";
    for (size_t i = 0; i < rows; ++i) ids += i ? R"(,{"id":1})" : R"({"id":1})";
    auto stream = stream_of(columns, {parse_batch(columns, ids + "]").value()});
    table = table ? insert(*table, *stream, {.mode = WriteMode::Append}).value()
                  : insert("memory:///sections", *stream, {}).value();
  };
  add(50'000);
  uint64_t large = (read({*table}), read({*table}).bytes);
  for (size_t rows : {1, 1, 50'000, 1, 1}) add(rows);
  for (int i = 0; i < 3; ++i) read({*table});
  EXPECT_EQ(read({*table}).bytes, 2 * large);
}

// Vectors make files large, but what a search reads beside them stays in the cache.
TEST(Scanner, KeepsRowsBesideVectors) {
  constexpr size_t kFiles = 20, kEach = 100, kDimension = 500;
  std::vector<int32_t> ids(kFiles * kEach);
  std::iota(ids.begin(), ids.end(), 0);
  auto vector = fixed_size_list(item_field(float32()), kDimension);
  std::vector<float> items(ids.size() * kDimension, 1);
  RecordBatch rows{schema({field("id", int32()), field("vector", vector)}),
                   ids.size(),
                   {make_fixed(int32(), ids), make_fixed_list(vector, ids.size(), make_fixed(float32(), items))}};
  InsertOptions options{.limits = {.max_rows = kEach}};
  Dataset table = insert("memory:///vectors", *stream_of(rows.schema, {rows}), options).value();
  for (int i = 0; i < 3; ++i) read({table, {{"id"}}});
  EXPECT_EQ(read({table, {{"id"}}}).bytes, 0u);

  // With the vectors, a filter reads only the files that have matching rows.
  for (const char* filter : {"id = 150", "id IN (150, 151, 1999)", "id < 0"}) {
    Scanner some{table, std::nullopt, filter};
    auto [expected, bytes] = read(some);
    for (int i = 0; i < 2; ++i) read(some);
    EXPECT_EQ(read(some).rows, expected);
    EXPECT_LE(read(some).bytes, 2 * kEach * kDimension * sizeof(float)) << filter;
  }
  table = delete_rows(table, "id < 150").value();
  Scanner deleted{table, std::nullopt, "id IN (149, 150)"};
  deleted.with_row_id = deleted.include_deleted_rows = true;
  EXPECT_TRUE(read(deleted).rows.contains(R"("id":149)"));
}

// The first writers didn't name themselves, and counted wrongly.
TEST(Scanner, CountsRowsOfSmallFragmentsItself) {
  auto columns = schema({field("id", int32())});
  std::optional<Dataset> table;
  for (int part = 0; part < 3; ++part) {
    auto stream = stream_of(columns, {parse_batch(columns, R"([{"id":1},{"id":2},{"id":3}])").value()});
    table = table ? insert(*table, *stream, {.mode = WriteMode::Append}).value()
                  : insert("memory:///counts", *stream, {}).value();
  }
  for (uint64_t count : {2, 4}) {
    Manifest manifest = *table->manifest();
    manifest.writer_version.reset();
    auto fragments = *manifest.fragments;
    for (Fragment& fragment : fragments) fragment.physical_rows = count;
    manifest.fragments = std::make_shared<const std::vector<Fragment>>(std::move(fragments));
    Dataset old(table->place(), {std::make_shared<const Manifest>(manifest), table->indices(), table->location()});
    EXPECT_EQ(read({old, std::nullopt, "id > 1"}).rows, R"([{"id":2},{"id":3},{"id":2},{"id":3},{"id":2},{"id":3}])");
  }
}

// A damaged file is restored from a backup, or it is gone.
TEST(Scanner, SeesWhenSmallFilesChange) {
  auto columns = schema({field("word", utf8())});
  auto folder = platform::TemporaryDirectory::create().value();
  std::optional<Dataset> table;
  for (const char* word : {"apple", "pear", "plum"}) {
    auto stream = stream_of(columns, {parse_batch(columns, fmt::format(R"([{{"word":"{}"}}])", word)).value()});
    table = table ? insert(*table, *stream, {.mode = WriteMode::Append}).value()
                  : insert(file_name(folder.path().child("words")), *stream, {}).value();
  }
  std::string name = file_name(table->fragments()[1].path_of(table->fragments()[1].record().files[0]));
  std::ifstream file(name);
  std::string bytes(std::istreambuf_iterator<char>(file), {}), damaged = bytes;
  damaged.replace(damaged.find("pear"), 4, "bear");
  auto written = std::filesystem::last_write_time(name);
  auto read_with = [&](const std::string& content) {
    std::ofstream(name) << content;
    std::filesystem::last_write_time(name, written);
    std::this_thread::sleep_for(20ms);  // more than a tick of the file system's clock
    return read({*table}).rows;
  };
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(read_with(damaged), R"([{"word":"apple"},{"word":"bear"},{"word":"plum"}])");
    EXPECT_EQ(read_with(bytes), R"([{"word":"apple"},{"word":"pear"},{"word":"plum"}])");
  }
  std::filesystem::remove(name);
  Scanner all{*table}, first{*table, std::nullopt, "word > 'a'"};
  EXPECT_TRUE(collect(*all.stream().value()).error().is(kNotFound));
  first.limit = 1;
  EXPECT_EQ(read(first).rows, R"([{"word":"apple"}])");
}

// The cache keeps small objects of a bucket, but not those that can't be opened.
TEST(Scanner, FetchesDamagedObjectsAgain) {
  struct Store : ForwardingStore {
    bool damages = false;
    Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
      TRY(ForwardingStore::read(path, offset, into));
      if (damages) std::ranges::fill(into, 0);
      return {};
    }
  };
  auto store = std::make_shared<Store>();
  auto columns = schema({field("id", int32())});
  auto stream = stream_of(columns, {parse_batch(columns, R"([{"id":1}])").value()});
  Dataset table = insert("custom://store/damaged", *stream, {.open = {.store = {.client = store}}}).value();
  table.cache().clear();
  store->damages = true;
  EXPECT_TRUE(read({table}).rows.contains("magic"));
  store->damages = false;
  EXPECT_EQ(read({table}).rows, R"([{"id":1}])");
}

// Small in a file, but not in memory.
TEST(Scanner, ReadsRepeatedTextsOnlyWhereTheyAreWanted) {
  auto columns = schema({field("id", int32()), field("text", utf8())});
  std::optional<Dataset> table;
  size_t before = Cache::of_process().store().weight();
  for (int part = 0; part < 20; ++part) {
    FixedBuilder<int32_t> ids(int32());
    BytesBuilder<int32_t> texts(utf8());
    for (int id = part * 100; id < (part + 1) * 100; ++id) {
      ids.append(id);
      EXPECT_TRUE(texts.append(std::string(20'000, static_cast<char>('a' + part))));
    }
    auto stream = stream_of(columns, {{columns, 100, {std::move(ids).finish(), std::move(texts).finish()}}});
    table = table ? insert(*table, *stream, {.mode = WriteMode::Append}).value()
                  : insert("memory:///repeated", *stream, {}).value();
    EXPECT_EQ(read({*table, std::nullopt, "id < 0"}).rows, "[]");
  }
  ASSERT_LT(table->manifest()->fragments->at(0).files[0].size.get().value(), 64u << 10);
  EXPECT_EQ(read({*table, std::nullopt, "id = 300"}).rows,
            fmt::format(R"([{{"id":300,"text":"{}"}}])", std::string(20'000, 'd')));
  EXPECT_LT(Cache::of_process().store().weight(), before + (4 << 20));
  EXPECT_EQ(Scanner({*table, std::nullopt, "text > 'b'"}).count().value(), 1900u);
}

// Vectors that are computed later take up no space in the files.
TEST(Scanner, DoesNotKeepMissingVectors) {
  auto columns = schema({field("id", int32())});
  std::optional<Dataset> table;
  for (int part = 0; part < 20; ++part) {
    auto stream = stream_of(columns, {{columns, 100, {make_fixed(int32(), std::vector<int32_t>(100, part))}}});
    table = table ? insert(*table, *stream, {.mode = WriteMode::Append}).value()
                  : insert("memory:///missing", *stream, {}).value();
  }
  table = add_columns(*table, *schema({field("vector", fixed_size_list(field("item", float32()), 384))})).value();
  size_t before = table->cache().store().weight();
  EXPECT_EQ(read({*table, std::nullopt, "vector IS NOT NULL"}).rows, "[]");
  EXPECT_LT(table->cache().store().weight(), before + (1 << 20));
}

// Merges with some of the columns leave the rows in their fragments.
TEST(Scanner, ForgetsReplacedValuesOfDictionaries) {
  auto columns = schema({field("id", int32()), field("word", dictionary(int32(), utf8()))});
  auto row = [&](int id, char letter) {
    ArrayPtr word = cast(make_text({std::string(10'000, letter)}), columns->fields[1]->type).value();
    return RecordBatch{columns, 1, {make_fixed(int32(), std::vector{id}), word}};
  };
  std::optional<Dataset> table;
  for (int id : {0, 1, 2}) {
    auto stream = stream_of(columns, {row(id, 'a')});
    table = table ? insert(*table, *stream, {.mode = WriteMode::Append}).value()
                  : insert("memory:///words", *stream, {}).value();
  }
  table = add_columns(*table, *schema({field("x", int32())})).value();
  size_t first = 0;
  for (char letter = 'b'; letter <= 'z'; ++letter) {
    table = merge_insert(*table, row(1, letter), {.on = {"id"}, .update = true}).value().dataset;
    EXPECT_EQ(read({*table, {{"id"}}, fmt::format("word LIKE '{}%'", letter)}).rows, R"([{"id":1}])");
    if (!first) first = table->cache().store().weight();
  }
  EXPECT_LT(table->cache().store().weight(), first + 100'000);
}

// Documents, pictures: how long they are, their type doesn't tell.
TEST(Scanner, ReadsLongTextsOneByOne) {
  constexpr size_t kTexts = 400, kLength = 50'000;
  auto columns = schema({field("id", int32()), field("text", utf8())});
  FixedBuilder<int32_t> ids(int32());
  BytesBuilder<int32_t> texts(utf8());
  for (size_t id = 0; id < kTexts; ++id) {
    ids.append(static_cast<int32_t>(id));
    ASSERT_TRUE(texts.append(fmt::format("{:050000}", id)));
  }
  RecordBatch rows{columns, kTexts, {std::move(ids).finish(), std::move(texts).finish()}};
  Dataset documents = insert("memory:///documents", *stream_of(columns, {rows}), {}).value();

  struct Case {
    std::string filter;
    std::optional<uint64_t> limit;
    size_t found;
  };
  const Case cases[] = {{"id % 100 = 7", {}, 4}, {"id % 100 = 7", 2, 2}, {"id % 2 = 0", {}, 200}};
  for (const Case& each : cases) {
    Scanner some{documents, {{"text"}}, each.filter};
    some.limit = each.limit;
    auto found = read(some);
    EXPECT_GE(found.rows.size(), each.found * kLength) << each.filter;
    EXPECT_LT(found.bytes, (each.found + 1) * kLength) << each.filter;
  }
  // Few of them in memory at a time.
  auto batches = collect(**Scanner{documents, {{"text"}}}.stream()).value();
  for (const RecordBatch& batch : batches) EXPECT_LT(batch.num_rows, kTexts);
}

TEST(Scanner, GivesWhatIsAskedFor) {
  auto with = [](auto change) {
    Scanner scanner{table(), {{"id"}}};
    change(scanner);
    return read(scanner).rows;
  };
  EXPECT_EQ(with([](Scanner& s) {
              s.columns = {{"place.x", "id"}}, s.filter = "place.x = -3";
            }),
            R"([{"place.x":-3,"id":3}])");
  // Members keep their order, whichever the filter reads.
  EXPECT_EQ(with([](Scanner& s) { s.columns = {{"place"}}, s.filter = "place.y = -3"; }),
            R"([{"place":{"x":-3,"y":-3}}])");
  EXPECT_EQ(
      with([](Scanner& s) { s.filter = "id BETWEEN 10009 AND 10011", s.with_row_id = s.with_row_address = true; }),
      R"([{"id":10009,"_rowid":4294967305,"_rowaddr":4294967305},{"id":10011,"_rowid":4294967307,"_rowaddr":4294967307}])");
  EXPECT_EQ(with([](Scanner& s) { s.filter = "_rowid = 4294967305"; }), R"([{"id":10009}])");
  EXPECT_EQ(with([](Scanner& s) { s.ordering = {{"place.x", false}}, s.limit = 2; }), R"([{"id":29999},{"id":29998}])");
  EXPECT_EQ(with([](Scanner& s) {
              s.ordering = {{"id", true}}, s.filter = "id < 10002", s.offset = 1, s.limit = 2;
            }),
            R"([{"id":9999},{"id":9998}])");
  EXPECT_NE(with([](Scanner& s) { s.columns = {{"id", "id"}}; }).find("Duplicate column name: id"), std::string::npos);
  EXPECT_EQ(with([](Scanner& s) { s.limit = 0; }), "[]");
  EXPECT_EQ(with([](Scanner& s) { s.limit = 0, s.filter = "id > 0"; }), "[]");
  EXPECT_EQ(with([](Scanner& s) { s.offset = 29'000, s.limit = UINT64_MAX; }), "[]");
  EXPECT_EQ(with([](Scanner& s) { s.offset = 28'998, s.limit = UINT64_MAX; }), R"([{"id":29998},{"id":29999}])");
  EXPECT_EQ(with([](Scanner& s) { s.filter = "id = NULL"; }), "[]");
  EXPECT_NE(with([](Scanner& s) { s.columns = std::vector<std::string>(); }).find("there is nothing to scan"),
            std::string::npos);
  EXPECT_NE(with([](Scanner& s) { s.columns = {{"no"}}; }).find("Column no does not exist"), std::string::npos);
  EXPECT_NE(with([](Scanner& s) { s.ordering = {{"no"}}; }).find("Column no does not exist"), std::string::npos);
  // Failures in the middle of a stream end it.
  EXPECT_NE(with([](Scanner& s) { s.filter = "1 / (id - 25000) > 5"; }).find("ivide by zero"), std::string::npos);
  // Deleted rows can't fail.
  EXPECT_EQ(with([](Scanner& s) { s.filter = "1 / (id - 10010) > 0"; }), R"([{"id":10011}])");
}

// However many rows a condition finds, all their columns belong together, also behind deleted rows.
TEST(Scanner, GivesDeletedRowsWithoutTheirIds) {
  Scanner scanner{table(), {{"id", "text"}}, "id >= 10009 AND id <= 10011"};
  scanner.with_row_id = scanner.include_deleted_rows = true;
  uint64_t first = uint64_t(1) << 32;
  EXPECT_EQ(read(scanner).rows,
            fmt::format(R"([{{"id":10009,"text":"{:0100}","_rowid":{}}},{{"id":10010,"text":"{:0100}","_rowid":null}},)"
                        R"({{"id":10011,"text":"{:0100}","_rowid":{}}}])",
                        10009, first + 9, 10010, 10011, first + 11));
  // The same when only few are fetched, and when they are counted off.
  scanner.columns = {{"id"}};
  scanner.filter = {};
  scanner.offset = 10'010;
  scanner.limit = 1;
  EXPECT_EQ(read(scanner).rows, R"([{"id":10010,"_rowid":null}])");
  scanner.with_row_id = false;
  EXPECT_TRUE(read(scanner).rows.contains("include_deleted_rows is set but with_row_id is false"));
}

TEST(Scanner, CutsBatchesExactly) {
  Scanner scanner{table(), {{"id"}}, "id % 7 = 0"};
  scanner.batch_size = 1000;
  scanner.strict_batch_size = true;
  uint64_t rows = scanner.count().value();
  auto stream = scanner.stream().value();
  for (uint64_t left = rows; left > 0;) {
    auto batch = stream->next().value();
    ASSERT_TRUE(batch);
    EXPECT_EQ(batch->num_rows, std::min<uint64_t>(left, 1000));
    left -= batch->num_rows;
  }
  EXPECT_FALSE(stream->next().value());
}

TEST(Scanner, FindsWholeRows) {
  for (int step : {1, 7, 100, 3000, 50'000}) {
    for (std::string condition : {"id % {} = 0", "place.x % {} = 0", "text IS NOT NULL AND id % {} = 0"}) {
      Scanner scanner{table(), {{"text", "id", "place", "_rowid"}}, fmt::format(fmt::runtime(condition), step)};
      scanner.with_row_address = true;
      std::string expected;
      for (int id = 0; id < 3 * kRows; id += step) {
        if (id / kRows == 1 && id % 10 == 0) continue;
        uint64_t address = (uint64_t(id) / kRows << 32) + id % kRows;
        expected += fmt::format(R"({}{{"text":"{:0100}","id":{},"place":{{"x":{},"y":{}}},"_rowid":{},"_rowaddr":{}}})",
                                expected.empty() ? "" : ",", id, id, -id, -id, address, address);
      }
      EXPECT_TRUE(read(scanner).rows == "[" + expected + "]") << condition << " " << step << "\n"
                                                              << read(scanner).rows.substr(0, 400);
    }
  }
}

// Many small fragments are one batch, which may have far more rows than a limit needs.
TEST(RowFilter, TestsOnlyTheFirstRowsIfTheyAreEnough) {
  std::vector<int32_t> ids(200'000);
  std::iota(ids.begin(), ids.end(), 0);
  RecordBatch rows{schema({field("id", int32())}), ids.size(), {make_fixed(int32(), ids)}};
  Schema columns = table().schema()->project({"id"}).value();
  auto last_fails = Planner(rows.schema).parse_filter("id % 10 = 0 AND 1 / (id - 199990) < 1", TrailingText::Refuse);
  auto filter =
      RowFilter::make(columns, last_fails.value(), std::make_shared<const Schema>(columns), false, false).value();
  for (size_t limit : {1, 1'000, 10'000}) {
    RecordBatch found = filter->find_in(rows, limit).value();
    ASSERT_GE(found.num_rows, limit);
    for (size_t i = 0; i < found.num_rows; ++i) EXPECT_EQ(found.column<int32_t>(0)[i], 10 * i);
  }
  EXPECT_FALSE(filter->find_in(rows, 20'000));
}

// Nothing else is read, and rows are tested only where more were found than fulfil the condition.
TEST(Scan, LooksOnlyAtTheRowsThatWereFound) {
  CandidateRows found{.exact = {0}};
  for (uint32_t offset : {3, 4, 9'000}) found.rows.insert(row_address(0, offset));
  for (uint32_t offset : {9, 10, 11, 12}) found.rows.insert(row_address(1, offset));
  RoaringBitmap others;
  others.insert_range(0, kRows - 5);
  found.rows.insert(2, {others, true});
  Planner planner(table().schema()->to_arrow());
  auto ids = [&](std::vector<std::string> columns) {
    auto condition = planner.parse_filter("id % 2 = 0", TrailingText::Refuse).value();
    ScanOptions options{.projection = std::make_shared<const Schema>(table().schema()->project(columns).value()),
                        .found = std::make_shared<const CandidateRows>(found)};
    auto stream = scan_where(table(), options, condition).value()->execute({}).value();
    return concat(stream->schema(), collect(*stream).value()).value();
  };
  EXPECT_EQ(to_json(ids({"id"})), R"([{"id":3},{"id":4},{"id":9000},{"id":10012},{"id":29996},{"id":29998}])");
  EXPECT_EQ(
      to_json(ids({"place"})),
      R"([{"place":{"x":-3,"y":-3}},{"place":{"x":-4,"y":-4}},{"place":{"x":-9000,"y":-9000}},)"
      R"({"place":{"x":-10012,"y":-10012}},{"place":{"x":-29996,"y":-29996}},{"place":{"x":-29998,"y":-29998}}])");
  EXPECT_EQ(ids({}).num_rows, 5u);  // a column must tell how many there are, so all are tested
}

TEST(TakeRows, GivesThemInTheOrderOfTheirAddresses) {
  auto ids = [](std::vector<uint64_t> addresses) {
    auto rows = take_rows(table(), addresses, table().schema()->project({"id"}).value());
    return rows ? to_json(*rows) : rows.error().display();
  };
  // The second of them is deleted.
  EXPECT_EQ(ids({row_address(2, 5), row_address(1, 10), row_address(0, 3), row_address(2, 5), row_address(1, 11)}),
            R"([{"id":20005},{"id":3},{"id":20005},{"id":10011}])");
  EXPECT_EQ(ids({}), "[]");
  EXPECT_NE(ids({row_address(9, 0)}).find("_rowaddr 38654705664 belongs to non-existent fragment: 9"),
            std::string::npos);
}

// Long values that pack well: a file of some kilobytes has 100 MiB of them.
TEST(Scanner, BatchesEndBeforeTheyTakeTooMuchMemory) {
  constexpr size_t kRows = 100, kLength = 1 << 20;
  std::vector<int8_t> keys(kRows);
  for (size_t i = 0; i < kRows; ++i) keys[i] = i % 2;
  auto masks = make_dictionary(dictionary(int8(), binary()), kRows, Buffer::adopt(std::move(keys)),
                               make_text({std::string(kLength, 'a'), std::string(kLength, 'b')}, binary()));
  std::vector<float> places(kRows);
  std::iota(places.begin(), places.end(), 0.f);
  auto vectors = make_vectors(make_fixed(float32(), std::move(places)), 1).value();
  for (const ArrayPtr& column : {masks, cast(masks, binary()).value()}) {
    RecordBatch rows{schema({field("vector", vectors->type), field("mask", column->type)}), kRows, {vectors, column}};
    Dataset table =
        insert("memory:///" + make_uuid_text(), *stream_of(rows.schema, {rows}), {.version = FileVersion::V2_1})
            .value();
    Scanner all{table, {{"mask"}}}, given = all, nearest = all;
    given.batch_size = 8192;
    nearest.nearest = NearestQuery{"vector", make_fixed(float32(), std::vector<float>{0}), kRows};
    for (auto& [scanner, most] : {std::pair(all, 16u), {given, 64u}, {nearest, 64u}}) {
      auto stream = scanner.stream().value();
      size_t found = 0;
      while (auto batch = stream->next().value()) {
        EXPECT_LE(batch->num_rows, most);
        for (size_t i = 0; i < batch->num_rows; ++i, ++found)
          ASSERT_TRUE(equal_rows(*batch->columns[0], i, *column, found)) << found;
      }
      EXPECT_EQ(found, kRows);
    }
  }
}

// Where most rows pass the filter, each core would hold thousands of wide ones.
TEST(Scanner, FiltersFewWideRowsAtATimeOnSmallMachines) {
  constexpr size_t kRows = 4096, kWide = 256;
  std::vector<int32_t> ids(kRows);
  std::iota(ids.begin(), ids.end(), 0);
  auto vectors = make_vectors(make_fixed(float32(), std::vector<float>(kRows * kWide)), kWide).value();
  RecordBatch rows{
      schema({field("id", int32()), field("vector", vectors->type)}), kRows, {make_fixed(int32(), ids), vectors}};
  Dataset table = insert("memory:///" + make_uuid_text(), *stream_of(rows.schema, {rows}), {}).value();
  ScopedMachineMemory small(32 << 20);
  auto stream = Scanner{table, {{"id", "vector"}}, "id >= 0"}.stream().value();
  std::vector<int32_t> found;
  while (auto batch = stream->next().value()) {
    EXPECT_LE(batch->num_rows, 1024u);
    std::ranges::copy(batch->column<int32_t>(0), std::back_inserter(found));
  }
  EXPECT_EQ(found, ids);
}

TEST(Scanner, Counts) {
  EXPECT_EQ(Scanner{table()}.count(), 29'000u);
  EXPECT_EQ((Scanner{table(), {}, "id >= 10000 AND id < 10020"}.count()), 18u);
  EXPECT_EQ((Scanner{table(), {}, "_rowid < 5"}.count()), 5u);
  EXPECT_EQ((Scanner{table(), {}, "false"}.count()), 0u);
}

}  // namespace
}  // namespace tamber
