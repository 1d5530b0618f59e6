// Vector indexes beside the best libraries, with the same 200,000 vectors and parameters: the time to build, and
// searches by one thread and by eight. `recall` is the share of the 10 nearest that are found. With many more vectors,
// faiss takes minutes.
//
// IVF_PQ beside faiss: 200 partitions, 8 sub-vectors of 8 bits, 20 probes.
// HNSW beside hnswlib: 20 links, ef_construction 150 and ef_search 50.
#include <benchmark/benchmark.h>
#include <faiss/IndexFlat.h>
#include <faiss/IndexIVFPQ.h>
#include <hnswlib/hnswlib.h>
#include <omp.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <ranges>
#include <set>

#include "platform/arrow/list.h"
#include "platform/base/bench.h"
#include "platform/engine/batches.h"
#include "platform/runtime/parallel.h"
#include "platform/runtime/pool.h"
#include "tamber-core/projection.h"
#include "tamber-index/vector/flat.h"
#include "tamber-index/vector/hnsw/graph.h"
#include "tamber-index/vector/ivf.h"
#include "tamber-index/vector/scalar.h"
#include "tamber-linalg/distance.h"

namespace tamber {
namespace {

constexpr size_t kDimension = 128, kClusters = 2000, kQueries = 400, kNearest = 10, kProbes = 20, kEfSearch = 50;
const size_t kRows = scaled(200'000), kPartitions = kRows / 1000;

// Clusters of different width: some vectors have many near neighbours, some few.
std::vector<float> clustered_vectors(size_t count, uint32_t seed) {
  std::vector<float> centers(kClusters * kDimension), values(count * kDimension);
  std::mt19937 random(1);
  std::normal_distribution<float> normal;
  for (float& value : centers) value = normal(random);
  parallel_for(count, 10'000, [&](size_t begin, size_t end) -> Result<> {
    std::mt19937 random(seed + static_cast<uint32_t>(begin));
    std::normal_distribution<float> normal;
    for (size_t row = begin; row < end; ++row) {
      size_t cluster = random() % kClusters;
      float width = 0.2f + static_cast<float>(cluster % 10) / 20;
      for (size_t i = 0; i < kDimension; ++i)
        // Later items vary less: real vectors have such directions, too.
        values[row * kDimension + i] =
            centers[cluster * kDimension + i] + width * normal(random) * (i % 16 < 4 ? 2.f : 0.3f);
    }
    return {};
  }).value();
  return values;
}

const std::vector<float>& vectors() {
  static const auto made = clustered_vectors(kRows, 7);
  return made;
}
const std::vector<float>& queries() {
  static const auto made = clustered_vectors(kQueries, 1'000'000'007);
  return made;
}

// Positions of the nearest rows, for each query.
const std::vector<uint64_t>& expected() {
  static const auto made = [] {
    std::vector<uint64_t> nearest(kQueries * kNearest);
    parallel_for(kQueries, 10, [&](size_t begin, size_t end) -> Result<> {
      constexpr size_t kBlock = 1000;
      std::vector<QueryVector> asked;
      for (size_t query = begin; query < end; ++query) {
        auto items = make_fixed(float32(), kDimension, Buffer(nullptr, &queries()[query * kDimension], kDimension * 4));
        asked.push_back(TRY(QueryVector::make(DistanceType::L2, *items)));
      }
      std::vector<std::set<std::pair<float, uint64_t>>> found(asked.size());
      float distances[kBlock];
      for (size_t row = 0; row < kRows; row += kBlock)
        for (size_t query = 0; query < asked.size(); ++query) {
          asked[query].distances(&vectors()[row * kDimension], kBlock, distances);
          for (size_t i = 0; i < kBlock; ++i) {
            if (found[query].size() == kNearest && distances[i] >= found[query].rbegin()->first) continue;
            found[query].emplace(distances[i], row + i);
            if (found[query].size() > kNearest) found[query].erase(std::prev(found[query].end()));
          }
        }
      for (size_t query = begin; query < end; ++query)
        std::ranges::copy(found[query - begin] | std::views::values, nearest.begin() + query * kNearest);
      return {};
    }).value();
    return nearest;
  }();
  return made;
}

// Asks one query after the other and counts what is found.
void run(benchmark::State& state, const auto& search) {
  const auto& nearest = expected();
  size_t at = state.thread_index() * 100, asked = 0, right = 0;
  for (auto _ : state) {
    size_t query = at++ % kQueries;
    auto rows = search(queries().data() + query * kDimension);
    auto begin = nearest.begin() + query * kNearest;
    ++asked;
    for (auto row : rows) right += std::count(begin, begin + kNearest, static_cast<uint64_t>(row));
  }
  state.counters["recall"] =
      benchmark::Counter(static_cast<double>(right) / asked / kNearest, benchmark::Counter::kAvgThreads);
  state.SetItemsProcessed(state.iterations());
}

// -- Tamber -----------------------------------------------------------------------------------------------------------

const IndexFolder& folder() {
  static const auto* made = new IndexFolder{ObjectStore::memory(), StorePath::parse("index").value(), Cache(1 << 30)};
  return *made;
}

void build_ours() {
  auto items = make_fixed(float32(), kRows * kDimension, Buffer(nullptr, vectors().data(), kRows * kDimension * 4));
  auto column = make_vectors(items, kDimension).value();
  std::vector<uint64_t> ids(kRows);
  std::iota(ids.begin(), ids.end(), 0);
  RecordBatch all{schema({field("vector", column->type), row_id_field()}), kRows, {column, make_fixed(uint64(), ids)}};
  std::vector<RecordBatch> batches;
  for (size_t at = 0; at < kRows; at += 8192) batches.push_back(all.slice(at, std::min<size_t>(8192, kRows - at)));
  auto sample = [&](uint64_t count) -> Result<ArrayPtr> {
    std::vector<uint32_t> rows(count);
    for (size_t i = 0; i < count; ++i) rows[i] = static_cast<uint32_t>(i * kRows / count);
    return take(*column, rows);
  };
  VectorParams params{.partitions = static_cast<uint32_t>(kPartitions), .sub_vectors = 8};
  build_vector_index({kRows, rows_in_memory(all.schema, batches), sample}, params, folder(), {}).value();
}

void BM_Tamber_Build(benchmark::State& state) {
  for (auto _ : state) build_ours();
}

void BM_Tamber_Search(benchmark::State& state) {
  static const IndexPtr index = open_vector_index(folder()).value();
  run(state, [&](const float* vector) {
    auto items = make_fixed(float32(), kDimension, Buffer(nullptr, vector, kDimension * 4));
    auto tasks = index->rank(VectorQuery{.vector = items, .partitions = {0, kProbes}}, nullptr, {}).value();
    std::vector<std::pair<float, uint64_t>> found;
    while (auto work = tasks->next().value()) {
      auto batch = (*work)().value().batch;
      for (size_t i = 0; i < batch.num_rows; ++i)
        found.emplace_back(batch.column<float>(1)[i], batch.column<uint64_t>(0)[i]);
    }
    std::ranges::sort(found);
    std::vector<uint64_t> rows;
    for (auto [distance, row] : std::span(found).first(std::min(kNearest, found.size()))) rows.push_back(row);
    return rows;
  });
}

// -- faiss ------------------------------------------------------------------------------------------------------------

faiss::IndexFlatL2 centroids(kDimension);
std::unique_ptr<faiss::IndexIVFPQ> peer;

void BM_Faiss_Build(benchmark::State& state) {
  omp_set_num_threads(static_cast<int>(compute_width()));
  for (auto _ : state) {
    peer = std::make_unique<faiss::IndexIVFPQ>(&centroids, kDimension, kPartitions, 8, 8);
    peer->train(kRows, vectors().data());
    peer->add(kRows, vectors().data());
  }
  peer->nprobe = kProbes;
}

void BM_Faiss_Search(benchmark::State& state) {
  omp_set_num_threads(1);
  run(state, [&](const float* vector) {
    std::vector<faiss::Index::idx_t> rows(kNearest);
    float distances[kNearest];
    peer->search(1, vector, kNearest, distances, rows.data());
    return rows;
  });
}

// -- Graphs -----------------------------------------------------------------------------------------------------------

struct Linked {
  QuantizerPtr quantizer;
  Codes codes;
  std::optional<Graph> graph;
};
Linked whole, stepped;

void link(benchmark::State& state, Linked& to, const QuantizerPtr& quantizer) {
  auto items = make_fixed(float32(), kRows * kDimension, Buffer(nullptr, vectors().data(), kRows * kDimension * 4));
  for (auto _ : state) {
    MutableBuffer codes(kRows * quantizer->code_bytes());
    quantizer->encode({kRows, *items, vectors().data(), nullptr}, codes.data());
    to = {quantizer, quantizer->open(0, kRows, std::move(codes).freeze()), {}};
    to.graph = Graph::open(build_graph(*quantizer, to.codes, GraphParams()).value(), kRows).value();
  }
}

void BM_Tamber_Link(benchmark::State& state) {
  link(state, whole, flat_quantizer(DistanceType::L2, float32(), kDimension).value());
}
void BM_Tamber_LinkBytes(benchmark::State& state) {
  auto bounds = find_bounds(*make_fixed(float32(), vectors()), kDimension, DistanceType::L2).value();
  link(state, stepped, scalar_quantizer(DistanceType::L2, float32(), kDimension, bounds).value());
}

void walk(benchmark::State& state, const Linked& linked) {
  run(state, [&](const float* vector) {
    auto items = make_fixed(float32(), kDimension, Buffer(nullptr, vector, kDimension * 4));
    auto found = linked.graph->search(*linked.quantizer->scorer(*items).value(), linked.codes, kEfSearch, nullptr);
    std::vector<uint64_t> rows;
    for (const ScoredVector& near : std::span(found).first(kNearest)) rows.push_back(near.position);
    return rows;
  });
}
void BM_Tamber_Walk(benchmark::State& state) { walk(state, whole); }
void BM_Tamber_WalkBytes(benchmark::State& state) { walk(state, stepped); }

hnswlib::L2Space space(kDimension);
std::unique_ptr<hnswlib::HierarchicalNSW<float>> graph_peer;

void BM_Hnswlib_Link(benchmark::State& state) {
  for (auto _ : state) {
    graph_peer = std::make_unique<hnswlib::HierarchicalNSW<float>>(&space, kRows, 20, 150);
    graph_peer->addPoint(vectors().data(), 0);
    parallel_for(kRows - 1, 256, [&](size_t begin, size_t end) -> Result<> {
      for (size_t i = begin; i < end; ++i) graph_peer->addPoint(&vectors()[(i + 1) * kDimension], i + 1);
      return {};
    }).value();
    graph_peer->setEf(kEfSearch);
  }
}

void BM_Hnswlib_Walk(benchmark::State& state) {
  run(state, [&](const float* vector) {
    std::vector<uint64_t> rows;
    for (auto found = graph_peer->searchKnn(vector, kNearest); !found.empty(); found.pop())
      rows.push_back(found.top().second);
    return rows;
  });
}

BENCHMARK(BM_Tamber_Build)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);
BENCHMARK(BM_Faiss_Build)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);
BENCHMARK(BM_Tamber_Search)->Threads(1)->Threads(8)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Faiss_Search)->Threads(1)->Threads(8)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Tamber_Link)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);
BENCHMARK(BM_Tamber_LinkBytes)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);
BENCHMARK(BM_Hnswlib_Link)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);
BENCHMARK(BM_Tamber_Walk)->Threads(1)->Threads(8)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Tamber_WalkBytes)->Threads(1)->Threads(8)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Hnswlib_Walk)->Threads(1)->Threads(8)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tamber
