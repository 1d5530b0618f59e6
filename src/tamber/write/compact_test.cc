#include "tamber/write/compact.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "platform/arrow/list.h"
#include "platform/arrow/text.h"
#include "platform/store/testing.h"
#include "tamber-index/vector/testing.h"
#include "tamber-table/testing.h"
#include "tamber/commit/cleanup.h"
#include "tamber/commit/commit.h"
#include "tamber/commit/process_testing.h"
#include "tamber/commit/retry.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t kDimension = 8;

template <class T>
T done(Result<T> result) {
  if (!result) throw std::runtime_error(result.error().display());
  return *std::move(result);
}

using Codes = VectorParams::Codes;
constexpr std::tuple<std::string_view, Codes, bool> kVectors[] = {
    {"flat", Codes::Flat, false},      {"pq", Codes::Product, false},    {"hnsw_flat", Codes::Flat, true},
    {"hnsw_pq", Codes::Product, true}, {"hnsw_sq", Codes::Scalar, true},
};

// A table with an index of every kind, and what it answers.
struct Random {
  std::mt19937 generator;
  int32_t next_id = 0;

  uint32_t below(uint32_t bound) { return generator() % bound; }
  std::string words(size_t count) {
    static constexpr std::string_view kWords[] = {"red", "green", "blue", "river", "mountain", "stone", "cloud"};
    std::string text;
    for (size_t i = 0; i < count; ++i) text += fmt::format("{}{}", i ? " " : "", kWords[below(std::size(kWords))]);
    return text;
  }

  RecordBatch rows(size_t count) {
    std::string json;
    for (size_t i = 0; i < count; ++i)
      json += fmt::format(R"({}{{"id":{},"number":{},"color":"{}","tags":["{}","{}"],"name":"{}","text":"{}"}})",
                          i ? "," : "[", next_id++, below(9) ? std::to_string(below(40)) : "null", words(1), words(1),
                          words(1), words(2), words(below(12)));
    auto columns = schema({field("id", int32()), field("number", int64()), field("color", utf8()),
                           field("tags", list(item_field(utf8()))), field("name", utf8()), field("text", utf8())});
    RecordBatch batch = parse_batch(columns, json + "]").value();
    std::vector<ArrowFieldPtr> fields = columns->fields;
    std::normal_distribution<float> normal;
    for (auto& [name, codes, graph] : kVectors) {
      std::vector<float> items(count * kDimension);
      for (float& item : items) item = normal(generator);
      batch.columns.push_back(make_vectors(make_fixed(float32(), std::move(items)), kDimension).value());
      fields.push_back(field(std::string(name), batch.columns.back()->type));
    }
    batch.schema = schema(std::move(fields));
    return batch;
  }
};

Dataset add(const Dataset& table, const RecordBatch& batch) {
  return insert(table, *stream_of(batch.schema, {batch}), {.mode = WriteMode::Append}).value();
}

Dataset new_table(const std::string& uri, const RecordBatch& batch, bool stable_row_ids = false) {
  InsertOptions options{.limits = {.max_rows = 150}, .stable_row_ids = stable_row_ids};
  return insert(uri, *stream_of(batch.schema, {batch}), options).value();
}

Dataset index_all(Dataset table) {
  std::pair<std::string, std::string_view> scalars[] = {
      {"number", "BTree"}, {"color", "Bitmap"}, {"tags", "LabelList"}, {"name", "NGram"}, {"text", "Inverted"}};
  for (auto& [column, kind] : scalars) {
    IndexParams params;
    if (kind == "Inverted") params = TextParams{.with_position = true};
    table = done(create_index(table, {.column = column, .kind = kind, .params = params}));
  }
  for (auto& [column, codes, graph] : kVectors) {
    VectorParams params{.codes = codes, .partitions = 3, .sub_vectors = 4};
    bool older = graph && codes == Codes::Flat;  // only read, not built
    if (graph && !older) params.graph.emplace();
    table = done(create_index(table, {.column = std::string(column), .kind = "Vector", .params = params}));
    if (!older) continue;
    IndexMetadata flat = table.indices()->back(), linked = flat;
    linked.uuid = make_uuid();
    done(link_vectors(index_folder(table, flat.uuid), {}, index_folder(table, linked.uuid)));
    table = done(commit(table, {table.version(), op::CreateIndex{{linked}, {flat}}}));
  }
  return table;
}

std::string lines(Result<BatchStreamPtr> stream, std::string_view up_to = "}") {
  if (!stream) return stream.error().display();
  auto batches = collect(**stream);
  if (!batches) return batches.error().display();
  std::vector<std::string> lines;
  for (const RecordBatch& batch : *batches)
    for (size_t row = 0; row < batch.num_rows; ++row) {
      std::string line = to_json(batch.slice(row, 1));
      lines.push_back(line.substr(0, line.rfind(up_to)));
    }
  std::ranges::sort(lines);
  return fmt::format("{}", fmt::join(lines, "\n"));
}

using Answers = std::map<std::string, std::string>;

