#include "tamber-linalg/nearest.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <random>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/engine/batches.h"
#include "tamber/read/scan.h"
#include "tamber/read/scanner.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"

namespace tamber {
namespace {

constexpr int kDimension = 3;
TypePtr vector_column() { return fixed_size_list(item_field(float32()), kDimension); }

ColumnQuery query(std::vector<float> items, DistanceType type = DistanceType::L2) {
  return ColumnQuery::make(type, vector_column(), *make_fixed(float32(), std::move(items))).value();
}

PlanNodePtr nearest_rows(PlanNodePtr input, size_t vectors, ColumnQuery query, uint64_t count,
                         DistanceRange range = {}) {
  return top_k_by_distance(add_distances(std::move(input), vectors, std::move(query), count, range), count);
}

RecordBatch run(const PlanNodePtr& plan) {
  auto stream = plan->execute({}).value();
  return concat(plan->schema(), collect(*stream).value()).value();
}

// Rows as (id, vector); ids count from 0. Small whole numbers, so that many are equally far; here and there no vector,
// or one that is no number.
std::vector<RecordBatch> random_batches(size_t count, size_t rows) {
  auto columns = schema({field("id", int64()), field("vector", vector_column()), field("_distance", utf8())});
  std::mt19937 random(3);
  std::vector<RecordBatch> batches;
  for (size_t batch = 0; batch < count; ++batch) {
    FixedBuilder<int64_t> ids(int64());
    std::vector<float> items;
    ValidityBuilder valid;
    for (size_t row = 0; row < rows; ++row) {
      ids.append(static_cast<int64_t>(batch * rows + row));
      valid.append(random() % 10 != 0);
      for (int i = 0; i < kDimension; ++i) items.push_back(random() % 50 ? static_cast<float>(random() % 20) : NAN);
    }
    auto vectors = make_fixed_list(vector_column(), rows, make_fixed(float32(), items), std::move(valid).finish());
    batches.push_back({columns, rows, {std::move(ids).finish(), vectors, make_nulls(utf8(), rows)}});
  }
  return batches;
}

TEST(Nearest, FindsWhatSortingAllRowsWouldGive) {
  constexpr size_t kBatches = 20, kRows = 100;
  auto batches = random_batches(kBatches, kRows);
  auto input = rows_in_memory(batches[0].schema, batches);
  struct Row {
    float distance;
    int64_t id;
  };
  std::vector<Row> all;
  for (const auto& batch : batches) {
    std::vector<float> distances(kRows);
    Bitmap valid = query({3, 9, 14}).distances(*batch.columns[1], distances.data());
    for (size_t i = 0; i < kRows; ++i)
      if (valid[i]) all.push_back({distances[i], batch.column<int64_t>(0)[i]});
  }
  std::ranges::stable_sort(all, [](const Row& left, const Row& right) {
    return left.distance < right.distance || (!std::isnan(left.distance) && std::isnan(right.distance));
  });
  ASSERT_TRUE(std::isnan(all.back().distance));
  for (DistanceRange range : {DistanceRange(), {.lower = 5}, {.upper = 40}, {.lower = 5, .upper = 40}}) {
    auto expected = all;
    std::erase_if(expected, [&](const Row& row) {
      return (range.lower && !(row.distance >= *range.lower)) || (range.upper && !(row.distance < *range.upper));
    });
    for (uint64_t count : {uint64_t(0), uint64_t(1), uint64_t(10), uint64_t(150), uint64_t(1900), UINT64_MAX}) {
      auto found = run(nearest_rows(input, 1, query({3, 9, 14}), count, range));
      EXPECT_EQ(*found.schema, *schema({field("id", int64()), distance_field()}));
      ASSERT_EQ(found.num_rows, std::min<uint64_t>(count, expected.size()));
      for (size_t i = 0; i < found.num_rows; ++i) {
        ASSERT_EQ(found.column<int64_t>(0)[i], expected[i].id) << i << " of " << count;
        float distance = found.column<float>(1)[i];
        ASSERT_TRUE(distance == expected[i].distance || std::isnan(distance));
      }
    }
  }
}

TEST(Nearest, PutsVectorsOfZerosLast) {
  auto columns = schema({field("vector", vector_column()), field("id", int32())});
  auto batch = parse_batch(columns, R"([{"vector": [0, 0, 0], "id": 0}, {"vector": [-1, 0, 0], "id": 1},
                                        {"vector": [5, 0, 0], "id": 2}, {"vector": [0, 0, 0], "id": 3}])");
  auto input = rows_in_memory(columns, {batch.value()});
  auto ids = [&](std::vector<float> vector) {
    return to_json(*run(nearest_rows(input, 0, query(std::move(vector), DistanceType::Cosine), 3)).columns[0]);
  };
  EXPECT_EQ(ids({1, 0, 0}), "[2,1,0]");
  EXPECT_EQ(ids({0, 0, 0}), "[0,1,2]");  // nothing is near to it, so all are equally far
}

TEST(Nearest, ReportsAFailingInput) {
  struct Failing final : PlanNode {
    explicit Failing(ArrowSchemaPtr columns) : columns(std::move(columns)) {}
    std::string describe() const override { return "Failing"; }
    const ArrowSchemaPtr& schema() const override { return columns; }
    std::span<const PlanNodePtr> inputs() const override { return {}; }
    Result<BatchStreamPtr> execute(const TaskContext& context) const override {
      return run_parallel(columns, TRY(tasks(context)));
    }
    Result<BatchTasksPtr> tasks(const TaskContext&) const override {
      struct Tasks final : BatchTasks {
        Result<std::optional<BatchWork>> next() override {
          if (left == 0) return fail(kExecutionError, "no more");
          return BatchWork([batch = random_batches(1, 10)[0], fails = left-- == 3]() -> Result<RecordBatch> {
            if (fails) return fail(kExecutionError, "the disk is gone");
            return batch;
          });
        }
        int left = 10;
      };
      return std::make_unique<Tasks>();
    }
    ArrowSchemaPtr columns;
  };
  auto input = std::make_shared<const Failing>(random_batches(1, 1)[0].schema);
  auto stream = nearest_rows(input, 1, query({1, 2, 3}), 5)->execute({}).value();
  EXPECT_EQ(stream->next().error().message(), "the disk is gone");
}

TEST(Nearest, NeverFindsDeletedRows) {
  std::string folder = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
  auto batches = random_batches(4, 100);
  for (auto& batch : batches) batch = batch.project(std::vector<size_t>{0, 1});
  auto table = insert(folder, *stream_of(batches[0].schema, batches), {.limits = {.max_rows = 150}}).value();
  auto search = [&](const Dataset& dataset) {
    ScanOptions scan{.projection = dataset.schema(), .with_row_address = true};
    return run(nearest_rows(scan_fragments(dataset, scan), 1, query({3, 9, 14}), 1000));
  };
  auto all = search(table);
  auto left = search(delete_rows(table, "id % 3 = 0 OR id BETWEEN 150 AND 310").value());
  std::vector<uint32_t> kept;
  for (uint32_t i = 0; i < all.num_rows; ++i) {
    int64_t id = all.column<int64_t>(0)[i];
    if (id % 3 != 0 && (id < 150 || id > 310)) kept.push_back(i);
  }
  EXPECT_GT(kept.size(), 100u);
  EXPECT_EQ(to_json(left), to_json(take(all, kept).value()));
  std::filesystem::remove_all(folder);
}

// Columns of every shape that a search takes: plain, within a struct, lists of vectors, bytes.
Dataset shapes() {
  auto bytes = fixed_size_list(item_field(uint8()), 2);
  auto columns = schema({field("id", int32()), field("plain", vector_column()),
                         field("in", struct_type({field("side", vector_column())})),
                         field("many", list(item_field(vector_column()))), field("bytes", bytes)});
  std::string json;
  for (int i = 0; i < 20; ++i)
    json += fmt::format(R"({}{{"id": {}, "plain": [{}, 0, 0], "in": {{"side": [0, {}, 0]}},
                            "many": [[{}, 1, 0], [9, 9, 9]], "bytes": [{}, 255]}})",
                        i ? "," : "", i, i, i, i, i);
  auto rows = stream_of(columns, {parse_batch(columns, "[" + json + "]").value()});
  return insert("memory:///" + make_uuid_text(), *rows, {}).value();
}

