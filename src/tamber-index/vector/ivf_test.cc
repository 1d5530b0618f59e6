#include "tamber-index/vector/ivf.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "platform/arrow/list.h"
#include "platform/arrow/text.h"
#include "platform/engine/batches.h"
#include "tamber-core/projection.h"
#include "tamber-index/vector/files.h"
#include "tamber-index/vector/ivf.pb.h"
#include "tamber-index/vector/testing.h"
#include "tamber-linalg/column_query.h"

namespace tamber {
namespace {

using Codes = VectorParams::Codes;
using Found = std::map<uint64_t, float>;  // distances by row id

constexpr size_t kDimension = 8, kRows = 900;

IndexFolder new_folder() { return {ObjectStore::memory(), StorePath::parse("index").value(), Cache(64 << 20)}; }

// Clustered vectors, with row ids from `first` on.
RecordBatch heaps(const TypePtr& item, size_t count, uint32_t seed, uint64_t first = 0) {
  std::mt19937 random(seed);
  std::normal_distribution<float> normal;
  std::vector<float> values;
  for (size_t i = 0; i < count * kDimension; ++i) {
    float middle = static_cast<float>(i / kDimension % 20 * (i % kDimension + 1) % 7);
    values.push_back(item->id == TypeId::Int8 ? std::round(8 * middle + 4 * normal(random))
                                              : 1 + middle + normal(random) / 3);
  }
  ArrayPtr items = cast(make_fixed(float32(), std::move(values)), item).value();
  std::vector<uint64_t> ids(count);
  std::iota(ids.begin(), ids.end(), first);
  auto vectors = make_vectors(items, kDimension).value();
  return {schema({field("vector", vectors->type), row_id_field()}), count, {vectors, make_fixed(uint64(), ids)}};
}

IndexedRows rows_of(const RecordBatch& batch) {
  std::vector<RecordBatch> batches;
  for (size_t at = 0; at < batch.num_rows; at += 400)
    batches.push_back(batch.slice(at, std::min<size_t>(400, batch.num_rows - at)));
  return {batch.num_rows, rows_in_memory(batch.schema, batches),
          [=](uint64_t count) { return batch.columns[0]->slice(0, std::min<uint64_t>(count, batch.num_rows)); }};
}

IndexPtr build(const RecordBatch& batch, VectorParams params, const IndexFolder& folder = new_folder()) {
  auto graph = params.codes == Codes::Flat ? std::exchange(params.graph, {}) : std::nullopt;
  IndexFolder first = graph ? new_folder() : folder;
  auto built = build_vector_index(rows_of(batch), params, first, {});
  if (built && graph) built = link_vectors(first, *graph, folder);
  if (!built) ADD_FAILURE() << built.error().display();
  auto index = open_vector_index(folder);
  if (!index) ADD_FAILURE() << index.error().display();
  return index.value();
}

Found search(const Index& index, const VectorQuery& query, const RowSet& allowed = nullptr) {
  auto tasks = index.rank(query, allowed, {}).value();
  std::vector<std::pair<float, uint64_t>> rows;
  while (auto work = tasks->next().value()) {
    auto batch = (*work)().value().batch;
    for (size_t i = 0; i < batch.num_rows; ++i)
      rows.emplace_back(batch.column<float>(1)[i], batch.column<uint64_t>(0)[i]);
  }
  std::ranges::sort(rows);
  if (rows.size() > query.count) rows.resize(query.count);
  Found found;
  for (auto [distance, id] : rows) found[id] = distance;
  EXPECT_EQ(found.size(), rows.size());  // no row twice
  return found;
}

// The exact result, by brute force.
Found exact(const RecordBatch& batch, DistanceType type, const Array& vector, size_t count) {
  auto query = ColumnQuery::make(type, batch.columns[0]->type, vector).value();
  std::vector<float> distances(batch.num_rows);
  query.distances(*batch.columns[0], distances.data());
  std::vector<std::pair<float, uint64_t>> rows;
  for (size_t i = 0; i < batch.num_rows; ++i) rows.emplace_back(distances[i], batch.column<uint64_t>(1)[i]);
  std::ranges::sort(rows);
  Found found;
  for (auto [distance, id] : std::span(rows).first(count)) found[id] = distance;
  return found;
}

size_t common(const Found& left, const Found& right) {
  return std::ranges::count_if(left, [&](auto& row) { return right.contains(row.first); });
}

ArrayPtr vector_at(const RecordBatch& batch, size_t row) { return batch.columns[0]->slice(row, 1)->children[0]; }

TEST(VectorIndex, FindsNearlyWhatComparingAllWouldGive) {
  struct Case {
    VectorParams params;
    TypePtr item = float32();
    double recall = 0.6;
  };
  for (const Case& c : {Case{{.codes = Codes::Flat}, float32(), 1},
                        {{.distance = DistanceType::Cosine, .codes = Codes::Flat}, float64(), 1},
                        {{.distance = DistanceType::Dot, .codes = Codes::Flat}, float16(), 1},
                        {{.sub_vectors = 4}},
                        {{.sub_vectors = 8, .bits = 4}, float32(), 0.4},
                        {{.distance = DistanceType::Cosine, .sub_vectors = 4}, float16()},
                        {{.distance = DistanceType::Dot, .sub_vectors = 4}, float64(), 0.4},
                        {{.sub_vectors = 4}, int8()},
                        {{.distance = DistanceType::Cosine, .sub_vectors = 4, .older_files = true}},
                        {{.codes = Codes::Flat, .graph = GraphParams()}, float32(), 0.95},
                        {{.distance = DistanceType::Cosine, .codes = Codes::Scalar, .graph = GraphParams()}, float16()},
                        {{.distance = DistanceType::Dot, .codes = Codes::Scalar, .graph = GraphParams()}},
                        {{.graph = GraphParams(), .sub_vectors = 4}},
                        {{.graph = GraphParams(), .sub_vectors = 4, .older_files = true}}}) {
    auto batch = heaps(c.item, kRows, 1);
    VectorParams params = c.params;
    params.partitions = 16;
    auto index = build(batch, params);
    std::string what = fmt::format("{} {} {}", index->info.type, to_text(params.distance), c.item->display());
    double right = 0, exact_sum = 0, differences = 0;
    for (size_t row = 0; row < 20; ++row) {
      auto vector = vector_at(batch, row * 31);
      Found expected = exact(batch, params.distance, *vector, 10);
      Found found = search(*index, {.vector = vector, .partitions = {0, 16}});
      EXPECT_EQ(found.size(), 10) << what;
      right += static_cast<double>(common(found, expected)) / 10;
      for (auto [id, distance] : found) {
        if (!expected.contains(id)) continue;
        exact_sum += std::abs(expected[id]);
        differences += std::abs(distance - expected[id]);
      }
    }
    EXPECT_GE(right / 20, c.recall) << what;
    // Estimated distances mean the same as exact ones.
    EXPECT_LT(differences, (params.codes == Codes::Flat ? 0.01 : 0.2) * exact_sum) << what;
  }
}

TEST(VectorIndex, ComparesBytesByTheirBits) {
  std::mt19937 random(2);
  std::vector<uint8_t> bytes(500 * kDimension);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
  std::vector<uint64_t> ids(500);
  std::iota(ids.begin(), ids.end(), 0);
  auto vectors = make_vectors(make_fixed(uint8(), bytes), kDimension).value();
  RecordBatch batch{
      schema({field("vector", vectors->type), row_id_field()}), 500, {vectors, make_fixed(uint64(), ids)}};
  auto index = build(batch, {.distance = DistanceType::Hamming, .codes = Codes::Flat, .partitions = 16});
  auto vector = vector_at(batch, 77);
  auto found = search(*index, {.vector = vector, .count = 1, .partitions = {0, 16}});
  EXPECT_EQ(found, (Found{{77, 0}}));
  EXPECT_EQ(search(*index, {.vector = vector, .count = 1, .partitions = {0, 1}}), found);
  // Many partitions are equally far, and yet always in the same order.
  for (uint32_t row = 0; row < 10; ++row) {
    for (uint64_t end = 1; end < 16; ++end) {
      VectorQuery query{.vector = vector_at(batch, row), .count = 500, .partitions = {0, end}};
      auto near = search(*index, query);
      query.partitions = {end, 16};
      auto far = search(*index, query);
      EXPECT_EQ(near.size() + far.size(), 500);
      EXPECT_EQ(common(near, far), 0);
    }
  }
}

TEST(VectorIndex, TakesWhatIsGivenInsteadOfLearning) {
  auto batch = heaps(float32(), kRows, 1);
  auto folder = new_folder();
  VectorParams params{.partitions = 5, .sub_vectors = 4};
  auto learned = build(batch, params, folder);
  VectorModel model = VectorFiles::open(folder).value().model;
  params.centroids = model.centroids;
  params.codebook = model.quantizer->stored.codebook;
  VectorQuery query{.vector = vector_at(batch, 3), .count = 50, .partitions = {0, 2}};
  EXPECT_EQ(search(*build(batch, params), query), search(*learned, query));
  params.partitions = 4;
  EXPECT_FALSE(build_vector_index(rows_of(batch), params, new_folder(), {}));
}

TEST(VectorIndex, TrainsOnFromGivenCentroids) {
  auto folder = new_folder(), again = new_folder();
  VectorParams params{.codes = Codes::Flat, .partitions = 5};
  build(heaps(float32(), kRows, 1), params, folder);
  params.centroids = VectorFiles::open(folder).value().model.centroids;
  params.retrain = true;
  build(heaps(float32(), kRows, 2), params, again);
  // Other vectors of the same clusters move each centroid a little; from a random start all would be elsewhere.
  auto before = params.centroids->children[0]->as<float>();
  ArrayPtr trained = VectorFiles::open(again).value().model.centroids;
  auto after = trained->children[0]->as<float>();
  ASSERT_EQ(after.size(), before.size());
  double moved = 0;
  for (size_t i = 0; i < after.size(); ++i) moved += std::abs(after[i] - before[i]);
  EXPECT_GT(moved, 0);
  EXPECT_LT(moved / static_cast<double>(after.size()), 0.3);
}

TEST(VectorIndex, TakesPrecomputedCodes) {
  auto batch = heaps(float32(), kRows, 1);
  auto folder = new_folder();
  VectorParams params{.partitions = 5, .sub_vectors = 4};
  auto index = build(batch, params, folder);
  VectorModel model = VectorFiles::open(folder).value().model;
  std::vector<RecordBatch> codes;
  for (uint32_t number : {3, 0, 4, 1, 2}) {
    RecordBatch rows = read_partition(*index, number, true).value();
    rows.schema = schema({rows.schema->fields[0], rows.schema->fields[1], field("__ivf_part_id", uint32())});
    rows.columns.push_back(make_fixed(uint32(), std::vector<uint32_t>(rows.num_rows, number)));
    codes.push_back(std::move(rows));
  }

  params.precomputed_codes = rows_in_memory(codes[0].schema, codes);
  auto error = [&] { return build_vector_index(rows_of(batch), params, new_folder(), {}).error().message(); };
  EXPECT_EQ(error(), "precomputed_shuffle_buffers requires centroids to be set");
  params.centroids = model.centroids;
  EXPECT_EQ(error(), "precomputed_shuffle_buffers requires codebooks to be set");
  params.codebook = model.quantizer->stored.codebook;
  VectorQuery query{.vector = vector_at(batch, 3), .count = 50, .partitions = {0, 2}};
  EXPECT_EQ(search(*build(batch, params), query), search(*index, query));
  codes[1].columns[2] = make_fixed(uint32(), std::vector<uint32_t>(codes[1].num_rows, 5));
  params.precomputed_codes = rows_in_memory(codes[0].schema, codes);
  EXPECT_EQ(error(), "a precomputed code belongs to partition 5 of 5");
}

TEST(VectorIndex, LooksOnlyAtWhatIsAsked) {
  auto batch = heaps(float32(), kRows, 1);
  auto index = build(batch, {.codes = Codes::Flat, .partitions = 16});
  auto vector = vector_at(batch, 5);
  auto all = search(*index, {.vector = vector, .count = kRows, .partitions = {0, UINT64_MAX}});
  EXPECT_EQ(all.size(), kRows);
  // Partitions are counted from the nearest, and each row is in one.
  auto near = search(*index, {.vector = vector, .count = kRows, .partitions = {0, 3}});
  auto far = search(*index, {.vector = vector, .count = UINT64_MAX, .partitions = {3, 16}});
  EXPECT_TRUE(near.contains(5));
  EXPECT_EQ(near.size() + far.size(), kRows);
  EXPECT_EQ(common(near, far), 0);
  // A range of distances holds its lower end.
  float lower = all[20], upper = all[30];
  if (lower > upper) std::swap(lower, upper);
  auto between = search(*index, {.vector = vector, .count = kRows, .range = {lower, upper}, .partitions = {0, 16}});
  EXPECT_EQ(between.size(),
            std::ranges::count_if(all, [&](auto& row) { return row.second >= lower && row.second < upper; }));
  // Rows that may not come back leave their place to others.
  std::vector<uint64_t> few = {3, 500, 899};
  auto allowed = std::make_shared<const RowIdTreeMap>(few);
  EXPECT_EQ(search(*index, {.vector = vector, .partitions = {0, 16}}, allowed).size(), 3);
  EXPECT_TRUE(
      search(*index, {.vector = vector, .partitions = {0, 16}}, std::make_shared<const RowIdTreeMap>()).empty());
  EXPECT_TRUE(search(*index, {.vector = vector, .count = 0, .partitions = {0, 16}}).empty());
  EXPECT_FALSE(index->rank(VectorQuery{.vector = vector->slice(0, 3)}, nullptr, {}));
  EXPECT_FALSE(index->rank(TextQuery{}, nullptr, {}));
}

// Equal vectors make a graph in which no way leads to most of them, and some are too far apart for a single.
TEST(VectorIndex, GivesAsManyRowsAsThereAre) {
  constexpr size_t kSame = 600;
  for (float scale : {1.f, 1e25f})
    for (VectorParams params : {VectorParams{.codes = Codes::Flat},
                                {.codes = Codes::Flat, .graph = GraphParams()},
                                {.codes = Codes::Scalar, .graph = GraphParams()}}) {
      std::vector<float> values(kSame * kDimension);
      for (size_t i = 0; i < values.size(); ++i) values[i] = scale * static_cast<float>(i / kDimension % 2 + 1);
      std::vector<uint64_t> ids(kSame);
      std::iota(ids.begin(), ids.end(), 0);
      auto vectors = make_vectors(make_fixed(float32(), values), kDimension).value();
      RecordBatch batch{
          schema({field("vector", vectors->type), row_id_field()}), kSame, {vectors, make_fixed(uint64(), ids)}};
      params.partitions = 1;
      auto index = build(batch, params);
      for (uint64_t count : {10, 400, 600})
        EXPECT_EQ(search(*index, {.vector = vector_at(batch, 0), .count = count}).size(), count)
            << index->info.type << " " << scale;
    }
}

TEST(VectorIndex, MeasuresExactlyBesideVectorsThatAreFarAway) {
  for (float far : {1e7f, 1e25f}) {
    auto batch = heaps(float32(), kRows, 1);
    auto values = batch.columns[0]->children[0]->as<float>();
    std::vector<float> some(values.begin(), values.end());
    std::fill_n(some.begin(), 3 * kDimension, far);
    batch.columns[0] = make_vectors(make_fixed(float32(), some), kDimension).value();
    // Centroids that others learned may be none at all.
    std::vector<float> centroids(some.begin() + 2 * kDimension, some.begin() + 8 * kDimension);
    std::fill_n(centroids.end() - kDimension, kDimension, NAN);
    VectorParams params{.partitions = 6, .sub_vectors = 8};
    params.centroids = make_vectors(make_fixed(float32(), centroids), kDimension).value();
    auto index = build(batch, params);
    auto vector = vector_at(batch, 100);
    auto expected = exact(batch, DistanceType::L2, *vector, 40);
    for (auto [row, distance] : search(*index, {.vector = vector, .count = 10, .partitions = {0, 6}})) {
      ASSERT_TRUE(expected.contains(row)) << distance;
      EXPECT_NEAR(distance, expected[row], 0.2f);
    }
  }
}

// Whatever the number of rows asked for, equally near ones come in the same order.
TEST(VectorIndex, OrdersEquallyNearRowsById) {
  auto batch = heaps(float32(), kRows, 1);
  auto few = batch.columns[0]->children[0]->slice(0, 30 * kDimension);
  std::vector<ArrayPtr> copies(kRows / 30, few);
  batch.columns[0] = make_vectors(concat(copies).value(), kDimension).value();
  std::vector<uint64_t> ids(kRows);
  for (size_t i = 0; i < kRows; ++i) ids[i] = i * 7 % kRows;  // not in the order in which they are compared
  batch.columns[1] = make_fixed(uint64(), ids);
  for (VectorParams params : {VectorParams{.codes = Codes::Flat}, {.sub_vectors = 4}}) {
    params.partitions = 1;
    auto index = build(batch, params);
    auto first = [&](uint64_t count) {
      auto tasks = index->rank(VectorQuery{.vector = vector_at(batch, 3), .count = count}, nullptr, {}).value();
      auto rows = (*tasks->next().value())().value().batch;
      std::vector<std::pair<float, uint64_t>> found;
      for (size_t i = 0; i < rows.num_rows; ++i)
        found.emplace_back(rows.column<float>(1)[i], rows.column<uint64_t>(0)[i]);
      return found;
    };
    auto all = first(kRows);
    EXPECT_EQ(all.size(), kRows);
    EXPECT_TRUE(std::ranges::is_sorted(all));
    for (size_t count : {1, 10, 45}) EXPECT_EQ(first(count), std::vector(all.begin(), all.begin() + count));
  }
}

// A square or the item itself is too large for a float. Beside equal vectors, most centroids begin without any vector.
TEST(VectorIndex, LearnsBesideVectorsThatAreFarAway) {
  for (auto [item, far] : {std::pair(float32(), 1e25), {float64(), 1e39}})
    for (bool copies : {false, true}) {
      auto batch = heaps(float64(), kRows, 1);
      auto values = batch.columns[0]->children[0]->as<double>();
      std::vector<double> some(values.begin(), values.end());
      if (copies) std::ranges::fill(some, 1);
      some[7 * kDimension] = far;
      batch.columns[0] = make_vectors(cast(make_fixed(float64(), some), item).value(), kDimension).value();
      batch.schema = schema({field("vector", batch.columns[0]->type), row_id_field()});
      auto index = build(batch, {.partitions = 4, .sub_vectors = 4});
      auto vector = vector_at(batch, 100);
      auto all = search(*index, {.vector = vector, .count = kRows, .partitions = {0, 4}});
      EXPECT_EQ(all.size(), kRows);
      EXPECT_EQ(all[7], INFINITY);
      auto near = search(*index, {.vector = vector, .count = 20, .partitions = {0, 4}});
      EXPECT_TRUE(copies || common(near, exact(batch, DistanceType::L2, *vector, 20)) > 10);
    }
}

// Of vectors that take 32 MB each, no machine has room for the usual sample.
TEST(VectorIndex, LearnsFromFewerVectorsIfTheyAreLarge) {
  auto sample_size = [](int32_t dimension) {
    uint64_t asked = 0;
    auto vectors = field("vector", fixed_size_list(item_field(float32()), dimension));
    IndexedRows rows{10'000'000, rows_in_memory(schema({vectors, row_id_field()}), {}),
                     [&](uint64_t count) -> Result<ArrayPtr> {
                       asked = count;
                       return fail(kInternal, "");
                     }};
    EXPECT_FALSE(build_vector_index(rows, VectorParams{.partitions = 1000, .sub_vectors = 8}, new_folder(), {}));
    return asked;
  };
  EXPECT_EQ(sample_size(8), 256'000);
  EXPECT_EQ(sample_size(8'000'000), 40'000);
}

// Vectors of zeros, which pad short lists, teach nothing.
TEST(VectorIndex, LearnsFromFewRowsOfManyVectors) {
  for (size_t padding : {0, 90}) {
    auto vectors = heaps(float32(), 60'000, 1).columns[0];
    std::vector<float> items;
    for (float item : vectors->children[0]->as<float>())
      items.push_back(items.size() / kDimension % 100 < padding ? 0 : item);
    vectors = make_vectors(make_fixed(float32(), std::move(items)), kDimension).value();
    std::vector<int32_t> offsets;
    for (int32_t row = 0; row <= 600; ++row) offsets.push_back(row * 100);
    auto lists = make_list(list(item_field(vectors->type)), 600, Buffer::adopt(std::move(offsets)), vectors);
    auto ids = heaps(float32(), 600, 1).columns[1];
    auto rows = rows_of({schema({field("vector", lists->type), row_id_field()}), 600, {lists, ids}});
    uint64_t most = 0;
    rows.sample = [&, sample = rows.sample](uint64_t count) {
      most = std::max(most, count);
      return sample(count);
    };
    VectorParams params{.distance = DistanceType::Cosine, .codes = Codes::Flat, .partitions = 20};
    ASSERT_TRUE(build_vector_index(rows, params, new_folder(), {}));
    EXPECT_EQ(most, padding ? 513 : 128);  // 256 vectors for each partition
  }
}

TEST(VectorIndex, PutsRowsWhereItIsTold) {
  auto batch = heaps(float32(), kRows, 1);
  auto folder = new_folder();
  build(batch, {.codes = Codes::Flat, .partitions = 3}, folder);
  auto precomputed_partitions = std::make_shared<std::unordered_map<uint64_t, uint32_t>>();
  for (uint32_t row = 0; row < kRows; row += 2) (*precomputed_partitions)[row] = row % 3;
  VectorParams params{.codes = Codes::Flat, .partitions = 3, .precomputed_partitions = precomputed_partitions};
  EXPECT_EQ(build_vector_index(rows_of(batch), params, new_folder(), {}).error().message(),
            "precomputed_partitions_file requires centroids to be set");
  params.centroids = VectorFiles::open(folder).value().model.centroids;
  auto told = new_folder();
  build(batch, params, told);
  auto files = VectorFiles::open(told).value();
  EXPECT_EQ(files.num_rows(), kRows / 2);
  for (uint32_t i = 0; i < 3; ++i) {
    auto stored = files.read(i).value();
    for (uint64_t row : stored.row_ids.as<uint64_t>()) EXPECT_EQ(row % 6, i % 2 ? i + 3 : i);
  }
  (*precomputed_partitions)[4] = 3;
  EXPECT_FALSE(build_vector_index(rows_of(batch), params, new_folder(), {}));
}

TEST(VectorIndex, LeavesOutVectorsThatCannotBeCompared) {
  auto good = heaps(float32(), 300, 3);
  auto bad = parse_batch(good.schema,
                         R"([{"vector": [0, 0, 0, 0, 0, 0, 0, 0], "_rowid": 300}, {"vector": null, "_rowid": 301}])")
                 .value();
  std::vector<float> infinite(kDimension, INFINITY);
  RecordBatch worse{good.schema,
                    1,
                    {make_vectors(make_fixed(float32(), infinite), kDimension).value(),
                     make_fixed(uint64(), std::vector<uint64_t>{302})}};
  auto all = concat(good.schema, std::vector{good, bad, worse}).value();
  for (auto distance : {DistanceType::L2, DistanceType::Cosine}) {
    auto index = build(all, {.distance = distance, .codes = Codes::Flat, .partitions = 4});
    auto found = search(*index, {.vector = vector_at(all, 0), .count = 400, .partitions = {0, 4}});
    EXPECT_EQ(found.size(), distance == DistanceType::L2 ? 301 : 300);
    EXPECT_FALSE(found.contains(301) || found.contains(302));
  }
}

TEST(VectorIndex, IsWrittenAsOthersReadIt) {
  auto batch = heaps(float32(), kRows, 1);
  auto folder = new_folder();
  build(batch, {.partitions = 4, .sub_vectors = 4}, folder);
  auto index = folder.open("index.idx").value(), codes = folder.open("auxiliary.idx").value();
  auto texts = index.metadata()->schema.metadata;
  EXPECT_EQ(texts["tamber:index"], R"({"type":"IVF_PQ","distance_type":"l2"})");
  EXPECT_EQ(texts["tamber:ivf"], "1");
  EXPECT_EQ(texts["tamber:flat"], R"(["","","",""])");
  EXPECT_EQ(index.num_rows(), 0);
  EXPECT_EQ(index.metadata()->schema.to_arrow()->display(),
            schema({field("__flat_marker", uint64(), false)}, texts)->display());
  texts = codes.metadata()->schema.metadata;
  EXPECT_EQ(texts["distance_type"], "l2");
  EXPECT_EQ(texts["tamber:ivf"], "1");
  EXPECT_EQ(
      texts["storage_metadata"],
      R"(["{\"codebook_position\":2,\"nbits\":8,\"num_sub_vectors\":4,\"dimension\":8,\"codebook_tensor\":[],\"transposed\":true}"])");
  EXPECT_EQ(codes.num_rows(), kRows);
  ASSERT_EQ(codes.metadata()->schema.fields.size(), 2);
  EXPECT_EQ(codes.metadata()->schema.fields[0].name, "_rowid");
  EXPECT_EQ(codes.metadata()->schema.fields[1].logical_type(), "fixed_size_list:uint8:4");
  // read_partition() returns rows as they were encoded.
  IndexPtr opened = open_vector_index(folder).value();
  RecordBatch rows = read_partition(*opened, 1, true).value();
  StoredPartition second = VectorFiles::open(folder).value().read(1).value();
  EXPECT_TRUE(std::ranges::equal(rows.column<uint64_t>(0), second.row_ids.as<uint64_t>()));
  EXPECT_TRUE(std::ranges::equal(rows.columns[1]->children[0]->as<uint8_t>(), second.codes.as<uint8_t>()));
  EXPECT_EQ(read_partition(*opened, 1, false).value().schema->fields.size(), 1);
  EXPECT_FALSE(read_partition(*opened, 4, false));
  // Codes are stored transposed: byte 0 of all vectors, then byte 1 …
  auto files = VectorFiles::open(folder).value();
  auto partition = files.read(0).value();
  auto file = codes.read_all(RowSelection::to(partition.size()), FileProjection::whole(*codes.metadata())).value();
  auto bytes = file.columns[1]->children[0]->as<uint8_t>();
  for (size_t row = 0; row < partition.size(); ++row)
    for (size_t i = 0; i < 4; ++i) ASSERT_EQ(bytes[i * partition.size() + row], partition.codes.data()[row * 4 + i]);
}

TEST(VectorIndex, WritesOlderGraphsAsOthersReadThem) {
  auto folder = new_folder();
  build(heaps(float32(), kRows, 1), {.graph = GraphParams(), .partitions = 2, .sub_vectors = 4, .older_files = true},
        folder);
  for (std::string name : {"index.idx", "auxiliary.idx"}) {
    auto file = folder.open(name).value();
    EXPECT_EQ(file.metadata()->version, FileVersion::Legacy);
    auto texts = file.metadata()->schema.metadata;
    if (name == "index.idx") {
      EXPECT_EQ(texts["tamber:index"], R"({"type":"IVF_HNSW_PQ","distance_type":"l2"})");
      EXPECT_TRUE(texts["tamber:ivf:partition"].starts_with(
          R"([{"entry_point":0,"params":{"max_level":7,"m":20,"ef_construction":150,"prefetch_distance":2},"level_o)"));
    } else {
      EXPECT_EQ(texts["tamber:index"], R"({"type":"PQ","distance_type":"l2"})");
      EXPECT_TRUE(texts["tamber:pq"].ends_with(R"("dimension":8,"codebook_tensor":[],"transposed":false})"));
    }
    // At the recorded position are the length and then the message.
    auto bytes = folder.store->read(folder.path.child(name)).value();
    auto at = std::stoull(texts["tamber:ivf"].substr(std::string_view(R"({"pb_position":)").size()));
    uint32_t size;
    std::memcpy(&size, bytes.data() + at, sizeof size);
    index::Ivf ivf;
    ASSERT_TRUE(ivf.ParseFromArray(bytes.data() + at + sizeof size, static_cast<int>(size)));
    EXPECT_EQ(ivf.lengths(0) + ivf.lengths(1), file.num_rows());
  }
  ArrayPtr links = VectorFiles::open(folder).value().read(0).value().graph->rows.columns[2];  // distances
  auto ends = links->offsets<int32_t>();
  for (size_t row = 0; row < links->length; ++row)
    EXPECT_TRUE(std::ranges::is_sorted(links->children[0]->as<float>().subspan(ends[row], ends[row + 1] - ends[row])));
}

TEST(VectorIndex, IsRewrittenWithRowsThatMovedAndRowsThatCame) {
  auto batch = heaps(float32(), kRows, 1), more = heaps(float32(), 100, 9, row_address(7, 0));
  for (VectorParams params : {VectorParams{.codes = Codes::Flat}, {}, {.older_files = true}}) {
    params.partitions = 8;
    params.sub_vectors = 4;
    auto index = build(batch, params);
    // Every third row is gone, and the others are in a new fragment.
    Compaction compaction{.written = {{5, 600}}};
    for (uint32_t row = 0; row < kRows; ++row)
      if (row % 3) compaction.kept.insert(row);
    auto live = std::make_shared<RowIdTreeMap>();
    live->insert_fragment(5);
    IndexPart part{index, std::make_shared<const RowMoves>(std::vector{compaction}, live)};
    auto added = rows_of(more);
    auto folder = new_folder();
    ASSERT_TRUE(rewrite_vector_index({&part, 1}, &added, folder, {}).value());
    auto rewritten = open_vector_index(folder).value();
    EXPECT_EQ(std::get<VectorParams>(rewritten->info.params).older_files, params.older_files);
    VectorQuery query{.vector = vector_at(batch, 100), .count = UINT64_MAX, .partitions = {0, 8}};
    auto before = search(*index, query), after = search(*rewritten, query);
    EXPECT_EQ(after.size(), 700);
    for (uint32_t row = 0; row < kRows; ++row)
      if (row % 3) {
        EXPECT_EQ(after[row_address(5, row / 3 * 2 + row % 3 - 1)], before[row]);
      }
    query = {.vector = vector_at(more, 50), .count = 3, .partitions = {0, 1}};
    EXPECT_TRUE(search(*rewritten, query).contains(row_address(7, 50)));
    // Codes of one model say nothing to another.
    params.bits = 4;
    IndexPart other{build(more, params), part.moves};
    EXPECT_FALSE(rewrite_vector_index(std::vector{part, other}, nullptr, new_folder(), {}).value());
  }
}

TEST(VectorIndex, MayBeLeftWithoutAnyVector) {
  auto batch = heaps(float32(), kRows, 1);
  for (VectorParams params : {VectorParams{}, {.older_files = true}, {.graph = GraphParams(), .older_files = true}}) {
    params.partitions = 2;
    params.sub_vectors = 4;
    IndexPart part{build(batch, params),
                   std::make_shared<const RowMoves>(std::vector<Compaction>(), std::make_shared<RowIdTreeMap>())};
    auto added = rows_of(heaps(float32(), 0, 1));
    auto folder = new_folder();
    auto rewritten = rewrite_vector_index({&part, 1}, &added, folder, {});
    ASSERT_TRUE(rewritten) << rewritten.error().display();
    EXPECT_TRUE(search(*open_vector_index(folder).value(), {.vector = vector_at(batch, 0)}).empty());
  }
}

TEST(VectorIndex, LinksManyVectorsAtOnce) {
  constexpr size_t kMany = 3000;
  auto batch = heaps(float32(), kMany, 1);
  auto index =
      build(batch, {.codes = Codes::Flat, .graph = GraphParams{.m = 12, .ef_construction = 60}, .partitions = 1});
  size_t right = 0;
  for (size_t row = 0; row < kMany; row += 100) {
    auto vector = vector_at(batch, row);
    right += common(search(*index, {.vector = vector, .ef_search = 60}), exact(batch, DistanceType::L2, *vector, 10));
  }
  EXPECT_GE(right, kMany / 10 * 0.98);
}

// Short vectors are nearer to the centroid than to each other, and copies are nearest to copies: not all links may lead
// there.
TEST(VectorIndex, LinksVectorsOfVeryDifferentLengthsAndCopies) {
  constexpr size_t kMany = 3000;
  std::mt19937 random(5);
  std::normal_distribution<float> normal;
  for (bool copies : {false, true}) {
    auto batch = heaps(float32(), kMany, 1);
    std::vector<float> values(kMany * kDimension);
    for (size_t row = 0; row < kMany; ++row) {
      float length = std::exp(2 * normal(random));
      for (size_t i = row * kDimension; i < (row + 1) * kDimension; ++i)
        values[i] = copies && row >= 600 ? values[i - 600 * kDimension] : length * normal(random);
    }
    batch.columns[0] = make_vectors(make_fixed(float32(), values), kDimension).value();
    auto index =
        build(batch, {.codes = Codes::Flat, .graph = GraphParams{.m = 12, .ef_construction = 60}, .partitions = 1});
    size_t right = 0;
    for (size_t row = 0; row < kMany; row += 30) {
      auto vector = vector_at(batch, row);
      float farthest = 0;
      for (auto [id, distance] : exact(batch, DistanceType::L2, *vector, 10)) farthest = std::max(farthest, distance);
      for (auto [id, distance] : search(*index, {.vector = vector, .ef_search = 30})) right += distance <= farthest;
    }
    EXPECT_GE(right, kMany / 30 * 10 * 0.9) << copies;
  }
}

void follows_with_graphs(bool older_files) {
  constexpr uint32_t kMany = 3000;  // for fewer no graph is asked
  auto batch = heaps(float32(), kMany, 1);
  auto index = build(batch, {.codes = Codes::Scalar,
                             .graph = GraphParams{.m = 8, .ef_construction = 40},
                             .partitions = 1,
                             .older_files = older_files});
  Compaction compaction{.written = {{5, kMany / 2}}};
  for (uint32_t row = 0; row < kMany; row += 2) compaction.kept.insert(row);
  auto live = std::make_shared<RowIdTreeMap>();
  live->insert_fragment(5);
  IndexPart part{index, std::make_shared<const RowMoves>(std::vector{compaction}, live)};
  auto folder = new_folder();
  ASSERT_TRUE(rewrite_vector_index({&part, 1}, nullptr, folder, {}).value());
  auto rewritten = open_vector_index(folder).value();
  EXPECT_EQ(std::get<VectorParams>(rewritten->info.params).graph->m, 8);
  // Other programs return every row in an index, so it must not have deleted ones.
  std::vector<uint64_t> named;
  RecordBatch stored = read_partition(*rewritten, 0, false).value();
  for (uint64_t row : stored.column<uint64_t>(0)) named.push_back(row);
  std::ranges::sort(named);
  ASSERT_EQ(named.size(), kMany / 2);
  EXPECT_EQ(named.front(), row_address(5, 0));
  EXPECT_EQ(named.back(), row_address(5, kMany / 2 - 1));
  for (uint32_t row : {0, 100, 222}) {
    VectorQuery query{.vector = vector_at(batch, row), .count = 5, .partitions = {0, 2}, .ef_search = 40};
    auto found = search(*rewritten, query);
    EXPECT_EQ(found.size(), 5);
    EXPECT_TRUE(found.contains(row_address(5, row / 2)));
    EXPECT_FALSE(found.contains(kNoRow));
  }
  // With other rows the graphs are built anew.
  auto more = heaps(float32(), 100, 9, row_address(7, 0));
  auto added = rows_of(more);
  folder = new_folder();
  ASSERT_TRUE(rewrite_vector_index({&part, 1}, &added, folder, {}).value());
  VectorQuery query{.vector = vector_at(more, 50), .count = 3, .partitions = {0, 2}, .ef_search = 40};
  EXPECT_TRUE(search(*open_vector_index(folder).value(), query).contains(row_address(7, 50)));
}

TEST(VectorIndex, LinksRowsThatAreLeft) { follows_with_graphs(false); }
TEST(VectorIndex, LinksRowsThatAreLeftInOlderFiles) { follows_with_graphs(true); }

TEST(VectorIndex, KeepsGraphsOfRowsThatOnlyMove) {
  auto batch = heaps(float32(), kRows, 1);
  auto before = new_folder(), after = new_folder();
  auto index = build(batch, {.codes = Codes::Scalar, .graph = GraphParams(), .partitions = 2}, before);
  Compaction compaction{.written = {{5, kRows}}};
  for (uint32_t row = 0; row < kRows; ++row) compaction.kept.insert(row);
  auto live = std::make_shared<RowIdTreeMap>();
  live->insert_fragment(5);
  IndexPart part{index, std::make_shared<const RowMoves>(std::vector{compaction}, live)};
  ASSERT_TRUE(rewrite_vector_index({&part, 1}, nullptr, after, {}).value());
  auto links = [](const IndexFolder& folder) {
    return VectorFiles::open(folder).value().read(0).value().graph->rows.columns[1];
  };
  EXPECT_TRUE(equal(*links(before), *links(after)));
}

TEST(VectorIndex, RefusesWhatItCannotBuildBeforeReading) {
  auto error = [](VectorParams params, const TypePtr& item = float32()) {
    auto rows = rows_of(heaps(item, 10, 1));
    rows.sample = [](uint64_t) -> Result<ArrayPtr> {
      ADD_FAILURE() << "read before all was checked";
      return fail(kInternal, "");
    };
    return build_vector_index(rows, params, new_folder(), {}).error().message();
  };
  EXPECT_EQ(error({.partitions = 4'000'000'000}),
            "KMeans: can not train 4000000000 centroids with 10 vectors, choose a smaller K (< 10) instead");
  EXPECT_EQ(error({.partitions = 0}), "num_partitions must be greater than 0");
  EXPECT_EQ(error({.partitions = 2, .sub_vectors = 3}), "num_sub_vectors must divide vector dimension 8, but got 3");
  EXPECT_EQ(error({.distance = DistanceType::Hamming, .partitions = 2}),
            "Unsupported data type Float32 with distance type hamming");
  EXPECT_EQ(error({.codes = Codes::Flat, .partitions = 2}, int8()), "Build Vector Index: invalid data type: Int8");
  EXPECT_EQ(error({.codes = Codes::Flat, .graph = GraphParams(), .partitions = 2}),
            "Build Vector Index: invalid stages: a graph needs quantized vectors");
}

// The same index as the first writers left it: one file, and plain lists of numbers instead of matrices.
std::string first_layout(const VectorFiles& files) {
  index::Index message;
  message.set_name("old");
  auto& index = *message.mutable_vector_index();
  index.set_metric_type(static_cast<int>(files.model.params.distance));
  index.add_stages()->mutable_transform();
  auto& ivf = *index.add_stages()->mutable_ivf();
  auto& words = *index.add_stages()->mutable_pq();
  words.set_num_bits(files.model.params.bits);
  words.set_num_sub_vectors(files.model.params.sub_vectors);
  words.set_dimension(kDimension);
  for (float item : files.model.centroids->children[0]->as<float>()) ivf.add_centroids(item);
  for (float item : files.model.quantizer->stored.codebook->children[0]->as<float>()) words.add_codebook(item);
  std::string bytes;
  auto append = [&](auto number) { bytes.append(reinterpret_cast<const char*>(&number), sizeof number); };
  for (size_t i = 0; i < files.lengths.size(); ++i) {
    ivf.add_offsets(bytes.size());
    ivf.add_lengths(files.lengths[i]);
    auto partition = files.read(i).value();
    bytes.append(partition.codes.text()).append(partition.row_ids.text());
  }
  uint64_t end = bytes.size();
  append(static_cast<uint32_t>(message.ByteSizeLong()));
  bytes += message.SerializeAsString();
  append(end);
  append(uint16_t(0));
  append(uint16_t(1));
  return bytes + "TMBR";
}

TEST(VectorIndex, ReadsTheFirstLayout) {
  auto batch = heaps(float32(), kRows, 1);
  for (auto distance : {DistanceType::L2, DistanceType::Cosine, DistanceType::Dot})
    for (uint32_t bits : {4, 8}) {
      auto folder = new_folder(), older = new_folder();
      auto index = build(batch, {.distance = distance, .partitions = 7, .sub_vectors = 4, .bits = bits}, folder);
      std::string bytes = first_layout(VectorFiles::open(folder).value());
      auto open = [&] {
        older.store->put(older.path.child("index.idx"), Buffer::copy_of(bytes)).value();
        return open_vector_index(older);
      };
      for (size_t row : {0, 333}) {
        VectorQuery query{.vector = vector_at(batch, row), .count = 50, .partitions = {0, 3}};
        EXPECT_EQ(search(*open().value(), query), search(*index, query));
      }
      // Rewritten, it keeps its name.
      auto live = std::make_shared<RowIdTreeMap>();
      live->insert_fragment(0);
      IndexPart part{open().value(), std::make_shared<const RowMoves>(std::vector<Compaction>(), live)};
      auto rewritten = new_folder();
      ASSERT_TRUE(rewrite_vector_index({&part, 1}, nullptr, rewritten, {}).value());
      EXPECT_EQ(VectorFiles::open(rewritten).value().model.label, "\n\003old");
      // A message that is said to begin earlier leaves no room for the last rows, and is none.
      bytes[bytes.size() - 16] ^= 64;
      EXPECT_FALSE(open());
    }
}

// Other writers keep small codebooks in the description, and write records as lists.
TEST(VectorIndex, ReadsDescriptionsOfAllForms) {
  auto batch = heaps(float32(), kRows, 1);
  auto folder = new_folder();
  auto index = build(batch, {.partitions = 3, .sub_vectors = 2, .bits = 4}, folder);
  auto file = folder.open("auxiliary.idx").value();
  auto metadata = file.metadata()->schema.metadata;
  auto rows = file.read_all({}, FileProjection::whole(*file.metadata())).value();
  Buffer ivf = file.global_buffer(1).value(), words = file.global_buffer(2).value();
  auto open_with = [&](const std::string& description) {
    ASSERT_TRUE(folder.store->remove(folder.path.child("auxiliary.idx")));
    auto writer = folder.create("auxiliary.idx", *rows.schema).value();
    for (auto& [key, value] : metadata) writer.add_schema_metadata(key, value);
    writer.add_schema_metadata("storage_metadata", "[\"{}\", \"" + description + "\"]");
    ASSERT_TRUE(writer.write(rows) && writer.add_global_buffer(ivf) && writer.add_global_buffer(words));
    ASSERT_TRUE(writer.finish());
  };
  std::string bytes = fmt::format("[{}]", fmt::join(words.bytes(), ","));
  VectorQuery query{.vector = vector_at(batch, 5), .count = 40, .partitions = {0, 3}};
  for (const std::string& description : {"[0,4,2,8," + bytes + ",true]", std::string("[2,4,2,8,[],true]")}) {
    open_with(description);
    EXPECT_EQ(search(*open_vector_index(folder).value(), query), search(*index, query));
  }
  // Missing members and wrong types are errors.
  for (const char* description : {"[2,4,2,8,[]]", "[2,4,2,8,[],1]", "[0,4,2,8,[],true]", "7"}) {
    open_with(description);
    EXPECT_FALSE(open_vector_index(folder)) << description;
  }
}

TEST(VectorIndex, RefusesDamagedFiles) {
  auto folder = new_folder();
  EXPECT_FALSE(open_vector_index(folder));
  build(heaps(float32(), kRows, 1), {.partitions = 4, .sub_vectors = 4}, folder);
  // The rows of another index under this one's description.
  auto other = new_folder();
  build(heaps(float32(), kRows, 1), {.codes = Codes::Flat, .partitions = 4}, other);
  auto codes = other.store->read(other.path.child("auxiliary.idx")).value();
  ASSERT_TRUE(folder.store->remove(folder.path.child("auxiliary.idx")));
  ASSERT_TRUE(folder.store->put(folder.path.child("auxiliary.idx"), codes));
  EXPECT_FALSE(open_vector_index(folder));
}

}  // namespace
}  // namespace tamber
