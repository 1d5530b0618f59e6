// Sorting 4,000,000 rows by columns of several kinds, beside std::sort of plain numbers on one core.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"

namespace tamber::platform {
namespace {

constexpr size_t kRows = 4'000'000;

void plain_numbers(benchmark::State& state) {
  std::mt19937_64 random(1);
  std::vector<std::pair<uint64_t, uint32_t>> rows(kRows);
  // Pairs compare the number and then the position, so ties are broken as in sort_rows.
  for (uint32_t i = 0; i < kRows; ++i) rows[i] = {random(), i};
  for (auto _ : state) {
    // The copy is timed too, as each round needs unsorted rows.
    auto copy = rows;
    std::ranges::sort(copy);
    benchmark::DoNotOptimize(copy.data());
  }
}

void sort_column(benchmark::State& state, const ArrayPtr& column) {
  RecordBatch batch{schema({field("key", column->type)}), kRows, {column}};
  SortKey key{0};
  for (auto _ : state) benchmark::DoNotOptimize(sort_rows(batch, {&key, 1}));
}

// The argument n makes about one row in n null. 0 means none, and is tested first to avoid a
// remainder by zero.
void numbers(benchmark::State& state) {
  std::mt19937_64 random(1);
  FixedBuilder<int64_t> values(int64());
  for (size_t i = 0; i < kRows; ++i)
    if (state.range(0) && random() % state.range(0) == 0)
      values.append_null();
    else
      values.append(static_cast<int64_t>(random()));
  sort_column(state, std::move(values).finish());
}

// After the shared "customer/" come up to nine digits, more than an exact prefix can hold, so this
// measures the path with a full comparison on ties.
void texts(benchmark::State& state) {
  std::mt19937_64 random(1);
  BytesBuilder<int32_t> values(utf8());
  for (size_t i = 0; i < kRows; ++i)
    if (!values.append("customer/" + std::to_string(random() % 1'000'000'000))) return state.SkipWithError("too long");
  sort_column(state, std::move(values).finish());
}

BENCHMARK(plain_numbers)->Unit(benchmark::kMillisecond);
// Wall time counts, because the sort may spread over threads whose work the main thread's CPU time
// would miss.
BENCHMARK(numbers)->ArgName("one_null_in")->Arg(0)->Arg(5)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(texts)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber::platform
