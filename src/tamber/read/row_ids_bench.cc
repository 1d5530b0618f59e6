// What stable row ids cost: reading 10,000,000 rows with their ids, with their addresses and without both, and finding
// 10,000 of them by id and by address.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>
#include <numeric>
#include <random>

#include "platform/arrow/compute.h"
#include "platform/base/bench.h"
#include "tamber-core/projection.h"
#include "tamber/read/scanner.h"
#include "tamber/write/insert.h"

namespace tamber {
namespace {

const uint64_t kRows = scaled(10'000'000), kFound = scaled(10'000);

const Dataset& table() {
  struct Table {
    Table() {
      auto columns = schema({field("n", int64()), field("text", utf8())});
      std::vector<RecordBatch> batches;
      constexpr size_t kBatch = 100'000;
      for (size_t at = 0; at < kRows; at += kBatch) {
        std::vector<int64_t> numbers(kBatch);
        std::iota(numbers.begin(), numbers.end(), at);
        auto number = make_fixed(int64(), std::move(numbers));
        auto text = cast(number, utf8()).value();
        batches.push_back({columns, kBatch, {std::move(number), std::move(text)}});
      }
      dataset = insert(folder, *stream_of(columns, std::move(batches)), {.stable_row_ids = true}).value();
    }
    ~Table() { std::filesystem::remove_all(folder); }

    std::string folder = fmt::format("{}/{}", std::filesystem::temp_directory_path().string(), make_uuid_text());
    std::optional<Dataset> dataset;
  };
  static const Table table;
  return *table.dataset;
}

uint64_t read_all(const Scanner& scanner) {
  auto stream = scanner.stream().value();
  uint64_t rows = 0;
  while (auto batch = stream->next().value()) rows += batch->num_rows;
  return rows;
}

void scan(benchmark::State& state, bool ids, bool addresses) {
  Scanner scanner{.dataset = table(), .with_row_id = ids, .with_row_address = addresses};
  for (auto _ : state) benchmark::DoNotOptimize(read_all(scanner));
  state.SetItemsProcessed(state.iterations() * kRows);
}

void find(benchmark::State& state, std::string_view name) {
  std::mt19937 random(1);
  Expression condition{.kind = Expression::Kind::In, .args = {column(std::string(name))}};
  for (uint64_t i = 0; i < kFound; ++i) {
    uint64_t row = random() % kRows;
    if (name == kRowAddress) row = row_address(static_cast<uint32_t>(row >> 20), row & 0xfffff);
    condition.args.push_back(literal(make_fixed(uint64(), std::vector{row})));
  }
  Scanner scanner{.dataset = table(), .filter = std::make_shared<const Expression>(std::move(condition))};
  for (auto _ : state) benchmark::DoNotOptimize(read_all(scanner));
  state.SetItemsProcessed(state.iterations() * kFound);
}

BENCHMARK_CAPTURE(scan, alone, false, false)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(scan, with_addresses, false, true)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(scan, with_ids, true, false)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(find, by_address, kRowAddress)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(find, by_id, kRowId)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
