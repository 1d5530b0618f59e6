#include "tamber/write/merge_insert.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>
#include <numeric>
#include <random>
#include <set>
#include <thread>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/base/testing.h"
#include "platform/store/testing.h"
#include "tamber-table/paths.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

struct Row {
  std::optional<int32_t> key;
  std::optional<int32_t> a, b;
  auto operator<=>(const Row&) const = default;
};
using ModelRows = std::vector<Row>;

// Conditions over the columns of one side, the other, both and neither.
struct UpdateIf {
  const char* text;
  bool (*test)(const Row& source, const Row& target);
};
const UpdateIf kUpdateIf[] = {
    {nullptr, [](const Row&, const Row&) { return true; }},
    {"source.a > target.a", [](const Row& row, const Row& old) { return row.a && old.a && *row.a > *old.a; }},
    {"target.a < 5", [](const Row&, const Row& old) { return old.a && *old.a < 5; }},
    {"source.a < 5", [](const Row& row, const Row&) { return row.a && *row.a < 5; }},
    {"true", [](const Row&, const Row&) { return true; }},
};

// What a merge insert means, row by row.
ModelRows merged(const ModelRows& table, const ModelRows& source, const MergeInsertOptions& options,
                 const UpdateIf& update_if, bool whole) {
  auto same = [](const Row& left, const Row& right) { return left.key && left.key == right.key; };
  ModelRows result;
  for (const Row& old : table) {
    bool found = false;
    std::optional<Row> now = old;
    for (const Row& row : source) {
      if (!same(old, row)) continue;
      found = true;
      if (!options.update || !update_if.test(row, old)) continue;
      if (whole)
        result.push_back(row), now.reset();
      else
        now = {old.key, row.a, old.b};
    }
    if (!found && old.key && options.remove && (!options.remove_if || (old.a && *old.a < 5))) now.reset();
    if (now) result.push_back(*now);
  }
  for (const Row& row : source)
    if (options.insert && std::ranges::none_of(table, [&](const Row& old) { return same(old, row); }))
      result.push_back({row.key, row.a, whole ? row.b : std::nullopt});
  std::ranges::sort(result);
  return result;
}

// Keys come as one column of a type, or as two columns.
struct KeyType {
  const char* name;
  std::vector<TypePtr> types;
};
const KeyType kKeyTypes[] = {{"numbers", {int32()}},
                             {"floats", {float64()}},
                             {"texts", {utf8()}},
                             {"dictionary", {dictionary(int16(), utf8())}},
                             {"two columns", {utf8(), int32()}}};

ArrayPtr column_of(const ModelRows& rows, std::optional<int32_t> Row::*member) {
  FixedBuilder<int32_t> values(int32());
  for (const Row& row : rows)
    if (row.*member)
      values.append(*(row.*member));
    else
      values.append_null();
  return std::move(values).finish();
}

RecordBatch batch_of(const ModelRows& rows, const KeyType& key, std::vector<std::string> columns) {
  std::vector<ArrowFieldPtr> fields;
  std::vector<ArrayPtr> arrays;
  for (const std::string& name : columns) {
    bool is_key = name.starts_with("k");
    ArrayPtr values = column_of(rows, is_key ? &Row::key : name == "a" ? &Row::a : &Row::b);
    if (is_key) values = cast(values, key.types[name[1] - '0']).value();
    if (is_key && values->type->id == TypeId::Float64) {  // zeros of both signs are one key
      std::vector<double> items(values->as<double>().begin(), values->as<double>().end());
      for (size_t i = 0; i < items.size(); i += 2) items[i] = items[i] == 0 ? -0.0 : items[i];
      values = make_fixed(float64(), std::move(items), values->validity);
    }
    fields.push_back(field(name, values->type));
    arrays.push_back(std::move(values));
  }
  return {schema(std::move(fields)), rows.size(), std::move(arrays)};
}

ModelRows rows_of(const Dataset& table) {
  auto stream = Scanner{.dataset = table, .columns = {{"k0", "a", "b"}}}.stream().value();
  ModelRows rows;
  auto batches = collect(*stream).value();
  for (const auto& batch : batches) {
    ArrayPtr keys = batch.columns[0];
    if (keys->dictionary) keys = cast(keys, keys->type->value).value();
    keys = cast(keys, int32()).value();
    auto value = [](const Array& column, size_t i) -> std::optional<int32_t> {
      if (column.is_null(i)) return std::nullopt;
      return column.as<int32_t>()[i];
    };
    for (size_t i = 0; i < batch.num_rows; ++i)
      rows.push_back({value(*keys, i), value(*batch.columns[1], i), value(*batch.columns[2], i)});
  }
  std::ranges::sort(rows);
  return rows;
}