// What every index of a table finds, without regard to the order of rows. Questions that begin with "~" have answers
// that depend on what an index learned from its rows.
Answers answers(const Dataset& table) {
  // Ids of rows are addresses, or stay.
  bool ids = table.manifest()->has_stable_row_ids();
  Answers answers{{"rows", lines(Scanner{.dataset = table, .with_row_id = ids}.stream())}};
  for (std::string filter :
       {"number = 7", "number = 39", "number > 30 OR number IS NULL", "color = 'red'", "color IN ('blue', 'x')",
        "array_has_any(tags, ['stone', 'cloud'])", "contains(name, 'river s')"}) {
    Scanner scanner{.dataset = table, .columns = {{"id"}}, .filter = filter};
    answers[filter] = lines(scanner.stream());
    scanner.use_scalar_index = false;
    EXPECT_EQ(answers[filter], lines(scanner.stream())) << filter;
  }
  for (FtsQuery query : {FtsQuery{MatchQuery{"text", "mountain cloud"}}, FtsQuery{PhraseQuery{"text", "red stone"}}}) {
    Scanner scanner{.dataset = table, .columns = {{"id"}}, .text = query};
    // The scores change: deleted texts no longer count.
    answers[query_text(query)] = lines(scanner.stream(), ",\"_score\"");
  }
  for (auto& [column, codes, graph] : kVectors)
    for (bool filtered : {false, true}) {
      ArrayPtr vector = make_fixed(float32(), std::vector<float>{1, 0, -0.5f, 0.25f, 0, 2, 0, -1});
      Scanner scanner{.dataset = table, .columns = {{"id"}}, .nearest = {{std::string(column), vector, 15}}};
      if (filtered) scanner.filter = "number < 20";
      scanner.filter_first = true;
      answers[fmt::format("{}{} {}", column == "flat" ? "" : "~", column, filtered)] = lines(scanner.stream());
    }
  return answers;
}

void expect_same(const Answers& before, const Dataset& table, bool learned = true) {
  for (auto& [question, answer] : answers(table)) {
    if (!learned && question.starts_with("~")) continue;
    EXPECT_EQ(answer, before.at(question)) << question;
  }
}

uint64_t indexed_fragments(const Dataset& table) {
  uint64_t covered = 0;
  RoaringBitmap all = fragment_ids(table);
  for (const IndexMetadata& index : *table.indices()) {
    RoaringBitmap some = all;
    some &= *index.fragment_bitmap;
    covered += some.size();
  }
  return covered;
}

TEST(Compaction, ChangesNoAnswerOfAnyIndex) {  // and neither do indexes that take new rows in
  for (uint32_t seed = 1; seed <= 2; ++seed) {
    SCOPED_TRACE(seed);
    Random random{std::mt19937(seed)};
    Dataset table = index_all(new_table("memory:///table", random.rows(600), seed % 2 == 0));
    for (int step = 0; step < 16; ++step) {
      switch (random.below(6)) {
        case 0: table = add(table, random.rows(20 + random.below(60))); break;
        case 1: table = done(delete_rows(table, fmt::format("id % 13 = {}", random.below(13)))); break;
        case 2: {
          std::pair<std::string, std::string> change{"number", "number + 1"};
          table = done(update_rows(table, fmt::format("id % 17 = {}", random.below(17)), {&change, 1})).dataset;
          break;
        }
        case 3: {  // rewrites a column where it is, which takes fragments out of its index
          auto some = schema({field("id", int32()), field("number", int64())});
          auto rows = parse_batch(some, fmt::format(R"([{{"id":{},"number":39}}])", random.below(300))).value();
          table = done(merge_insert(table, rows, {.on = {"id"}, .update = true, .insert = false})).dataset;
          break;
        }
        case 4: {
          Answers before = answers(table);
          OptimizeOptions options{.num_indices_to_merge = random.below(3), .retrain = random.below(4) == 0};
          auto optimized = optimize_indices(table, options);
          ASSERT_TRUE(optimized) << optimized.error().display();
          table = *optimized;
          expect_same(before, table, false);
          EXPECT_EQ(indexed_fragments(table), table.manifest()->fragments->size() * (5 + std::size(kVectors)));
          break;
        }
        default: {
          Answers before = answers(table);
          uint64_t rows = table.count_rows().value(), fragments = table.manifest()->fragments->size();
          CompactionOptions options{.target_rows_per_fragment = 100 + random.below(400),
                                    .materialize_deletions_threshold = 0.05f * static_cast<float>(random.below(4)),
                                    .defer_index_remap = random.below(3) == 0};
          auto compacted = compact_files(table, options);
          ASSERT_TRUE(compacted) << compacted.error().display();
          table = compacted->dataset;
          expect_same(before, table, options.materialize_deletions_threshold > 0);  // else parts of indexes are merged
          EXPECT_EQ(table.count_rows(), rows);
          EXPECT_EQ(table.manifest()->fragments->size(),
                    fragments - compacted->metrics.fragments_removed + compacted->metrics.fragments_added);
        }
      }
    }
    EXPECT_GT(indexed_fragments(table), 0u);
  }
}

