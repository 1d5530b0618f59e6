#include "tamber/write/index.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <numeric>
#include <thread>

#include "platform/arrow/text.h"
#include "platform/store/testing.h"
#include "tamber/commit/commit.h"
#include "tamber/read/scanner.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/insert.h"

namespace tamber {
namespace {

Dataset add_rows(Result<Dataset> table, std::string_view rows, const std::string& uri = "memory:///table") {
  auto columns = schema({field("id", int64()), field("p", struct_type({field("x", utf8())})),
                         field("v", fixed_size_list(item_field(float32()), 2)), field("tags", list(item_field(utf8()))),
                         field("labels", large_list(item_field(utf8())))});
  auto stream = stream_of(columns, {parse_batch(columns, rows).value()});
  return (table ? insert(*table, *stream, {.mode = WriteMode::Append}) : insert(uri, *stream, {})).value();
}

TEST(TableIndex, KnowsTheRowsOfItsFragments) {
  Dataset table = add_rows(fail(kNotFound, ""), R"([{"id":1,"p":{"x":"a"}},{"id":2,"p":{"x":"b"}},{"id":3}])");
  table = create_index(table, {.column = "id"}).value();
  table = create_index(table, {.column = "p.x"}).value();
  table = add_rows(table, R"([{"id":2},{"id":5}])");
  table = delete_rows(table, "id = 1").value();

  auto statistics = index_statistics(table, "p.x_idx").value();
  EXPECT_EQ(statistics.info.type, "BTree");
  EXPECT_EQ(statistics.num_parts, 1);
  EXPECT_EQ(statistics.indexed_rows, 2);
  EXPECT_EQ(statistics.unindexed_rows, 2);

  TableIndex index = open_index(table, "id_idx").value();
  ArrayPtr two = make_fixed(int64(), std::vector<int64_t>{1, 2});
  auto found = index.find({.kind = IndexQuery::Kind::In, .values = two}, 10, {}).value();
  EXPECT_EQ(found->addresses(), std::vector{row_address(0, 1)});
}

TEST(TableIndex, DescribesItsParts) {
  Dataset table =
      add_rows(fail(kNotFound, ""), R"([{"id":1,"p":{"x":"red car"},"v":[0,1]},{"id":2,"p":{"x":"car"},"v":[4,1]},
                                                    {"id":null,"p":{"x":null},"v":[4,3]}])");
  table = create_index(table, {.column = "id"}).value();
  table = create_index(table, {.column = "p.x", .kind = "Inverted", .params = TextParams{}}).value();
  VectorParams vectors{.codes = VectorParams::Codes::Flat, .partitions = 1};
  vectors.centroids = parse_array(fixed_size_list(item_field(float32()), 2), "[[0.5,2]]").value();
  table = create_index(table, {.column = "v", .kind = "Vector", .params = vectors}).value();
  table = add_rows(table, R"([{"id":9}])");
  std::string rows = R"("num_indexed_fragments":1,"num_indexed_rows":3,"num_indexed_rows_per_delta":[3],)"
                     R"("num_indices":1,"num_unindexed_fragments":1,"num_unindexed_rows":1})";
  EXPECT_EQ(describe_index(table, "id_idx").value(),
            R"({"index_type":"BTree","indices":[{"max":"2","min":"null","num_pages":2}],"name":"id_idx",)" + rows);
  std::string texts = describe_index(table, "p.x_idx").value();
  EXPECT_TRUE(texts.contains(R"([{"num_docs":2,"num_tokens":2,"params":{"ascii_folding":)")) << texts;
  const IndexMetadata& record = table.indices()->back();
  EXPECT_EQ(describe_index(table, "v_idx").value(),
            fmt::format(R"({{"index_type":"IVF_FLAT","indices":[{{"centroids":[[0.5,2.0]],"index_type":"IVF_FLAT",)"
                        R"("loss":27.75,"metric_type":"l2","num_partitions":1,"partitions":[{{"size":3}}],)"
                        R"("sub_index":{{"dim":2,"index_type":"FLAT","metric_type":"l2"}},)"
                        R"("uri":"{}","uuid":"{}"}}],"name":"v_idx",)",
                        index_folder(table, record.uuid).path.child("index.idx").text(), to_text(record.uuid)) +
                rows);
}

TEST(TableIndex, IsReplacedAndDroppedByName) {
  Dataset table = add_rows(fail(kNotFound, ""), R"([{"id":1}])");
  table = create_index(table, {.column = "id"}).value();
  Uuid first = table.indices()->at(0).uuid;
  table = create_index(table, {.column = "id", .replace = true}).value();
  ASSERT_EQ(table.indices()->size(), 1);
  EXPECT_NE(table.indices()->at(0).uuid, first);

  struct {
    IndexRequest request;
    std::string_view text;
  } refused[] = {
      {{.column = "id"}, "already exists, please specify a different name"},
      {{.column = "p.x", .name = "id_idx", .replace = true}, "already exists with different fields"},
      {{.column = "no"}, "column 'no' does not exist"},
      {{.column = "id", .kind = "NGram", .name = "n"},
       "NGram index can only be created on Utf8/LargeUtf8 type columns"},
      {{.column = "v"}, "A scalar index can only be created on a non-nested field."},
  };
  for (auto& [request, text] : refused) {
    auto result = create_index(table, request);
    EXPECT_TRUE(!result && result.error().display().contains(text)) << request.column;
  }
  table = drop_index(table, "id_idx").value();
  EXPECT_TRUE(table.indices()->empty());
  EXPECT_TRUE(drop_index(table, "id_idx").error().is(kIndexNotFound));
  EXPECT_TRUE(open_index(table, "id_idx").error().is(kIndexNotFound));
}

TEST(TableIndex, LeavesItsNameToANewOneWhenAllRowsAreGone) {
  Dataset table = add_rows(fail(kNotFound, ""), R"([{"id":1,"p":{"x":"red"}}])");
  IndexRequest request{.column = "p.x", .kind = "Inverted", .params = TextParams{}};
  table = create_index(table, request).value();
  table = add_rows(delete_rows(table, "true"), R"([{"id":2,"p":{"x":"blue"}}])");
  EXPECT_FALSE(create_index(table, {.column = "id", .name = "p.x_idx"})) << "texts could no longer be searched";
  table = create_index(table, request).value();
  EXPECT_EQ(table.indices()->size(), 1u);
  EXPECT_EQ(index_statistics(table, "p.x_idx")->indexed_rows, 1);
  EXPECT_FALSE(create_index(table, request));
  request.name = "new";
  table = create_index(delete_rows(table, "true").value(), request).value();
  EXPECT_EQ(table.indices()->size(), 1u) << "searches would use the old one";
}

// Old writers left out what fragments an index covers, and of what kind it is. The next write tells by its files.
TEST(TableIndex, LearnsWhatOldRecordsLeaveOut) {
  // On disk, where nobody else keeps the bytes that were read.
  std::string folder = testing::TempDir() + make_uuid_text();
  Dataset table = add_rows(fail(kNotFound, ""),
                           R"([{"id":1,"p":{"x":"red"},"v":[1,2]},{"id":2,"tags":["a"],"labels":["a"]}])", folder);
  table = add_rows(table, R"([{"id":3,"p":{"x":"red"}},{"id":null,"v":[3,4],"tags":["b"],"labels":["b"]}])");
  table = create_index(table, {.column = "id", .name = "tree"}).value();
  table = create_index(table, {.column = "id", .kind = "Bitmap", .name = "bits"}).value();
  table = create_index(table, {.column = "p.x", .name = "lost"}).value();
  table = create_index(table, {.column = "p.x", .name = "twice"}).value();
  VectorParams flat{.codes = VectorParams::Codes::Flat, .partitions = 1};
  table = create_index(table, {.column = "v", .kind = "Vector", .params = flat}).value();
  table = create_index(table, {.column = "p.x", .kind = "NGram", .name = "grams"}).value();
  table = create_index(table, {.column = "p.x", .kind = "Inverted", .name = "words"}).value();
  table = create_index(table, {.column = "tags", .kind = "LabelList", .name = "labels"}).value();
  table = create_index(table, {.column = "tags", .kind = "Inverted", .name = "words of lists"}).value();
  table = create_index(table, {.column = "labels", .kind = "LabelList", .name = "labels of large lists"}).value();
  std::vector<IndexMetadata> records = *table.indices();
  for (IndexMetadata& record : records) {
    record.details.reset();
    if (record.name != "twice") record.fragment_bitmap.reset();
  }
  records.push_back(records[3]);
  records[3].fragment_bitmap->remove(1);  // whose column was written anew
  ASSERT_TRUE(table.store()->remove_directory(index_folder(table, records[2].uuid).path));
  table = commit(table, {table.version(), op::CreateIndex{records}}).value();
  EXPECT_TRUE(open_index(table, "tree")->fragments.empty());

  table = add_rows(table, R"([{"id":5}])");
  std::pair<std::string_view, std::optional<std::vector<uint32_t>>> expected[] = {
      {"BTree", {{0, 1}}},     {"Bitmap", {{0, 1}}},    {"", {}},
      {"BTree", {{0}}},        {"Vector", {{0, 1}}},    {"NGram", {{0, 1}}},
      {"Inverted", {{0, 1}}},  {"LabelList", {{0, 1}}}, {"Inverted", {{0, 1}}},
      {"LabelList", {{0, 1}}}, {"BTree", {{1}}}};
  ASSERT_EQ(table.indices()->size(), std::size(expected));
  for (size_t i = 0; i < std::size(expected); ++i) {
    const IndexMetadata& record = table.indices()->at(i);
    auto& [kind, fragments] = expected[i];
    if (!kind.empty()) {
      EXPECT_EQ(kind_of(table, record)->name, kind);
    }
    EXPECT_EQ(record.fragment_bitmap.transform(&RoaringBitmap::to_vector), fragments) << i;
  }
  std::filesystem::remove_all(folder);
}

// As only damaged manifests have it.
TEST(TableIndex, IsIgnoredIfItsRecordNamesNoColumn) {
  Dataset table = add_rows(fail(kNotFound, ""), R"([{"id":1},{"id":2}])");
  table = create_index(table, {.column = "id"}).value();
  std::vector<IndexMetadata> records = *table.indices();
  records[0].fields.clear();
  table = commit(table, {table.version(), op::CreateIndex{records}}).value();
  table = add_rows(table, R"([{"id":3}])");
  EXPECT_EQ(optimize_indices(table).value().version(), table.version());
  EXPECT_EQ(compact_files(table).value().dataset.count_rows(), 3u);
}

TEST(TableIndex, IsToldWhereRowsBelong) {
  auto read = [](const ArrowSchemaPtr& columns, std::string_view rows) {
    auto stream = stream_of(columns, {parse_batch(columns, rows).value()});
    Dataset table = insert("memory:///partitions", *stream, {}).value();
    return read_partitions(table.uri(), {.session = table.session()});
  };
  auto columns = schema({field("partition", uint32()), field("note", utf8()), field("row_id", uint64())});
  auto found = read(columns, R"([{"partition":3,"row_id":7},{"partition":0,"row_id":8},{"partition":1,"row_id":7}])");
  EXPECT_EQ(**found, (std::unordered_map<uint64_t, uint32_t>{{7, 1}, {8, 0}}));
  EXPECT_EQ(read(schema({field("row_id", uint64())}), R"([{"row_id":7}])").error().message(),
            "malformed partition file: missing partition column");
}

// A vector index learns from as many vectors as it needs, however rare they are.
TEST(TableIndex, LearnsFromTheRowsThatHaveValues) {
  auto columns = schema({field("v", fixed_size_list(item_field(float32()), 2))});
  std::string rows;
  for (int i = 0; i < 60'000; ++i)
    rows += fmt::format("{}{{\"v\":{}}}", i ? "," : "[", i % 1000 ? "null" : fmt::format("[{},1]", i / 1000));
  auto stream = stream_of(columns, {parse_batch(columns, rows + "]").value()});
  Dataset table = insert("memory:///rare", *stream, {}).value();
  VectorParams params{.codes = VectorParams::Codes::Flat, .partitions = 40, .sample_rate = 2};
  auto indexed = create_index(table, {.column = "v", .kind = "Vector", .params = params});
  EXPECT_TRUE(indexed) << indexed.error().display();
}

// In a bucket, each of many small samples would be a round trip. The others may be null, or deleted.
TEST(TableIndex, FindsRareListsOfVectorsInFewReads) {
  auto columns = schema({field("v", list(item_field(fixed_size_list(item_field(float32()), 2))))});
  std::string rows;
  for (int i = 0; i < 60'000; ++i)
    rows += fmt::format("{}{{\"v\":{}}}", i ? "," : "[", i % 3000 ? "null" : fmt::format("[[{},1],[1,{}]]", i, i));
  auto store = std::make_shared<CountingStore>();
  auto stream = stream_of(columns, {parse_batch(columns, rows + "]").value()});
  Dataset table = insert("custom://store/t", *stream, {.open = {.store = {.client = store}}}).value();
  VectorParams params{.distance = DistanceType::Cosine, .codes = VectorParams::Codes::Flat, .partitions = 2};
  for (const Dataset& one : {table, delete_rows(table, "v IS NULL").value()}) {
    store->reads = 0;
    ASSERT_TRUE(create_index(one, {.column = "v", .kind = "Vector", .params = params, .replace = true}));
    EXPECT_LT(store->reads, 50);
  }
}

// A small table is learned from as a whole, whatever was deleted from it.
TEST(TableIndex, LearnsFromAllRowsThatAreLeft) {
  auto columns = schema({field("id", int32()), field("v", fixed_size_list(item_field(float32()), 2))});
  std::string rows;
  for (int i = 0; i < 300; ++i) rows += fmt::format("{}{{\"id\":{},\"v\":[{},1]}}", i ? "," : "[", i, i);
  auto stream = stream_of(columns, {parse_batch(columns, rows + "]").value()});
  Dataset table = insert("memory:///few", *stream, {}).value();
  table = delete_rows(table, "id >= 256").value();
  // Each word is learned from one vector.
  VectorParams params{.partitions = 1, .sub_vectors = 1};
  auto indexed = create_index(table, {.column = "v", .kind = "Vector", .params = params});
  EXPECT_TRUE(indexed) << indexed.error().display();
}

// Neither what is damaged nor what a newer program made keeps a table from being tidied up.
TEST(TableIndex, IsBuiltAnewWhereItCantBeRead) {
  for (bool compact : {true, false}) {
    SCOPED_TRACE(compact);
    Dataset table = add_rows(fail(kNotFound, ""), R"([{"id":1,"p":{"x":"a"},"v":[1,2]}])");
    table = add_rows(table, R"([{"id":2,"p":{"x":"b"},"v":[3,4]}])");
    VectorParams flat{.codes = VectorParams::Codes::Flat, .partitions = 1};
    // Each loses a file, or all.
    std::tuple<IndexRequest, std::string, bool> damaged[] = {
        {{.column = "id", .name = "tree"}, "page_lookup.tamber", true},
        {{.column = "id", .name = "lost tree"}, "", true},
        {{.column = "p.x", .kind = "Inverted", .name = "words"}, "part_0_invert.tamber", true},
        {{.column = "p.x", .kind = "Inverted", .name = "lost words"}, "", false},
        {{.column = "v", .kind = "Vector", .params = flat, .name = "vectors"}, "auxiliary.idx", false},
        {{.column = "v", .kind = "Vector", .params = flat, .name = "lost vectors"}, "", false},
    };
    for (auto& [request, file, healed] : damaged) table = create_index(table, request).value();
    table = create_index(table, {.column = "p.x", .name = "newer"}).value();
    table = create_index(table, {.column = "p.x", .kind = "Inverted", .name = "texts"}).value();
    std::vector<IndexMetadata> records = *table.indices();
    records[6].index_version = 1;
    table = commit(table, {table.version(), op::CreateIndex{records}}).value();
    for (size_t i = 0; i < std::size(damaged); ++i) {
      StorePath folder = index_folder(table, records[i].uuid).path;
      const std::string& file = std::get<1>(damaged[i]);
      ASSERT_TRUE(file.empty() ? table.store()->remove_directory(folder) : table.store()->remove(folder.child(file)));
    }
    auto documents = schema({field("_rowid", uint64(), false), field("_num_tokens", uint32(), false)});
    ASSERT_TRUE(index_folder(table, records[7].uuid).create("part_0_docs.tamber", *documents).value().finish());

    auto tidy = [&]() -> Result<Dataset> {
      if (compact) return TRY(compact_files(table)).dataset;
      return optimize_indices(table);
    };
    auto tidied = tidy();
    ASSERT_TRUE(tidied) << tidied.error().display();
    for (auto& [request, file, healed] : damaged) {
      auto index = open_index(*tidied, *request.name);
      EXPECT_EQ(index && index->fragments == fragment_ids(*tidied), healed) << *request.name;
    }
    ArrayPtr two = make_fixed(int64(), std::vector<int64_t>{2});
    EXPECT_EQ(open_index(*tidied, "tree")->find({.kind = IndexQuery::Kind::In, .values = two}, 10, {}).value()->size(),
              1);
    EXPECT_FALSE(open_index(*tidied, "newer"));
    tidied = drop_index(*tidied, "lost words");
    auto texts =
        Scanner{.dataset = *tidied, .text = FtsQuery{MatchQuery{.column = "p.x", .terms = "b"}}}.stream().value();
    EXPECT_EQ(collect(*texts).value().at(0).num_rows, 1);
    // What a compaction left behind is no longer asked.
    NearestQuery near{.column = "v", .vector = make_fixed(float32(), std::vector<float>{3, 3}), .count = 2};
    auto vectors = Scanner{.dataset = *tidied, .nearest = near}.stream();
    ASSERT_EQ(vectors.has_value(), compact);
    if (compact) {
      EXPECT_EQ(collect(**vectors).value().at(0).num_rows, 2);
    }
  }
}

// Batches that are read at the same time would each fetch it.
TEST(TableIndex, ReadsADictionaryInABucketOnce) {
  struct Store final : ForwardingStore {
    std::atomic<size_t> bytes = 0;
    Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
      bytes += into.size();
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      return ForwardingStore::read(path, offset, into);
    }
  };
  auto store = std::make_shared<Store>();
  std::vector<int32_t> keys(60'000);
  std::iota(keys.begin(), keys.end(), 0);
  std::vector<std::string> texts;
  for (int32_t key : keys) texts.push_back(fmt::format("{:050}", key));
  auto column = make_dictionary(dictionary(int32(), utf8()), keys.size(), Buffer::adopt(keys), make_text(texts));
  RecordBatch rows{schema({field("t", column->type)}), keys.size(), {column}};
  Dataset table =
      insert("custom://store/t", *stream_of(rows.schema, {rows}), {.open = {.store = {.client = store}}}).value();
  store->bytes = 0;
  ASSERT_TRUE(create_index(table, {.column = "t"}));
  EXPECT_LT(store->bytes, 8'000'000u);  // the file has 3 MB
}

}  // namespace
}  // namespace tamber