TEST(MergeInsert, GivesWhatAPlainModelGives) {
  std::mt19937 random(1);
  auto flip = [&] { return random() % 2 == 0; };
  auto random_rows = [&](size_t count, int keys) {
    ModelRows rows(count);
    for (Row& row : rows) {
      if (random() % 10) row.key = static_cast<int32_t>(random() % keys);
      if (random() % 10) row.a = static_cast<int32_t>(random() % 10);
      row.b = static_cast<int32_t>(random() % 100);
    }
    return rows;
  };
  int merges = 0;
  for (int round = 0; round < 300 && !testing::Test::HasFailure(); ++round) {
    const KeyType& key = kKeyTypes[round % std::size(kKeyTypes)];
    std::vector<std::string> all{"k0"};
    if (key.types.size() > 1) all.emplace_back("k1");
    MergeInsertOptions options{.on = all};
    if (random() % 8 == 0) options.on.push_back(all[0]);  // naming a key twice changes nothing
    all.insert(all.end(), {"a", "b"});
    options.update = flip(), options.insert = flip(), options.remove = flip();
    const UpdateIf& update_if = kUpdateIf[random() % std::size(kUpdateIf)];
    if (update_if.text) options.update_if = update_if.text;
    if (flip()) options.remove_if = "a < 5";
    bool whole = options.remove || flip();

    ModelRows first = random_rows(1 + random() % 30, 20), second = random_rows(random() % 30, 20);
    auto dataset =
        insert("memory:///" + make_uuid_text(),
               *stream_of(batch_of(first, key, all).schema, {batch_of(first, key, all)}), {.limits = {.max_rows = 10}});
    auto more = batch_of(second, key, all);
    dataset = insert(*dataset, *stream_of(more.schema, {more}), {.mode = WriteMode::Append});
    dataset = delete_rows(*dataset, "b < 10");
    ModelRows before = rows_of(dataset.value());

    // Columns in any order; of several rows for one in place, the last one counts, so keys are told apart there.
    ModelRows source = random_rows(random() % 20, 30);
    std::vector<std::string> columns = all;
    if (!whole) columns.pop_back();
    std::ranges::shuffle(columns, random);
    size_t half = source.size() / 2;
    std::vector<RecordBatch> batches{batch_of({source.begin(), source.begin() + half}, key, columns),
                                     batch_of({source.begin() + half, source.end()}, key, columns)};
    // The rows of a stream go to a temporary file here.
    ScopedEnvironment no_memory("TAMBER_MEM_POOL_SIZE", "1");
    auto result = merge_insert(*dataset, flip() ? Rows(batches) : Rows(stream_of(batches[0].schema, batches)), options);
    if (!options.update && !options.insert && !options.remove) {
      EXPECT_TRUE(!result && result.error().message().contains("not configured to change the data"));
      continue;
    }
    ASSERT_TRUE(result) << result.error().display();
    ModelRows expected = merged(before, source, options, update_if, whole);
    EXPECT_EQ(rows_of(result->dataset), expected)
        << key.name << ", round " << round << (whole ? "" : ", some columns") << (options.update ? ", update" : "")
        << (update_if.text ? std::string(" if ") + update_if.text : "") << (options.insert ? ", insert" : "")
        << (options.remove ? ", remove" : "");
    EXPECT_EQ(result->dataset.version(), dataset->version() + 1);
    ++merges;
  }
  EXPECT_GT(merges, 100);
}

Dataset table_of(std::string_view json) {
  auto columns = schema({field("id", int32()), field("x", int32()), field("s", utf8())});
  return insert("memory:///" + make_uuid_text(), *stream_of(columns, {parse_batch(columns, json).value()}), {}).value();
}
const ArrowSchemaPtr& some_columns() {
  static const auto* made = new auto(schema({field("id", int32()), field("x", int32())}));
  return *made;
}

