// The 10 nearest of 1,000,000 vectors of 128 floats in a table on disk, beside one pass over the same bytes in memory.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>
#include <numeric>
#include <random>

#include "platform/base/bench.h"
#include "platform/runtime/parallel.h"
#include "platform/runtime/task.h"
#include "tamber-linalg/nearest.h"
#include "tamber/read/scan.h"
#include "tamber/write/insert.h"

namespace tamber {
namespace {

constexpr size_t kDimension = 128;
const size_t kRows = scaled(1'000'000);

struct Table {
  Table() {
    auto columns = schema({field("vector", fixed_size_list(item_field(float32()), kDimension)), field("id", int64())});
    std::vector<RecordBatch> batches;
    constexpr size_t kBatch = 10'000;
    std::mt19937 random(1);
    for (size_t at = 0; at < kRows; at += kBatch) {
      std::vector<float> floats(kBatch * kDimension);
      for (float& value : floats) value = static_cast<float>(random()) * 0x1p-32f;
      std::vector<int64_t> ids(kBatch);
      std::iota(ids.begin(), ids.end(), at);
      auto vectors = make_fixed_list(columns->fields[0]->type, kBatch, make_fixed(float32(), std::move(floats)));
      batches.push_back({columns, kBatch, {std::move(vectors), make_fixed(int64(), std::move(ids))}});
    }
    dataset = insert(folder, *stream_of(columns, std::move(batches)), {}).value();
  }
  ~Table() { std::filesystem::remove_all(folder); }

  std::string folder = fmt::format("{}/{}", std::filesystem::temp_directory_path().string(), make_uuid_text());
  std::optional<Dataset> dataset;
};

PlanNodePtr search() {
  static const Table table;
  Schema vectors = table.dataset->schema()->project({"vector"}).value();
  auto key = make_fixed(float32(), std::vector<float>(kDimension, 0.5f));
  auto query = ColumnQuery::make(DistanceType::L2, vectors.fields[0].type(), *key).value();
  ScanOptions scan{.projection = std::make_shared<const Schema>(vectors), .with_row_address = true};
  return top_k_by_distance(add_distances(scan_fragments(*table.dataset, scan), 0, query, 10), 10);
}

// So many searches at the same time.
void search_table(benchmark::State& state) {
  auto plan = search();
  for (auto _ : state) {
    std::vector<Task<>> all;
    for (int i = 0; i < state.range(0); ++i)
      all.emplace_back(jobs(), [&]() -> Result<> {
        TRY(collect(*TRY(plan->execute({}))));
        return {};
      });
    for (auto& one : all) one.wait().value();
  }
  state.SetBytesProcessed(state.iterations() * state.range(0) * kRows * kDimension * 4);
}

void pass_over_memory(benchmark::State& state) {
  std::vector<uint64_t> memory(kRows * kDimension / 2, 1);
  for (auto _ : state)
    parallel_for(memory.size(), 1 << 17, [&](size_t begin, size_t end) -> Result<> {
      uint64_t sums[8] = {};
      for (size_t i = begin; i < end; i += 8)
        for (size_t j = 0; j < 8; ++j) sums[j] += memory[i + j];
      benchmark::DoNotOptimize(sums);
      return {};
    }).value();
  state.SetBytesProcessed(state.iterations() * memory.size() * 8);
}

BENCHMARK(search_table)->Arg(1)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(pass_over_memory)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