TEST(Compaction, CopiesAgainWhatOthersChangedMeanwhile) {
  for (bool cleaned_up : {false, true}) {
    Random random{std::mt19937(5)};
    Dataset table = new_table("memory:///table", random.rows(20));
    for (size_t count : {20, 110, 20, 20}) table = add(table, random.rows(count));
    table = done(create_index(table, {.column = "number"}));
    // A row of the last group changes where it is, one of the first is deleted.
    auto some = schema({field("id", int32()), field("color", utf8())});
    auto rows = parse_batch(some, R"([{"id":175,"color":"red"}])").value();
    Dataset changed = done(merge_insert(table, rows, {.on = {"id"}, .update = true, .insert = false})).dataset;
    changed = done(delete_rows(changed, "id = 25"));
    if (cleaned_up) {
      ASSERT_GT(done(cleanup_old_versions(changed, {.older_than = -1h})).old_versions, 0u);
      ASSERT_FALSE(done(table.store()->exists(table.location().path)));
    }
    Answers before = answers(changed);
    auto files = [&] { return table.store()->read_directory(data_folder(table.base()))->size(); };
    size_t files_before = files();
    Compacted compacted = done(compact_files(table, {.target_rows_per_fragment = 100}));
    EXPECT_EQ(compacted.metrics.fragments_removed, 4);
    expect_same(before, compacted.dataset);
    ASSERT_EQ(compacted.dataset.indices()->size(), 1u);
    EXPECT_EQ(compacted.dataset.indices()->at(0).fragment_bitmap, fragment_ids(compacted.dataset));
    // The first copy of the last group doesn't stay behind.
    EXPECT_EQ(compacted.metrics.files_added, 2);
    EXPECT_EQ(files(), files_before + 2);
  }
}

TEST(Compaction, LosesNoRowThatARestoreBroughtBack) {
  Random random{std::mt19937(5)};
  Dataset whole = new_table("memory:///table", random.rows(20));
  for (size_t count : {20, 110, 20, 20}) whole = add(whole, random.rows(count));
  Dataset table = done(delete_rows(whole, "id = 5"));
  for (const FileFragment& one : table.fragments())
    (void)one.deletions();  // cached, since the cleanup takes their file
  Dataset now = add(done(commit(table, {table.version(), op::Restore{whole.version()}})), random.rows(1));
  done(cleanup_old_versions(now, {.older_than = -1h}));
  // The group with that row is copied again.
  Compacted compacted = done(compact_files(table, {.target_rows_per_fragment = 100}));
  EXPECT_EQ(compacted.metrics.fragments_removed, 4);
  EXPECT_EQ(done(compacted.dataset.count_rows()), 191u);
}

TEST(Compaction, LosesNoColumnThatARestoreBroughtBack) {
  Random random{std::mt19937(5)};
  Dataset whole = add(new_table("memory:///table", random.rows(20)), random.rows(20));
  std::string rows = lines(Scanner{whole}.stream());
  Dataset table = done(drop_columns(whole, std::vector<std::string>{"number"}));
  Dataset now = done(commit(table, {table.version(), op::Restore{whole.version()}}));
  done(cleanup_old_versions(now, {.older_than = -1h}));
  EXPECT_EQ(lines(Scanner{done(compact_files(table)).dataset}.stream()), rows);
}

// Others may drop a column, and give its field id to a new one of another type.
TEST(Compaction, WritesNoValuesOfAnotherTypeUnderAFieldId) {
  auto columns = [](TypePtr type) { return schema({field("id", int32()), field("size", std::move(type))}); };
  auto integers = columns(int32()), texts = columns(utf8());
  auto row = [](const ArrowSchemaPtr& schema, std::string_view json) { return done(parse_batch(schema, json)); };
  for (bool cleaned_up : {false, true}) {
    Dataset table = new_table("memory:///sizes", row(integers, R"([{"id":1}])").project(std::vector<size_t>{0}));
    table = add(table, row(integers, R"([{"id":2}])").project(std::vector<size_t>{0}));
    table = add(done(add_columns(table, *schema({integers->fields[1]}))), row(integers, R"([{"id":3,"size":5}])"));
    Dataset now = done(drop_columns(done(delete_rows(table, "id = 3")), std::vector<std::string>{"size"}));
    now = done(add_columns(now, *schema({texts->fields[1]})));
    ASSERT_EQ(now.schema()->fields[1].id, table.schema()->fields[1].id);
    now = add(now, row(texts, R"([{"id":4,"size":"large"}])"));
    if (cleaned_up) done(cleanup_old_versions(now, {.older_than = -1h}));
    (void)compact_files(table);
    EXPECT_EQ(lines(Scanner{now.latest().value()}.stream()),
              "[{\"id\":1,\"size\":null\n[{\"id\":2,\"size\":null\n[{\"id\":4,\"size\":\"large\"");
  }
}

