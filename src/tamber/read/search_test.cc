#include "tamber/read/search.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/builder.h"
#include "platform/arrow/list.h"
#include "platform/arrow/text.h"
#include "platform/store/testing.h"
#include "tamber/read/scanner.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

constexpr int32_t kDimension = 4;

// Rows with ids from `first` on, and vectors that tell them apart.
RecordBatch rows(size_t count, int32_t first, uint32_t seed) {
  std::mt19937 random(seed);
  std::normal_distribution<float> normal;
  std::vector<int32_t> ids(count);
  std::iota(ids.begin(), ids.end(), first);
  std::vector<float> values(count * kDimension);
  for (float& value : values) value = normal(random);
  auto vectors = make_vectors(make_fixed(float32(), std::move(values)), kDimension).value();
  return {schema({field("id", int32()), field("vector", vectors->type)}),
          count,
          {make_fixed(int32(), std::move(ids)), vectors}};
}

Dataset add(const Dataset& table, const RecordBatch& batch) {
  return insert(table, *stream_of(batch.schema, {batch}), {.mode = WriteMode::Append}).value();
}

Dataset new_table(const RecordBatch& batch) {
  return insert("memory:///" + make_uuid_text(), *stream_of(batch.schema, {batch}), {.limits = {.max_rows = 150}})
      .value();
}

// Ids and distances as text, the nearest first.
std::string search(const Dataset& table, NearestQuery query, const std::string& filter = "true", bool first = true,
                   uint64_t offset = 0) {
  query.column = "vector";
  if (!query.vector) query.vector = make_fixed(float32(), std::vector<float>{0.5f, -1, 0, 0.25f});
  Scanner scanner{.dataset = table, .columns = {{"id"}}, .filter = filter, .nearest = query, .filter_first = first};
  scanner.offset = offset;
  auto stream = scanner.stream();
  if (!stream) return stream.error().message();
  auto batches = collect(**stream);
  return batches ? to_json(concat((*stream)->schema(), *batches).value()) : batches.error().message();
}

// An index of whole vectors that looks everywhere gives what comparing all rows gives, whatever became of the table.
TEST(VectorSearch, FindsTheSameRowsWithAndWithoutAnIndex) {
  Dataset table = new_table(rows(500, 0, 1));
  VectorParams flat{.distance = DistanceType::L2, .codes = VectorParams::Codes::Flat, .partitions = 8};
  table = create_index(table, {.column = "vector", .kind = "Vector", .params = flat}).value();
  auto expect_same = [](const Dataset& table, const char* what) {
    for (uint64_t count : {1, 10, 2000})
      for (std::string filter : {"true", "id % 3 = 0", "id > 490 AND id < 800", "id = -1"})
        for (bool first : {true, false}) {
          NearestQuery query{.count = count};
          std::string found = search(table, query, filter, first);
          query.use_index = false;
          EXPECT_EQ(found, search(table, query, filter, first))
              << what << " " << count << " " << filter << " " << first;
        }
  };
  ASSERT_TRUE(find_vector_index(table, "vector", {}).value());
  expect_same(table, "indexed");
  Dataset deleted = delete_rows(table, "id % 7 = 1 OR id BETWEEN 150 AND 310").value();
  expect_same(deleted, "deleted");
  Dataset added = add(deleted, rows(120, 500, 2));
  expect_same(added, "added");
  std::pair<std::string, std::string> change{"id", "id + 1000"};
  Dataset changed = update_rows(added, "id < 40", {&change, 1}).value().dataset;
  expect_same(changed, "changed");
  // Rows that no index has can be left out, and come back with a new one.
  NearestQuery indexed{.count = 1000, .only_indexed = true};
  EXPECT_EQ(search(changed, indexed), search(changed, {.count = 1000, .use_index = false}, "id BETWEEN 40 AND 499"));
  Dataset again =
      create_index(changed, {.column = "vector", .kind = "Vector", .params = flat, .replace = true}).value();
  EXPECT_EQ(search(again, indexed), search(again, {.count = 1000, .use_index = false}));
  expect_same(again, "indexed again");
}

TEST(VectorSearch, LooksAsFarAsItIsAsked) {
  Dataset table = new_table(rows(400, 0, 1));
  VectorParams flat{.codes = VectorParams::Codes::Flat, .partitions = 16};
  table = create_index(table, {.column = "vector", .kind = "Vector", .params = flat}).value();
  NearestQuery all{.count = 5, .partitions = 16}, none{.count = 5, .partitions = 0};
  EXPECT_EQ(search(table, all), search(table, {.count = 5, .use_index = false}));
  // Few partitions may miss the nearest rows, but always give as many as there are.
  for (uint64_t partitions : {0, 1, 2}) {
    NearestQuery query{.count = 300, .partitions = partitions};
    std::string found = search(table, query);
    EXPECT_EQ(std::ranges::count(found, '{'), 300);
  }
  // A distance that the index does not measure is computed.
  NearestQuery dot{.count = 5, .distance = DistanceType::Dot}, exact = dot;
  exact.use_index = false;
  EXPECT_EQ(search(table, dot), search(table, exact));
  EXPECT_EQ(search(table, {.refine = 0}), "Refine factor can not be zero");
  NearestQuery near{.count = 100, .range = {0.2f, 0.9f}, .partitions = 16}, near_exact = near;
  near_exact.use_index = false;
  EXPECT_EQ(search(table, near), search(table, near_exact));
  // Rows before a range take no places of those in it, and may fill the first partitions.
  NearestQuery far{.count = 20, .range = {4.0f, {}}, .partitions = 16, .refine = 1}, far_exact = far;
  far_exact.use_index = false;
  EXPECT_EQ(search(table, far), search(table, far_exact));
  EXPECT_EQ(std::ranges::count(search(table, {.count = 150, .range = {4.0f, {}}, .partitions = 1}), '{'), 150);
  // Neither do rows that the index lacks.
  Dataset more = add(table, rows(100, 400, 2));
  EXPECT_EQ(search(more, far), search(more, far_exact));
}