// ModelRows that changed in place are still where they were, and only the columns that came are written.
TEST(MergeInsert, WritesSomeColumnsBesideTheOthers) {
  Dataset table = table_of(R"([{"id":1,"x":1,"s":"a"},{"id":2,"x":2,"s":"b"},{"id":3,"x":3,"s":"c"}])");
  auto rows = parse_batch(some_columns(), R"([{"id":2,"x":20},{"id":2,"x":21},{"id":9,"x":90}])").value();
  auto merged = merge_insert(table, rows, {.on = {"id"}, .update = true}).value();
  auto stream = Scanner{.dataset = merged.dataset}.stream().value();
  EXPECT_EQ(to_json(concat(stream->schema(), collect(*stream).value()).value()),
            R"([{"id":1,"x":1,"s":"a"},{"id":2,"x":21,"s":"b"},{"id":3,"x":3,"s":"c"},{"id":9,"x":90,"s":null}])");
  EXPECT_EQ(merged.inserted, 1u);
  EXPECT_EQ(merged.updated, 2u);
  auto fragments = merged.dataset.fragments();
  ASSERT_EQ(fragments.size(), 2u);
  ASSERT_EQ(fragments[0].record().files.size(), 2u);
  EXPECT_EQ(fragments[0].record().files[0].fields, (std::vector<int32_t>{0, -2, 2}));
  EXPECT_EQ(fragments[0].record().files[1].fields, std::vector<int32_t>{1});
}

Dataset two_hundred_rows() {
  std::string json;
  for (int id = 0; id < 200; ++id) json += fmt::format(R"({}{{"id":{},"x":{},"s":"old"}})", id ? "," : "[", id, id);
  return table_of(json + "]");
}
Dataset with_text_index(const Dataset& table) {
  return create_index(table, {.column = "s", .kind = "Inverted"}).value();
}
const ArrowSchemaPtr& id_and_text() {
  static const auto* made = new auto(schema({field("id", int32()), field("s", utf8())}));
  return *made;
}

// In place, the index would lose all rows of the file.
TEST(MergeInsert, CopiesFewRowsWhoseTextsAreSearched) {
  Dataset table = with_text_index(two_hundred_rows());
  auto merge = [&](std::string_view json) {
    return merge_insert(table, parse_batch(id_and_text(), json).value(), {.on = {"id"}, .update = true}).value();
  };
  auto merged = merge(R"([{"id":7,"s":"new a"},{"id":3,"s":"new"},{"id":3,"s":"new b"},{"id":900,"s":"new c"}])");
  EXPECT_EQ(merged.inserted, 1u);
  EXPECT_EQ(merged.updated, 3u);
  ASSERT_EQ(merged.dataset.indices()->size(), 1u);
  EXPECT_TRUE(merged.dataset.indices()->at(0).fragment_bitmap->contains(0));
  auto found = Scanner{.dataset = merged.dataset, .text = FtsQuery{MatchQuery{.terms = "new"}}}.stream().value();
  EXPECT_EQ(concat(found->schema(), collect(*found).value())->num_rows, 3u);
  // Others who read the same version may change other rows of the file.
  EXPECT_EQ(merge(R"([{"id":8,"s":"new d"}])").attempts, 1u);
  merged = merge(R"([{"id":7,"s":"new e"}])");
  EXPECT_EQ(merged.attempts, 2u);
  auto stream = Scanner{.dataset = merged.dataset, .filter = "s <> 'old'", .ordering = {{"s"}}}.stream().value();
  EXPECT_EQ(to_json(concat(stream->schema(), collect(*stream).value()).value()),
            R"([{"id":3,"x":3,"s":"new b"},{"id":900,"x":null,"s":"new c"},{"id":8,"x":8,"s":"new d"},)"
            R"({"id":7,"x":7,"s":"new e"}])");
  EXPECT_EQ(merged.dataset.count_rows(), 201u);
}