TEST(Nearest, IsFoundThroughTheScanner) {
  Dataset table = shapes();
  auto search = [&](NearestQuery query, uint64_t offset = 0, std::string filter = "true") {
    Scanner scanner{.dataset = table, .columns = {{"id"}}, .filter = filter, .nearest = query, .filter_first = true};
    scanner.offset = offset;
    auto stream = scanner.stream();
    if (!stream) return stream.error().message();
    auto batches = collect(**stream);
    return batches ? to_json(*concat((*stream)->schema(), *batches).value().columns[0]) : batches.error().message();
  };
  auto floats = [](std::vector<float> items) { return make_fixed(float32(), std::move(items)); };
  EXPECT_EQ(search({"plain", floats({7.2, 0, 0}), 3}), "[7,8,6]");
  EXPECT_EQ(search({"plain", floats({7.2, 0, 0}), 3}, 2), "[6,9,5]");  // the next page
  EXPECT_EQ(search({"plain", floats({7.2, 0, 0}), 3}, 0, "id > 10"), "[11,12,13]");
  EXPECT_EQ(search({"plain", floats({7.2, 0, 0}), 3}, 0, "plain[1] > 10"), "[11,12,13]");
  EXPECT_EQ(search({"plain", make_fixed(float64(), std::vector<double>{3, 0, 0}), 1}), "[3]");
  EXPECT_EQ(search({"in.side", floats({0, 5, 0}), 2}), "[5,4]");
  EXPECT_EQ(search({"many", floats({4, 1, 0, 9, 9, 9}), 2}), "[4,3]");
  EXPECT_EQ(search({"bytes", make_fixed(uint8(), std::vector<uint8_t>{16, 255}), 2, DistanceType::Hamming}), "[16,0]");

  for (auto& [query, message] : std::vector<std::pair<NearestQuery, std::string>>{
           {{"plain", floats({1, 2, 3}), 0}, "k must be positive"},
           {{"plain", floats({})}, "Query vector must have non-zero length"},
           {{"plain", floats({1, 2})}, "query dim(2) doesn't match the column plain vector dim(3)"},
           {{"many", floats({1, 2})}, "query dim(2) doesn't match the column many vector dim(3)"},
           {{"bytes", floats({1, 2})}, "Column bytes has element type UInt8 and the query vector is Float32"},
           {{"none", floats({1})}, "column none does not exist in schema " + table.schema()->display()},
           {{"id", floats({1})},
            "Data type is not a vector (FixedSizeListArray or List<FixedSizeListArray>), but Int32"}})
    EXPECT_EQ(search(query), message);
}