TEST(VectorSearch, MeasuresEstimatedRowsAgain) {
  Dataset table = new_table(rows(600, 0, 1));
  VectorParams product{.distance = DistanceType::Cosine, .partitions = 4, .sub_vectors = 2};
  table = create_index(table, {.column = "vector", .kind = "Vector", .params = product}).value();
  NearestQuery exact{.count = 5, .distance = DistanceType::Cosine, .use_index = false};
  std::string expected = search(table, exact);
  EXPECT_EQ(search(table, {.count = 5, .refine = 20}), expected);
  // As soon as rows are compared that the index lacks, all are measured alike.
  Dataset more = add(table, rows(1, 1000, 77));
  std::string found = search(more, {.count = 600});
  exact.count = 600;
  EXPECT_EQ(found, search(more, exact));
}

// An index would search most of its partitions for a few rows, and its estimates miss some of the nearest.
TEST(VectorSearch, ComparesAllRowsIfFewAreAllowed) {
  constexpr int kRows = 10'000;
  std::mt19937 random(7);
  auto pick = [&](auto... values) { return std::array{values...}[random() % sizeof...(values)]; };
  for (auto distance : {DistanceType::L2, DistanceType::Cosine, DistanceType::Dot, DistanceType::Hamming}) {
    bool bytes = distance == DistanceType::Hamming;
    RecordBatch batch = rows(kRows, 0, 1);
    auto vectors = [&](size_t count) {
      std::vector<uint8_t> items(count * kDimension);
      for (uint8_t& item : items) item = static_cast<uint8_t>(random());
      return make_vectors(make_fixed(uint8(), std::move(items)), kDimension).value();
    };
    if (bytes)
      batch = RecordBatch::make(schema({batch.schema->fields[0], field("vector", vectors(1)->type)}),
                                {batch.columns[0], vectors(kRows)})
                  .value();
    // One fragment that scans read row by row, and a small one.
    InsertOptions options{.limits = {.max_rows = 9000}, .stable_row_ids = bytes};
    Dataset table = insert("memory:///" + make_uuid_text(), *stream_of(batch.schema, {batch}), options).value();
    VectorParams params{.distance = distance, .partitions = 16, .sub_vectors = 1, .iterations = 5};
    if (bytes) params.codes = VectorParams::Codes::Flat;
    table = create_index(table, {.column = "vector", .kind = "Vector", .params = params}).value();
    table = delete_rows(table, "id % 11 = 5").value();
    Dataset more = add(table, batch.slice(0, 50));
    for (int round = 0; round < 60; ++round) {
      NearestQuery query{.vector = bytes ? vectors(1)->children[0] : rows(1, 0, random()).columns[1]->children[0],
                         .count = pick(1u, 10u, 2000u),
                         .distance = distance,
                         .partitions = bytes ? 16u : 1u};
      if (random() % 3 == 0) query.range.lower = pick(0.3f, 1.f, 9.f);
      if (random() % 3 == 0) query.range.upper = pick(0.8f, 2.f, 14.f);
      if (random() % 3 == 0) query.refine = 2;
      if (!bytes && random() % 4 == 0) query.max_partitions = 1;
      NearestQuery exact = query;
      exact.use_index = false;
      // Rows here and there, or side by side. An index of whole vectors is exact on the other side of the limit, too.
      std::string filter =
          fmt::format("{} < {}", pick("id * 7919 % 10000", "id"), pick(0, 1, 9, 100, 1000, bytes ? 1200 : 500));
      const Dataset& version = random() % 3 ? table : more;
      uint64_t offset = pick(0, 0, 5);
      EXPECT_EQ(search(version, query, filter, true, offset), search(version, exact, filter, true, offset))
          << to_text(distance) << ", " << filter << ", round " << round;
    }
  }
}