TEST(Compaction, LetsTheCallerRewriteIndexesOfTypesOfItsOwn) {
  Random random{std::mt19937(7)};
  Dataset table = add(new_table("memory:///table", random.rows(20)), random.rows(20));
  IndexMetadata index = index_on(table.schema()->field("number")->id, fragment_ids(table), "own");
  index.details = IndexDetails{"/example.OwnIndexDetails", ""};
  auto write = [&](const Uuid& uuid) {
    done(table.store()->put(index_folder(table, uuid).path.child("own"), Buffer::copy_of("own")));
  };
  write(index.uuid);
  table = done(commit(table, {table.version(), op::CreateIndex{{index}}}));
  EXPECT_TRUE(compact_files(table).error().message().contains("can't follow its rows"));

  Uuid renewed = make_uuid();
  uint64_t moved = 0;
  CompactionOptions options;
  options.remap_indexes = [&](const Dataset&, const auto& groups, const Compaction& compaction, auto& rewritten) {
    for (const Fragment& old : groups.at(0).old_fragments)
      moved += compaction.kept.find(static_cast<uint32_t>(old.id))->rows.size();
    rewritten.push_back({index.uuid, renewed});
    write(renewed);
    return Result<>();
  };
  table = done(compact_files(table, options)).dataset;
  EXPECT_EQ(moved, 40u);
  ASSERT_EQ(table.indices()->size(), 1u);
  EXPECT_EQ(table.indices()->at(0).uuid, renewed);
  EXPECT_EQ(table.indices()->at(0).fragment_bitmap, fragment_ids(table));
}

// "1 2 | 5": the fragments of each group.
std::string plan(const Dataset& table, const CompactionOptions& options) {
  std::vector<std::string> groups;
  auto tasks = plan_compaction(table, options).value();
  for (const CompactionTask& task : tasks) {
    std::vector<uint64_t> ids;
    for (const Fragment& fragment : task.fragments) ids.push_back(fragment.id);
    groups.push_back(fmt::format("{}", fmt::join(ids, " ")));
  }
  return fmt::format("{}", fmt::join(groups, " | "));
}

// A table whose fragments have so many rows, of which so many are deleted. None of its files is there.
Dataset sized(std::vector<std::pair<uint64_t, uint64_t>> sizes, std::vector<RoaringBitmap> indexes = {}) {
  std::vector<Fragment> fragments;
  for (auto [rows, deleted] : sizes) {
    fragments.push_back(fragment(fragments.size()));
    fragments.back().physical_rows = rows;
    if (deleted) fragments.back().deletion_file = DeletionFile{.id = 1, .num_deleted_rows = deleted};
  }
  std::vector<IndexMetadata> records;
  for (auto& covered : indexes) records.push_back(index_on(0, covered, make_uuid_text()));
  auto place = Dataset::Place::find("memory:///table", {}).value();
  Manifest manifest = version_of(std::move(fragments));
  return Dataset::load(place, *place->versions.publish(manifest, records, NamingScheme::V2).value()).value();
}

// A batch ends by what comes out of the pages, not by what they take.
TEST(Compaction, LongTextsThatPackWellComeInSmallBatches) {
  constexpr size_t kShort = 20'000, kLong = 200, kLength = 400'000;
  std::vector<std::string> words(kShort, "x");
  for (size_t i = 0; i < kLong; ++i) words.push_back(std::string(i * 1000, 'a') + std::string(kLength - i * 1000, 'b'));
  for (FileVersion version : {FileVersion::V2_0, FileVersion::V2_1}) {
    auto columns = schema({field("text", utf8(), true, {{"tamber-encoding:compression", "zstd"}})});
    RecordBatch rows{columns, words.size(), {make_text(words)}};
    std::string uri = fmt::format("memory:///packed{}", static_cast<int>(version));
    Dataset table = done(insert(uri, *stream_of(columns, {rows.slice(0, kShort + 100)}), {.version = version}));
    table = done(insert(table, *stream_of(columns, {rows.slice(kShort + 100, 100)}), {.mode = WriteMode::Append}));
    table = done(compact_files(table)).dataset;
    EXPECT_EQ(table.fragments().size(), 1u);
    auto stream = done(Scanner{.dataset = table}.stream());
    size_t count = 0, batches = 0, largest = 0;
    while (auto batch = done(stream->next())) {
      for (size_t i = 0; i < batch->num_rows; ++i) ASSERT_EQ(batch->columns[0]->text(i), words[count + i]);
      count += batch->num_rows;
      largest = std::max(largest, sliced_size(*batch));
      ++batches;
    }
    EXPECT_EQ(count, words.size());
    EXPECT_LT(largest, 64u << 20);
    EXPECT_LT(batches, 60u);
  }
}

int files_with(const Dataset& table, std::string_view text) {
  int count = 0;
  done(table.store()->list(table.base(), [&](const ObjectInfo& object) {
    count += done(table.store()->read(object.path)).text().contains(text);
    return true;
  }));
  return count;
}