TEST(MergeInsert, CopiesFewRowsIfThatWritesLess) {
  auto columns = schema({field("id", int32()), field("long", utf8())});
  std::mt19937 random;
  std::vector<std::string> texts(200, std::string(20'000, 'a'));  // 4 MB, also when compressed
  for (std::string& text : texts)
    for (char& letter : text) letter = static_cast<char>('a' + random() % 26);
  RecordBatch all{schema({columns->fields[1]}), 200, {make_text(texts)}};
  for (bool has_index : {false, true}) {
    Dataset table = add_columns(two_hundred_rows(), *stream_of(all.schema, {all})).value();
    if (has_index) table = with_text_index(table);
    auto row = parse_batch(columns, R"([{"id":7,"long":"short"}])").value();
    auto merged = merge_insert(table, row, {.on = {"id"}, .update = true}).value();
    EXPECT_EQ(merged.dataset.fragments().size(), has_index ? 1u : 2u);  // no other row leaves the index
  }
}

TEST(MergeInsert, ReplacesColumnsInPlaceIfCopiesCostMore) {
  Dataset table = with_text_index(two_hundred_rows());
  auto picture = schema({field("picture", binary())});
  std::vector<std::string> pictures(200);
  pictures[5] = pictures[6] = std::string(33 << 20, 'a');
  auto column = cast(make_text(pictures), binary()).value();
  Dataset with_pictures = add_columns(table, *stream_of(picture, {{picture, 200, {column}}})).value();
  std::string many = R"([{"id":0,"s":""})";
  for (int id = 1; id <= 100; ++id) many += fmt::format(R"(,{{"id":{},"s":""}})", id);
  struct Case {
    Dataset table;
    ArrowSchemaPtr columns;
    std::string rows;
  } cases[] = {{table, some_columns(), R"([{"id":1,"x":-1}])"},  // no row leaves the index
               {table, id_and_text(), many + "]"},
               {with_pictures, id_and_text(), R"([{"id":5,"s":""},{"id":6,"s":""}])"}};
  for (const Case& one : cases) {
    auto files = [&] { return one.table.store()->read_directory(data_folder(one.table.base())).value().size(); };
    size_t before = files();
    auto rows = parse_batch(one.columns, one.rows).value();
    auto merged = merge_insert(one.table, rows, {.on = {"id"}, .update = true}).value();
    EXPECT_EQ(merged.dataset.fragments().size(), 1u) << one.rows;
    EXPECT_EQ(merged.dataset.fragment(0)->record().deletion_file, std::nullopt) << one.rows;
    EXPECT_EQ(files(), before + 1) << one.rows;
  }
}

// Of a list that was rewritten a data file of version 2.1 names the items only.
TEST(MergeInsert, TakesRewrittenListsOutOfTheirIndex) {
  auto columns = schema({field("id", int32()), field("tags", list(item_field(utf8()))), field("x", int32())});
  auto some = schema({columns->fields[0], columns->fields[1]});
  for (FileVersion version : {FileVersion::V2_0, FileVersion::V2_1}) {
    auto old = parse_batch(columns, R"([{"id":1,"tags":["old"]},{"id":2,"tags":["old"]}])").value();
    Dataset table = insert("memory:///" + make_uuid_text(), *stream_of(columns, {old}), {.version = version}).value();
    table = create_index(table, {.column = "tags", .kind = "LabelList"}).value();
    auto rows = parse_batch(some, R"([{"id":1,"tags":["new"]}])").value();
    table = merge_insert(table, rows, {.on = {"id"}, .update = true}).value().dataset;
    for (auto [tag, id] : {std::pair("new", "[1]"), std::pair("old", "[2]")}) {
      std::string filter = fmt::format("array_has_any(tags, ['{}'])", tag);
      auto found = collect(*Scanner{.dataset = table, .columns = {{"id"}}, .filter = filter}.stream().value()).value();
      ASSERT_EQ(found.size(), 1) << tag << to_text(version);
      EXPECT_EQ(to_json(*found[0].columns[0]), id);
    }
  }
}

// All pairs of old and new rows would take gigabytes.
TEST(MergeInsert, TakesKeysThatAllRowsHave) {
  constexpr int kRows = 20'000;
  Dataset table = table_of(R"([{"id":1,"x":-1,"s":"a"}])");
  std::vector<int32_t> x(kRows);
  for (int32_t i = 0; i < kRows; ++i) x[i] = i;
  auto ones = make_fixed(int32(), std::vector<int32_t>(kRows, 1));
  RecordBatch rows{some_columns(), kRows, {ones, make_fixed(int32(), x)}};
  auto nulls = make_nulls(utf8(), kRows);
  RecordBatch whole{table.schema()->to_arrow(), kRows, {rows.columns[0], rows.columns[1], nulls}};
  table = insert(table, *stream_of(whole.schema, {whole}), {.mode = WriteMode::Append}).value();
  auto none = merge_insert(table, whole, {.on = {"id"}}).value();
  EXPECT_EQ(none.inserted + none.updated, 0u);
  for (auto condition : {std::optional<std::string>(), std::optional<std::string>("source.x < 2")}) {
    if (condition) rows = take(rows, std::vector<uint32_t>{0, 1, 2, 3}).value();
    auto merged = merge_insert(table, rows, {.on = {"id"}, .update = true, .update_if = condition}).value();
    EXPECT_EQ(merged.updated, uint64_t(kRows + 1) * (condition ? 2 : kRows));
    Scanner last{.dataset = merged.dataset, .filter = fmt::format("x = {}", condition ? 1 : kRows - 1)};
    EXPECT_EQ(last.count().value(), kRows + 1u);
  }
}

// Few keys are looked up in the index, which knows nothing of what happened since.
TEST(MergeInsert, FindsTheSameRowsThroughAnIndex) {
  auto columns = schema({field("id", int32()), field("x", int32())});
  auto rows = [&](int from, int count) {
    FixedBuilder<int32_t> ids(int32());
    for (int i = 0; i < count; ++i) ids.append(from + i);
    auto values = std::move(ids).finish();
    return stream_of(columns, {{columns, values->length, {values, values}}});
  };
  std::string uri = "memory:///" + make_uuid_text();
  Dataset table = insert(uri, *rows(0, 40'000), {.limits = {.max_rows = 15'000}}).value();
  table = create_index(table, {.column = "id"}).value();
  table = insert(table, *rows(40'000, 10), {.mode = WriteMode::Append}).value();
  table = delete_rows(table, "id = 20000").value();
  const char* changes = R"([{"id":7,"x":-1},{"id":20000,"x":-2},{"id":40003,"x":-3},{"id":null,"x":-4}])";
  // The second time all but the null are there, in a new fragment.
  for (uint64_t inserted : {2, 1}) {
    auto merged = merge_insert(table, parse_batch(columns, changes).value(), {.on = {"id"}, .update = true});
    ASSERT_TRUE(merged) << merged.error().display();
    table = merged->dataset;
    auto stream = Scanner{.dataset = table, .filter = "x < 0 OR id IN (7, 20000, 40003)", .ordering = {{"x"}}}.stream();
    std::string null = R"({"id":null,"x":-4},)";
    EXPECT_EQ(merged->inserted, inserted);
    EXPECT_EQ(to_json(concat(columns, collect(**stream).value()).value()),
              "[" + null + (inserted == 1 ? null : "") + R"({"id":40003,"x":-3},{"id":20000,"x":-2},{"id":7,"x":-1}])");
  }
}

// There a scan needs a request for each fragment, however small.
TEST(MergeInsert, UsesTheIndexOfARemoteTableForAsManyKeysAsFragments) {
  auto store = std::make_shared<CountingStore>();
  auto columns = schema({field("id", int32())});
  auto ids = [&](int count) {
    std::vector<int32_t> values(count);
    std::iota(values.begin(), values.end(), 0);
    return RecordBatch{columns, values.size(), {make_fixed(int32(), std::move(values))}};
  };
  InsertOptions options{.limits = {.max_rows = 10}, .open = {.store = {.client = store}}};
  Dataset table = insert("custom://store/many", *stream_of(columns, {ids(500)}), options).value();
  table = create_index(table, {.column = "id"}).value();
  store->reads = 0;
  auto merged = merge_insert(table, ids(40), {.on = {"id"}, .update = true}).value();
  EXPECT_EQ(merged.updated, 40u);
  EXPECT_LT(store->reads, 10);  // these rows are in 4 of 50 fragments
}

// As an import of one document does it, whose old pieces go.
TEST(MergeInsert, FindsWhatItRemovesThroughAnIndex) {
  auto store = std::make_shared<CountingStore>();
  auto columns = schema({field("id", int32()), field("document", int32())});
  auto pieces = [&](int first, int count, int each) {
    std::vector<int32_t> ids(count), documents(count, 7);
    for (int i = 0; i < count; ++i) ids[i] = first + i, documents[i] = each ? i / each : 7;
    return RecordBatch{columns, ids.size(), {make_fixed(int32(), ids), make_fixed(int32(), documents)}};
  };
  InsertOptions options{.limits = {.max_rows = 10}, .open = {.store = {.client = store}}};
  Dataset table = insert("custom://store/documents", *stream_of(columns, {pieces(0, 500, 10)}), options).value();
  for (const char* column : {"id", "document"}) table = create_index(table, {.column = column}).value();
  table = insert(table, *stream_of(columns, {pieces(900, 3, 0)}), {.mode = WriteMode::Append}).value();
  table.cache().clear();
  store->reads = 0;
  // Changes three pieces, one of which is in no index yet, adds one, and takes one from another document.
  std::vector<RecordBatch> rows{pieces(70, 2, 0), pieces(901, 1, 0), pieces(999, 1, 0), pieces(300, 1, 0)};
  MergeInsertOptions replace{.on = {"id"}, .update = true, .insert = true, .remove = true};
  replace.remove_if = "document = 7";
  auto merged = merge_insert(table, Rows(rows), replace).value();
  EXPECT_LT(store->reads, 10);  // the rows are in 3 of 51 fragments
  EXPECT_EQ(merged.updated, 4u);
  EXPECT_EQ(merged.inserted, 1u);
  EXPECT_EQ(merged.deleted, 10u);
  Scanner left{.dataset = merged.dataset, .filter = "document = 7"};
  EXPECT_EQ(left.count().value(), 5u);
}

TEST(MergeInsert, RefusesWhatItCannotDo) {
  Dataset table = table_of(R"([{"id":1,"x":1,"s":"a"}])");
  auto whole = table.schema()->to_arrow();
  auto other = schema({field("id", utf8())}), unknown = schema({field("id", int32()), field("y", int32())});
  struct Case {
    ArrowSchemaPtr columns;
    MergeInsertOptions options;
    const char* text;
  } cases[] = {
      {whole, {}, "A merge insert operation must specify at least one on key"},
      {whole, {.on = {"id"}, .insert = false}, "The merge insert job is not configured to change the data in any way"},
      {whole, {.on = {"no"}}, "The key column no is not among"},
      {other, {.on = {"id"}}, "`id` should have type int32 but type was string"},
      {unknown, {.on = {"id"}}, "unexpected=[y]"},
      {some_columns(), {.on = {"id"}, .remove = true}, "when the source data has a different schema"},
      {whole,
       {.on = {"id"}, .update = true, .update_if = "source.x + 1"},
       "received a 'when matched update if' expression"},
      {whole, {.on = {"id"}, .remove = true, .remove_if = "x"}, "received expression (x) which has data type Int32"},
      {whole, {.on = {"id"}, .update = true, .update_if = "source.x > 1 target.x"}, "target"},
      {whole, {.on = {"id"}, .update = true, .update_if = "source.no > 1"}, "no"},
  };
  for (const Case& one : cases) {
    auto result = merge_insert(table, make_empty(one.columns), one.options);
    EXPECT_TRUE(!result && result.error().display().contains(one.text))
        << one.text << ": " << (result ? "done" : result.error().display());
  }
  EXPECT_EQ(table.latest_version(), 1u);
}

// Others' rows with the same new key are found when it comes to the commit.
TEST(MergeInsert, NeverAddsAKeyThatOthersAddedMeanwhile) {
  Dataset table = table_of(R"([{"id":1,"x":1,"s":"a"}])");
  std::vector<std::jthread> writers;
  for (int writer = 0; writer < 6; ++writer)
    writers.emplace_back([&table, writer] {
      for (int round = 0; round < 5; ++round) {
        auto rows = parse_batch(table.schema()->to_arrow(),
                                fmt::format(R"([{{"id":{},"x":{},"s":"{}"}},{{"id":{},"x":{},"s":"{}"}}])", round,
                                            writer, writer, round + 1, writer, writer));
        // From the oldest version each time, so that most attempts meet.
        auto merged = merge_insert(table, *rows, {.on = {"id"}, .update = true});
        EXPECT_TRUE(merged) << merged.error().display();
      }
    });
  writers.clear();
  table = table.latest().value();
  auto stream = Scanner{.dataset = table, .columns = {{"id"}}, .ordering = {{"id"}}}.stream().value();
  EXPECT_EQ(to_json(*concat(stream->schema(), collect(*stream).value()).value().columns[0]), "[0,1,2,3,4,5]");
  // Of attempts that failed nothing is left.
  std::set<std::string> files;
  for (uint64_t version = 1; version <= table.version(); ++version) {
    ManifestPtr manifest = table.checkout(version)->manifest();
    for (const Fragment& fragment : *manifest->fragments)
      for (const DataFile& file : fragment.files) files.insert(file.path);
  }
  EXPECT_EQ(table.store()->read_directory(data_folder(table.base())).value().size(), files.size());
}

// Or each attempt would take longer than the last, and others get ahead of it again.
TEST(MergeInsert, ReadsTheKeysOfOthersOnceThoughTheyAddWithoutAPause) {
  struct Store : ForwardingStore {
    std::function<void()> before_version;
    std::mutex mutex;
    std::map<std::string, int> reads;

    Store() { shape = {.at_once = 4}; }
    Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
      if (path.parent().name() == "_versions" && before_version) before_version();
      return ForwardingStore::put(path, bytes, if_exists);
    }
    Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
      count(path);
      return ForwardingStore::read(path, offset, into);
    }
    Result<Buffer> get(const StorePath& path) override {
      count(path);
      return ForwardingStore::get(path);
    }
    void count(const StorePath& path) {
      std::lock_guard lock(mutex);
      if (path.parent().name() == "data") ++reads[path.text()];
    }
  };
  auto store = std::make_shared<Store>();
  auto rows = [](int id) { return parse_batch(some_columns(), fmt::format(R"([{{"id":{},"x":0}}])", id)).value(); };
  Dataset table =
      insert("custom://store/t", *stream_of(some_columns(), {rows(0)}), {.open = {.store = {.client = store}}}).value();
  int others = 0;
  bool adding = false;
  store->before_version = [&] {
    if (adding || others == 8) return;
    adding = true;
    Dataset newest = table.latest().value();
    EXPECT_TRUE(insert(newest, *stream_of(some_columns(), {rows(++others)}), {.mode = WriteMode::Append}));
    adding = false;
  };
  auto merged = merge_insert(table, rows(100), {.on = {"id"}, .update = true});
  ASSERT_TRUE(merged) << merged.error().display();
  EXPECT_EQ(merged->dataset.count_rows(), 10u);
  EXPECT_EQ(merged->attempts, 1u);
  EXPECT_EQ(store->reads.size(), 9u);
  for (auto& [path, times] : store->reads) EXPECT_LE(times, 2) << path;
}

// Others may come just before a version is published.
struct MeetingStore final : ForwardingStore {
  std::function<void()> before_version;
  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    if (path.parent().name() == "_versions" && before_version) std::exchange(before_version, nullptr)();
    return ForwardingStore::put(path, bytes, if_exists);
  }
};