// Vectors of small whole numbers are often equally far. Then rows come in the order of the table, with and without an
// index, also where a compaction moved rows behind others.
TEST(Nearest, PagesFollowEachOther) {
  std::mt19937 random(5);
  auto columns = schema({field("id", int32()), field("vector", vector_column())});
  auto add = [&](auto&& target, int first, int count, WriteMode mode, bool stable_row_ids = false) {
    std::string json;
    for (int id = first; id < first + count; ++id)
      json += fmt::format(R"({}{{"id": {}, "vector": [{}, {}, 1]}})", id > first ? "," : "", id, random() % 4,
                          random() % 4);
    auto rows = stream_of(columns, {parse_batch(columns, "[" + json + "]").value()});
    return insert(target, *rows, {.mode = mode, .limits = {.max_rows = 100}, .stable_row_ids = stable_row_ids}).value();
  };
  auto search = [](const Dataset& table, uint64_t count, uint64_t offset, std::string filter, bool use_index = true) {
    NearestQuery nearest{"vector", make_fixed(float32(), std::vector<float>{0, 0, 0}), count};
    nearest.use_index = use_index;
    Scanner scanner{.dataset = table, .columns = {{"id"}}, .filter = filter, .nearest = nearest, .filter_first = true};
    scanner.offset = offset;
    std::string ids;
    auto batches = collect(*scanner.stream().value()).value();
    for (const auto& batch : batches)
      for (int32_t id : batch.column<int32_t>(0)) ids += fmt::format("{} ", id);
    return ids;
  };
  auto expect_pages = [&](const Dataset& table) {
    for (std::string filter : {"true", "id % 3 > 0"}) {
      std::string all = search(table, 100, 0, filter), pages;
      for (uint64_t page = 0; page < 10; ++page) pages += search(table, 10, 10 * page, filter);
      EXPECT_EQ(pages, all) << filter;
      EXPECT_EQ(all, search(table, 100, 0, filter, false)) << filter;
    }
  };
  // A compaction writes the index anew, or the index still has the old addresses, or ids.
  for (auto [defer_index_remap, stable_row_ids] : {std::pair(false, false), {true, false}, {false, true}}) {
    SCOPED_TRACE(fmt::format("deferred: {}, stable row ids: {}", defer_index_remap, stable_row_ids));
    Dataset table = add("memory:///" + make_uuid_text(), 0, 500, WriteMode::Create, stable_row_ids);
    VectorParams params{.codes = VectorParams::Codes::Flat, .partitions = 1};
    table = create_index(table, {.column = "vector", .kind = "Vector", .params = params}).value();
    expect_pages(table);
    CompactionOptions options{.target_rows_per_fragment = 100, .defer_index_remap = defer_index_remap};
    table = compact_files(delete_rows(table, "id < 200 AND id % 4 = 0").value(), options).value().dataset;
    expect_pages(table);
    table = add(table, 500, 70, WriteMode::Append);
    expect_pages(table);
  }
}

}  // namespace
}  // namespace tamber