// The way to erase values: afterwards no file has them, wherever they were and however they went.
TEST(Compaction, LeavesNothingOfOldValues) {
  auto columns = schema(
      {field("id", int32()), field("n", int32()), field("text", utf8()), field("tags", list(item_field(utf8())))});
  auto rows = [&](int first, int count, std::string_view word) {
    std::string json = fmt::format(R"([{{"id":{},"n":1,"text":"{}","tags":["{}"]}})", first, word, word);
    for (int i = first + 1; i < first + count; ++i)
      json += fmt::format(R"(,{{"id":{0},"n":1,"text":"w{0}","tags":["a{0}"]}})", i);
    return done(parse_batch(columns, json + "]"));
  };
  std::pair<std::string, std::string_view> indexes[] = {
      {"text", "BTree"}, {"text", "Bitmap"}, {"tags", "LabelList"}, {"text", "Inverted"}};
  using Change = std::function<Dataset(const Dataset&)>;
  std::pair<std::string_view, Change> changes[] = {
      {"a row among others", [](const Dataset& table) { return done(delete_rows(table, "id = 50")); }},
      {"a whole fragment", [](const Dataset& table) { return done(delete_rows(table, "id >= 50")); }},
      {"after an ordinary compaction",
       [](const Dataset& table) { return done(compact_files(done(delete_rows(table, "id = 50")))).dataset; }},
      {"an update",
       [](const Dataset& table) {
         std::pair<std::string, std::string> values[] = {{"text", "'new'"}, {"tags", "['new']"}};
         return done(update_rows(table, "id = 50", values)).dataset;
       }},
      {"a merge of some columns",
       [](const Dataset& table) {
         auto some = schema({field("id", int32()), field("text", utf8()), field("tags", list(item_field(utf8())))});
         auto rows = done(parse_batch(some, R"([{"id":50,"text":"new","tags":["new"]}])"));
         return done(merge_insert(table, rows, {.on = {"id"}, .update = true, .insert = false})).dataset;
       }},
      {"all rows, after a merge of all texts",
       [&](const Dataset& table) {
         Dataset more = add(table, rows(53, 100, "new"));
         auto texts = rows(0, 153, "new").project(std::vector<size_t>{0, 2, 3});
         return done(delete_rows(done(merge_insert(more, texts, {.on = {"id"}, .update = true})).dataset, "true"));
       }},
      {"dropped columns",
       [](const Dataset& table) {
         return done(drop_columns(table, std::vector<std::string>{"text", "tags"}));
       }},
  };
  for (auto& [name, change] : changes)
    for (bool stable_row_ids : {false, true})
      for (auto& [column, kind] : indexes) {
        SCOPED_TRACE(fmt::format("{}: {} on {}, stable row ids: {}", name, kind, column, stable_row_ids));
        Dataset table = new_table("memory:///erased", rows(0, 50, "a word"), stable_row_ids);
        table = add(table, rows(50, 3, "zanzibar"));
        table = done(create_index(table, {.column = column, .kind = kind}));
        EXPECT_GT(files_with(table, "zanzibar"), 1);
        table = change(table);
        uint64_t left = table.count_rows().value();
        table = done(compact_files(table, {.materialize_deletions_threshold = 0})).dataset;
        EXPECT_EQ(table.count_rows(), left);
        done(cleanup_old_versions(table, {.older_than = std::chrono::seconds(0)}));
        EXPECT_EQ(files_with(table, "zanzibar"), 0);
      }
}

// Few different texts are stored as a dictionary, and come back with one of them under each null.
TEST(Compaction, LeavesNothingOfOldValuesUnderNulls) {
  auto columns = schema({field("id", int32()), field("text", utf8())});
  auto rows = [&](int first, auto&& text) {
    std::string json;
    for (int i = first; i < first + 200; ++i)
      json += fmt::format(R"({}{{"id":{},"text":{}}})", i > first ? "," : "[", i, text(i));
    return done(parse_batch(columns, json + "]"));
  };
  Dataset table = new_table("memory:///nulls", rows(0, [](int i) { return i ? "null" : "\"zanzibar\""; }));
  table = add(table, rows(200, [](int i) { return fmt::format("\"w{}\"", i); }));
  table = done(compact_files(done(delete_rows(table, "id = 0")), {.materialize_deletions_threshold = 0})).dataset;
  done(cleanup_old_versions(table, {.older_than = std::chrono::seconds(0)}));
  EXPECT_EQ(files_with(table, "zanzibar"), 0);
}

// Rows with some of the columns, and a text that is deleted or replaced later.
const ArrowSchemaPtr& counted_texts() {
  static const auto* columns = new auto(schema({field("id", int32()), field("n", int32()), field("text", utf8())}));
  return *columns;
}
RecordBatch secret_and(int id) {
  return done(parse_batch(counted_texts(), fmt::format(R"([{{"id":{0},"n":0,"text":"a{0}"}},
                                                           {{"id":{1},"n":0,"text":"zanzibar"}}])",
                                                       id, -id)));
}
void count_up(const Dataset& table, int id) {
  auto row =
      done(parse_batch(schema({field("id", int32()), field("n", int32())}), fmt::format(R"([{{"id":{},"n":1}}])", id)));
  done(merge_insert(table, row, {.on = {"id"}, .update = true, .insert = false}));
}

// What others do just before the commit may take files from the compaction. Their old values go nevertheless.
TEST(Compaction, ErasesBesideOthers) {
  using Change = std::function<void(const Dataset& before, const Dataset& now)>;
  std::pair<std::string_view, Change> changes[] = {
      {"change one file", [](auto&, auto& now) { count_up(now, 1); }},
      {"change all files",
       [](auto&, auto& now) {
         for (int id : {1, 2, 3}) count_up(now, id);
       }},
      {"delete the rest of a file", [](auto&, auto& now) { done(delete_rows(now, "id = 2")); }},
      {"compact what they read before the delete", [](auto& before, auto&) { done(compact_files(before)); }},
  };
  for (auto& [name, change] : changes)
    for (uint64_t target : {1, 100}) {
      SCOPED_TRACE(fmt::format("{}, {} rows in a file", name, target));
      Dataset before = add(add(new_table("memory:///beside", secret_and(1)), secret_and(2)), secret_and(3));
      EXPECT_EQ(files_with(before, "zanzibar"), 3);
      Dataset table = done(delete_rows(before, "id < 0"));
      CompactionOptions options{.target_rows_per_fragment = target, .materialize_deletions_threshold = 0};
      bool changed = false;
      options.remap_indexes = [&](const Dataset& now, auto&, auto&, auto&) -> Result<> {
        if (!std::exchange(changed, true)) change(before, now);
        return {};
      };
      table = done(compact_files(table, options)).dataset;
      EXPECT_TRUE(changed);
      EXPECT_EQ(table.count_rows(), name.starts_with("delete") ? 2u : 3u);
      done(cleanup_old_versions(table, {.older_than = 0s}));
      EXPECT_EQ(files_with(table, "zanzibar"), 0);
    }
}