// Else a write of whole columns, which takes long, would never come to an end beside writers of single rows.
TEST(MergeInsert, UsesWrittenColumnsAgainAfterConflicts) {
  auto store = std::make_shared<MeetingStore>();
  auto rows = [](std::vector<size_t> some, std::string_view json) {
    return parse_batch(schema({field("id", int32()), field("a", int32()), field("b", int32())}), json)
        .value()
        .project(some);
  };
  RecordBatch first = rows({0, 1, 2}, R"([{"id":1,"a":0,"b":0},{"id":2,"a":0,"b":0},{"id":3,"a":0,"b":0},{"id":4}])");
  Dataset table =
      insert("custom://store/t", *stream_of(first.schema, {first}), {.open = {.store = {.client = store}}}).value();
  const MergeInsertOptions in_place{.on = {"id"}, .update = true, .insert = false};
  std::vector<std::string> written;  // before the first conflict
  int conflicts = 0;
  std::function<void()> others = [&] {
    if (conflicts == 0) written = table.store()->read_directory(data_folder(table.base())).value();
    Dataset now = table.latest().value();
    std::pair<std::string, std::string> five{"b", "5"};
    switch (conflicts++) {
      case 0: EXPECT_TRUE(delete_rows(now, "id = 1")); break;
      case 1: EXPECT_TRUE(update_rows(now, "id = 2", {&five, 1})); break;
      case 2: EXPECT_TRUE(merge_insert(now, rows({0, 2}, R"([{"id":3,"b":7}])"), in_place)); break;
      default: return;
    }
    store->before_version = others;
  };
  store->before_version = others;
  auto merged = merge_insert(
      table, rows({0, 1}, R"([{"id":1,"a":10},{"id":2,"a":20},{"id":3,"a":30},{"id":4,"a":40}])"), in_place);
  ASSERT_TRUE(merged) << merged.error().display();
  EXPECT_EQ(merged->attempts, 4);
  EXPECT_EQ(std::ranges::count(written, merged->dataset.fragment(0)->record().files.back().path), 1);
  auto stream = Scanner{.dataset = merged->dataset, .ordering = {{"id"}}}.stream().value();
  EXPECT_EQ(to_json(concat(stream->schema(), collect(*stream).value()).value()),
            R"([{"id":2,"a":20,"b":5},{"id":3,"a":30,"b":7},{"id":4,"a":40,"b":null}])");
}