// The rows that an index lacks must not depend on how many a filter allows.
TEST(VectorSearch, FindsNoVectorsWithHolesThroughAnIndex) {
  std::mt19937 random(3);
  FixedBuilder<float> items(float32());
  for (int i = 0; i < 1500 * kDimension; ++i) {
    if (random() % 40 == 0)
      items.append_null();
    else
      items.append(random() % 40 ? static_cast<float>(random() % 3) : NAN);  // some vectors are all zeros
  }
  RecordBatch batch = rows(1500, 0, 1);
  batch.columns[1] = make_vectors(std::move(items).finish(), kDimension).value();
  Dataset table = new_table(batch);
  for (auto distance : {DistanceType::L2, DistanceType::Cosine, DistanceType::Dot}) {
    VectorParams flat{.distance = distance, .codes = VectorParams::Codes::Flat, .partitions = 4};
    table = create_index(table, {.column = "vector", .kind = "Vector", .params = flat, .replace = true}).value();
    NearestQuery all{.count = 2000, .partitions = 4};
    auto found = [&](bool first) { return std::ranges::count(search(table, all, "id < 900", first), '{'); };
    EXPECT_EQ(found(true), found(false)) << to_text(distance);
    EXPECT_LT(found(true), 900);
  }
}

// There each row is a request, and the index is in memory.
TEST(VectorSearch, ComparesFewerRowsInABucket) {
  auto store = std::make_shared<CountingStore>();
  store->shape.block_size = 16;
  RecordBatch batch = rows(200'000, 0, 1);
  Dataset table =
      insert("custom://store/few", *stream_of(batch.schema, {batch}), {.open = {.store = {.client = store}}}).value();
  VectorParams flat{.codes = VectorParams::Codes::Flat, .partitions = 8};
  table = create_index(table, {.column = "vector", .kind = "Vector", .params = flat}).value();
  store->reads = 0;
  search(table, {}, "id % 2000 = 2");
  EXPECT_LT(store->reads, 30);
}

// Estimates must not decide which rows are far enough once exact distances are shown.
TEST(VectorSearch, FindsRowsBeyondADistance) {
  Dataset table = new_table(rows(600, 0, 1));
  VectorParams product{.partitions = 4, .sub_vectors = 1, .bits = 8};
  table = create_index(table, {.column = "vector", .kind = "Vector", .params = product}).value();
  table = add(table, rows(1, 1000, 77));
  for (DistanceRange range : {DistanceRange{.lower = 4.f}, DistanceRange{.lower = 4.f, .upper = 4.2f}}) {
    NearestQuery far{.count = 200, .range = range, .partitions = 4}, exact = far;
    exact.use_index = false;
    EXPECT_EQ(search(table, far), search(table, exact));
  }
}

TEST(VectorSearch, RefusesQueriesWithoutADistance) {
  Dataset table = new_table(rows(300, 0, 1));
  VectorParams graph{.codes = VectorParams::Codes::Scalar, .graph = GraphParams(), .partitions = 1};
  table = create_index(table, {.column = "vector", .kind = "Vector", .params = graph}).value();
  EXPECT_EQ(search(table, {.count = 10, .refine = 2, .ef_search = 19}), "ef must be greater than or equal to k");
  EXPECT_EQ(std::ranges::count(search(table, {.count = 10, .refine = 2, .ef_search = 20}), '{'), 10);
  for (bool use_index : {true, false}) {
    NearestQuery query{.vector = make_fixed(float32(), std::vector<float>{1, NAN, 0, 0}), .use_index = use_index};
    EXPECT_EQ(search(table, query), "Query vector must not have null or NaN inside");
  }
}

TEST(VectorSearch, FindsListsByAnyOfTheirVectors) {
  auto vectors = rows(600, 0, 1);
  std::vector<int32_t> offsets;
  for (int32_t row = 0; row <= 300; ++row) offsets.push_back(row * 2);
  auto lists = make_list(list(item_field(vectors.columns[1]->type)), 300, Buffer::adopt(offsets), vectors.columns[1]);
  RecordBatch batch{
      schema({field("id", int32()), field("vector", lists->type)}), 300, {vectors.columns[0]->slice(0, 300), lists}};
  Dataset table = new_table(batch);
  VectorParams flat{.distance = DistanceType::Cosine, .codes = VectorParams::Codes::Flat, .partitions = 4};
  table = create_index(table, {.column = "vector", .kind = "Vector", .params = flat}).value();
  auto key = make_fixed(float32(), std::vector<float>{1, 0, 0, 0.5f, 0, 1, 1, 0});
  NearestQuery query{.vector = key, .count = 3}, exact = query;
  exact.use_index = false;
  exact.distance = DistanceType::Cosine;
  EXPECT_EQ(search(table, query), search(table, exact));
  query.partitions = 1;
  EXPECT_EQ(search(table, query, "id % 4 = 1"), search(table, exact, "id % 4 = 1"));
  // Few rows are compared once, not for each vector of the query.
  auto bytes_read = [&](size_t vectors) {
    TaskContext context{.counters = std::make_shared<Counters>()};
    query.column = "vector";
    query.vector = make_fixed(float32(), std::vector<float>(vectors * kDimension, 1));
    Scanner scanner{.dataset = table, .filter = "_rowid < 100", .nearest = query, .filter_first = true};
    EXPECT_TRUE(collect(*scanner.stream(context).value()));
    return context.counters->values()["bytes_read"];
  };
  EXPECT_LT(bytes_read(10), 2 * bytes_read(1));
}

}  // namespace
}  // namespace tamber