// Who has read rows of a file that is gone now, and publishes a copy later.
TEST(Compaction, ErasesWhatOthersHaveCopied) {
  for (bool index : {false, true}) {
    SCOPED_TRACE(index);
    RecordBatch rows = secret_and(1);
    Dataset before = add(new_table("memory:///copied", rows.slice(0, 1)), rows.slice(1, 1));
    auto erase = [&] {
      Dataset left = done(delete_rows(done(before.latest()), "id < 0"));
      done(compact_files(left, {.materialize_deletions_threshold = 0}));
    };
    CompactionOptions options;
    options.remap_indexes = [&, erased = false](const Dataset&, auto&, auto&, auto&) mutable -> Result<> {
      if (!std::exchange(erased, true)) erase();
      return {};
    };
    if (index) {
      erase();
      EXPECT_FALSE(create_index(before, {.column = "text"}));
    } else {
      done(compact_files(before, options));
    }
    Dataset table = done(before.latest());
    EXPECT_EQ(table.count_rows(), 1u);
    done(cleanup_old_versions(table, {.older_than = 0s}));
    EXPECT_EQ(files_with(table, "zanzibar"), 0);
  }
}

// The same while values are being erased: the compaction that does it changes none of these files.
TEST(Compaction, ErasesWhatOthersPublishMeanwhile) {
  RecordBatch row = secret_and(1).slice(0, 1);
  Dataset before =
      add(new_table("memory:///meanwhile", secret_and(1).slice(1, 1)), done(concat(row.schema, {{row, row}})));
  Dataset table = add(add(done(delete_rows(before, "id < 0")), row), row);
  CompactionOptions options{.target_rows_per_fragment = 2, .materialize_deletions_threshold = 0};
  options.remap_indexes = [&, late = false](const Dataset&, auto&, auto&, auto&) mutable -> Result<> {
    if (!std::exchange(late, true)) done(compact_files(before));
    return {};
  };
  done(compact_files(table, options));
  table = done(table.latest());
  EXPECT_EQ(table.count_rows(), 4u);
  done(cleanup_old_versions(table, {.older_than = 0s}));
  EXPECT_EQ(files_with(table, "zanzibar"), 0);
}

// An overwrite begins again with id 0, and may come to one that was reserved for a compacted file.
TEST(Compaction, LeavesNoCopyOfWhatOthersOverwrite) {
  Dataset table = add(new_table("memory:///overwritten", secret_and(1)), secret_and(2));
  RecordBatch row = secret_and(1).slice(0, 1);
  CompactionOptions options;
  bool late = false;
  options.remap_indexes = [&](const Dataset& now, auto&, auto&, auto&) -> Result<> {
    InsertOptions overwrite{.mode = WriteMode::Overwrite, .limits = {.max_rows = 1}};
    if (!std::exchange(late, true)) done(insert(now, *stream_of(row.schema, {row, row, row, row}), overwrite));
    return {};
  };
  table = done(compact_files(table, options)).dataset;
  EXPECT_EQ(table.count_rows(), 4u);
  EXPECT_EQ(table.fragments().size(), 1u);
  done(cleanup_old_versions(table, {.older_than = 0s}));
  EXPECT_EQ(files_with(table, "zanzibar"), 0);
}

// Others may overwrite the table while its indexes are written anew.
TEST(Compaction, ErasesThoughTheIndexesAreGone) {
  struct Store final : platform::ForwardingStore {
    std::function<void()> meet;
    Result<std::string> put(const StorePath& path, const Buffer& bytes, platform::IfExists if_exists) override {
      if (meet && path.text().contains("_indices")) std::exchange(meet, nullptr)();
      return ForwardingStore::put(path, bytes, if_exists);
    }
  };
  auto client = std::make_shared<Store>();
  RecordBatch rows = secret_and(1);
  InsertOptions options{.open = {.store = {.client = client}}};
  Dataset table = done(insert("custom://store/t", *stream_of(rows.schema, {rows}), options));
  table = add(done(create_index(table, {.column = "text"})), secret_and(2));
  client->meet = [&] {
    done(delete_rows(done(insert(table, *stream_of(rows.schema, {rows}), {.mode = WriteMode::Overwrite})), "id < 0"));
  };
  table = done(compact_files(table, {.materialize_deletions_threshold = 0})).dataset;
  EXPECT_EQ(table.count_rows(), 1u);
  EXPECT_FALSE(table.fragments()[0].record().deletion_file) << "the deleted row is still in the file";
  EXPECT_FALSE(client->meet);
}