// What a restore took back must not return with the columns that were written before it. Nor do their files stay.
TEST(MergeInsert, WritesColumnsAnewAfterARestore) {
  ScopedEnvironment no_memory("TAMBER_MEM_POOL_SIZE", "1");  // the rows of a stream go to a temporary file
  for (bool in_memory : {true, false}) {
    auto store = std::make_shared<MeetingStore>();
    auto table_of = [&](std::string_view json) {
      auto rows = parse_batch(schema({field("id", int32()), field("x", int32()), field("s", utf8())}), json).value();
      return insert("custom://store/t", *stream_of(rows.schema, {rows}), {.open = {.store = {.client = store}}})
          .value();
    };
    auto rows = [](std::string_view json) { return parse_batch(some_columns(), json).value(); };
    const MergeInsertOptions in_place{.on = {"id"}, .update = true, .insert = false};
    Dataset good = table_of(R"([{"id":1,"x":1},{"id":2,"x":2},{"id":3,"x":3}])");
    Dataset bad = merge_insert(good, rows(R"([{"id":1,"x":-1},{"id":2,"x":-1},{"id":3,"x":-1}])"), in_place)->dataset;
    store->before_version = [&] {
      Dataset restored = commit(bad, {bad.version(), op::Restore{good.version()}}).value();
      EXPECT_TRUE(delete_rows(restored, "id = 3"));
    };
    RecordBatch row = rows(R"([{"id":1,"x":7}])");
    auto merged = merge_insert(bad, in_memory ? Rows(row) : Rows(stream_of(row.schema, {row})), in_place);
    ASSERT_TRUE(merged) << merged.error().display();
    EXPECT_EQ(merged->attempts, 2u);
    auto stream = Scanner{.dataset = merged->dataset, .columns = {{"id", "x"}}}.stream().value();
    EXPECT_EQ(to_json(collect(*stream).value().at(0)), R"([{"id":1,"x":7},{"id":2,"x":2}])");
    EXPECT_EQ(good.store()->read_directory(data_folder(good.base())).value().size(), 3u);
  }
}