// Others may erase every minute while an index is built for an hour.
TEST(Compaction, ErasingWhatNobodyHasCopiedLetsOthersFinish) {
  for (bool index : {false, true}) {
    SCOPED_TRACE(index);
    RecordBatch rows = secret_and(1);
    Dataset before = add(new_table("memory:///uncopied", rows.slice(0, 1)), rows.slice(1, 1));
    auto erase = [&] {
      Dataset newest = add(done(before.latest()), rows);
      done(compact_files(newest, {.target_rows_per_fragment = 1, .materialize_deletions_threshold = 0}));
      EXPECT_GT(done(before.latest()).version(), newest.version());
    };
    uint32_t attempts = 0;
    CompactionOptions options;
    options.remap_indexes = [&](const Dataset&, auto&, auto&, auto&) -> Result<> {
      if (++attempts < 5) erase();
      return {};
    };
    if (index) {
      erase();
      EXPECT_TRUE(create_index(before, {.column = "text"}));
    } else {
      done(compact_files(before, options));
      EXPECT_EQ(attempts, 1u);
    }
  }
}

// Others change one of the files before each commit.
TEST(Compaction, EndsBesideOthersWhoNeverStop) {
  for (bool erases : {false, true}) {
    SCOPED_TRACE(erases);
    Dataset table = new_table("memory:///endless", secret_and(1));
    for (int id = 2; id <= 5; ++id) table = add(table, secret_and(id));
    table = done(delete_rows(table, "id = -3"));
    CompactionOptions options;
    if (erases) options.materialize_deletions_threshold = 0;
    options.remap_indexes = [&](const Dataset& now, auto&, auto&, auto&) -> Result<> {
      count_up(now, 3);
      return {};
    };
    auto compacted = compact_files(table, options);
    Dataset now = done(table.latest());
    EXPECT_EQ(now.count_rows(), 9u);
    // The neighbours are joined, and that file is as it was.
    EXPECT_EQ(now.fragments().size(), 3u);
    EXPECT_TRUE(now.fragment(2));
    ASSERT_EQ(compacted.has_value(), !erases);
    if (erases) continue;
    EXPECT_EQ(compacted->metrics.fragments_removed, 4u);
    EXPECT_EQ(compacted->metrics.fragments_added, 2u);
  }
}

// A new column changes all files.
TEST(Compaction, JoinsFilesThoughAColumnCameDuringALongAttempt) {
  Dataset table = add(new_table("memory:///long", secret_and(1)), secret_and(2));
  CompactionOptions options;
  int attempts = 0;
  options.remap_indexes = [&](const Dataset& now, auto&, auto&, auto&) -> Result<> {
    if (attempts++ > 0) return {};
    std::pair<std::string, std::string> column{"twice", "id * 2"};
    done(add_columns(now, {&column, 1}));
    std::this_thread::sleep_for(3100ms);
    return {};
  };
  EXPECT_EQ(done(compact_files(table, options)).dataset.fragments().size(), 1u);
  EXPECT_EQ(attempts, 2);
}

TEST(Compaction, GroupsNeighbours) {
  CompactionOptions thousand{.target_rows_per_fragment = 1000}, keep = thousand, all = thousand;
  keep.materialize_deletions_threshold = 1;
  all.materialize_deletions_threshold = -1;
  struct Case {
    int line;
    std::vector<std::pair<uint64_t, uint64_t>> fragments;
    std::vector<RoaringBitmap> indexes;
    CompactionOptions options;
    std::string expected;
  };
  const Case cases[] = {
      {__LINE__, {}, {}, thousand, ""},
      {__LINE__, {{999, 0}, {1000, 0}, {999, 0}}, {}, thousand, ""},
      {__LINE__, {{600, 0}, {500, 0}, {700, 0}, {400, 0}}, {}, thousand, "0 1 | 2 3"},
      {__LINE__, {{600, 0}, {500, 0}, {300, 0}}, {}, thousand, "0 1 2"},
      {__LINE__, {{1400, 200}, {300, 0}, {800, 0}}, {}, thousand, "0 | 1 2"},
      {__LINE__, {{1000, 100}, {1000, 101}, {1000, 0}}, {}, thousand, "1"},
      {__LINE__, {{1000, 900}, {500, 400}}, {}, keep, ""},
      {__LINE__, {{1000, 0}, {5000, 0}}, {}, all, "0 | 1"},
      {__LINE__, {{10, 0}, {10, 0}, {10, 0}, {10, 0}}, {{0, 1, 2}, {0, 1}}, thousand, "0 1"},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(fmt::format("line {}", c.line));
    EXPECT_EQ(plan(sized(c.fragments, c.indexes), c.options), c.expected);
  }
}

// Otherwise each new row would have a table of long texts copied as a whole.
TEST(Compaction, LeavesLargeFilesAlone) {
  Random random;
  auto columns = schema({field("text", utf8())});
  auto row = [&](size_t words) { return RecordBatch{columns, 1, {make_text({random.words(words)})}}; };
  Dataset table = new_table("memory:///long", row(50'000));
  for (size_t words : {3, 3, 1500, 1500}) table = add(table, row(words));
  CompactionOptions options{.max_bytes_per_file = 10'000};
  EXPECT_EQ(plan(table, options), "1 2 3 4");
  table = done(compact_files(table, options)).dataset;
  EXPECT_EQ(plan(table, options), "");
  EXPECT_EQ(plan(table, {}), "0 5");
}

// Columns that were added one by one are in as many files.
TEST(Compaction, JoinsColumnsIfItErases) {
  Dataset table = new_table("memory:///columns", secret_and(1));
  for (int i = 0; i < 10; ++i) {
    std::pair<std::string, std::string> column{fmt::format("c{}", i), "id"};
    table = done(add_columns(table, {&column, 1}));
  }
  EXPECT_EQ(plan(table, {}), "");
  table = done(compact_files(table, {.materialize_deletions_threshold = 0})).dataset;
  EXPECT_EQ(table.fragments()[0].record().files.size(), 1u);
  EXPECT_EQ(plan(table, {.materialize_deletions_threshold = 0}), "");
}

constexpr uint32_t kRows = 600;

std::string deleted_ids(uint64_t count) {
  std::vector<uint64_t> ids;
  for (uint64_t i = 0; i < count; ++i) ids.push_back(i * 37 % kRows);
  return fmt::format("id IN (-1{}{})", ids.empty() ? "" : ", ", fmt::join(ids, ", "));
}

// Goes on where another one was killed. Notes each row that it deleted.
TEST_F(Processes, DISABLED_DeleteOneByOne) {
  int log = open((folder_ + "/log").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0666);
  Dataset table = Dataset::open(folder_ + "/table").value();
  for (uint64_t done = std::filesystem::file_size(folder_ + "/log"); done < kRows; ++done) {
    auto made = write_to_newest(table, {}, [&](const Dataset& newest) {
      return delete_rows(newest, fmt::format("id = {}", done * 37 % kRows));
    });
    if (!made || write(log, ".", 1) != 1) _exit(1);
  }
  _exit(0);
}

TEST_F(Processes, RowsDeletedBesideACompactionStayDeletedAndNoOthers) {
  for (bool stable_row_ids : {false, true}) {
    SCOPED_TRACE(stable_row_ids);
    Random random{std::mt19937(11)};
    std::string folder = fmt::format("{}/{}", folder_, stable_row_ids);
    std::filesystem::create_directories(folder);
    Dataset table = index_all(new_table(folder + "/table", random.rows(kRows), stable_row_ids));
    for (int round = 0; round < 4 && !HasFailure(); ++round) {
      table = add(table, random.rows(10));
      Dataset before = table;
      auto count = [&] {
        std::error_code none;
        auto size = std::filesystem::file_size(folder + "/log", none);
        return none ? 0 : size;
      };
      uint64_t earlier = count();
      pid_t deleting = start("DeleteOneByOne", folder, "");
      for (int wait = 0; count() == earlier && wait < 6000; ++wait)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      pid_t broken_off = start("Compact", folder, "");
      std::this_thread::sleep_for(std::chrono::milliseconds(random_below(400)));
      kill(broken_off, SIGKILL);
      (void)join(broken_off);
      EXPECT_TRUE(join(start("Compact", folder, "")));
      kill(deleting, SIGKILL);
      (void)join(deleting);

      table = table.latest().value();
      uint64_t deleted = count();
      // The one that it was at may be gone, too.
      if (Scanner{.dataset = table, .filter = fmt::format("id = {}", deleted * 37 % kRows)}.count().value() == 0)
        ++deleted;
      Scanner left{.dataset = before, .filter = "NOT " + deleted_ids(deleted), .with_row_id = stable_row_ids};
      EXPECT_EQ(answers(table)["rows"], lines(left.stream()));
      EXPECT_GT(deleted, earlier);
    }
  }
}

TEST_F(Processes, DISABLED_Compact) { _exit(compact_files(Dataset::open(folder_ + "/table").value()) ? 0 : 1); }

TEST_F(Processes, KilledAtAnyMomentACompactionChangesNothing) {
  Random random{std::mt19937(7)};
  Dataset table = index_all(new_table(folder_ + "/table", random.rows(260)));
  table = delete_rows(add(table, random.rows(10)), "id % 7 = 3").value();
  Answers before = answers(table);
  std::filesystem::copy(folder_, folder_ + "-kept", std::filesystem::copy_options::recursive);
  int killed = 0;
  for (int n = 1 + static_cast<int>(random_below(30));; n += 30) {
    SCOPED_TRACE(n);
    std::string folder = fmt::format("{}/{}", folder_, n);
    std::filesystem::copy(folder_ + "-kept", folder, std::filesystem::copy_options::recursive);
    bool more = kill_at(start("Compact", folder, "", true), n);
    Dataset left = Dataset::open(folder + "/table").value();
    expect_same(before, left);
    auto again = compact_files(left);
    ASSERT_TRUE(again) << again.error().display();
    expect_same(before, again->dataset);
    std::filesystem::remove_all(folder);
    if (!more || HasFailure()) break;
    ++killed;
  }
  EXPECT_GT(killed, 2);
  std::filesystem::remove_all(folder_ + "-kept");
}

}  // namespace
}  // namespace tamber