// The new table may have other types under the same field ids.
TEST(MergeInsert, TellsWhenItsTableWasOverwritten) {
  auto store = std::make_shared<MeetingStore>();
  auto rows = [](const TypePtr& type, int count) {
    std::vector<int32_t> ids(count);
    std::iota(ids.begin(), ids.end(), 0);
    auto column = cast(make_fixed(int32(), std::move(ids)), dictionary(int32(), type)).value();
    return RecordBatch{schema({field("id", column->type)}), column->length, {column}};
  };
  auto stream = [&](const TypePtr& type, int count) {
    RecordBatch batch = rows(type, count);
    return stream_of(batch.schema, {batch});
  };
  InsertOptions options{.version = FileVersion::Legacy, .open = {.store = {.client = store}}};
  Dataset table = insert("custom://store/t", *stream(int8(), 1), options).value();
  store->before_version = [&] { EXPECT_TRUE(insert(table, *stream(int64(), 100), {.mode = WriteMode::Overwrite})); };
  auto merged = merge_insert(table, rows(int8(), 100), {.on = {"id"}});
  EXPECT_TRUE(!merged && merged.error().is(kCommitConflict));
}

// Also if it comes in an old row, which others gave another key.
TEST(MergeInsert, FindsKeysThatOthersWroteInPlace) {
  for (TypePtr text : {utf8(), dictionary(int32(), utf8())})
    for (FileVersion version : {FileVersion::Legacy, FileVersion::V2_0}) {
      auto columns = schema({field("id", int32()), field("mail", text), field("n", int32())});
      auto rows = [&](std::vector<size_t> some, std::string_view json) {
        return parse_batch(columns, json).value().project(some);
      };
      RecordBatch first = rows({0, 1, 2}, R"([{"id":1,"mail":"old","n":0},{"id":2,"mail":"other","n":0}])");
      Dataset table = insert("memory:///mails", *stream_of(columns, {first}), {.version = version}).value();
      MergeInsertOptions by_id{.on = {"id"}, .update = true, .insert = false}, by_mail{.on = {"mail"}, .update = true};
      ASSERT_TRUE(merge_insert(table, rows({0, 1}, R"([{"id":1,"mail":"new"}])"), by_id));
      auto merged = merge_insert(table, rows({1, 2}, R"([{"mail":"new","n":7}])"), by_mail);
      ASSERT_TRUE(merged) << merged.error().display();
      EXPECT_EQ(merged->inserted, 0u);
      auto stream = Scanner{.dataset = merged->dataset, .ordering = {{"id"}}}.stream().value();
      EXPECT_EQ(to_json(concat(stream->schema(), collect(*stream).value()).value()),
                R"([{"id":1,"mail":"new","n":7},{"id":2,"mail":"other","n":0}])");
    }
}

}  // namespace
}  // namespace tamber
