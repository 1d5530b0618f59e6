#include <benchmark/benchmark.h>

#include <random>

#include "tamber-core/deletion_vector.h"

namespace tamber {
namespace {

// One in `spacing` of a million rows.
RoaringBitmap some_rows(uint32_t spacing, uint32_t seed) {
  std::mt19937 random(seed);
  std::vector<uint32_t> rows;
  for (uint32_t row = random() % spacing; row < 1'000'000; row += 1 + random() % (2 * spacing)) rows.push_back(row);
  return RoaringBitmap(rows);
}

void unite(benchmark::State& state) {
  RoaringBitmap a = some_rows(state.range(0), 1), b = some_rows(state.range(0), 2);
  for (auto _ : state) {
    RoaringBitmap both = a;
    both |= b;
    benchmark::DoNotOptimize(both);
  }
}
void intersect(benchmark::State& state) {
  RoaringBitmap a = some_rows(state.range(0), 1), b = some_rows(state.range(0), 2);
  for (auto _ : state) {
    RoaringBitmap both = a;
    both &= b;
    benchmark::DoNotOptimize(both);
  }
}
void contain(benchmark::State& state) {
  RoaringBitmap a = some_rows(state.range(0), 1);
  uint32_t row = 0;
  for (auto _ : state) benchmark::DoNotOptimize(a.contains(row = (row + 7919) % 1'000'000));
}
void locate_live_rows(benchmark::State& state) {
  DeletionVector deletions(some_rows(state.range(0), 1), DeletionVector::Form::Bitmap);
  for (auto _ : state) {
    LiveRowLocator locator(&deletions);
    for (uint32_t position = 0; position < 10'000; ++position) benchmark::DoNotOptimize(locator.locate(position));
  }
}
BENCHMARK(unite)->Arg(3)->Arg(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(intersect)->Arg(3)->Arg(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(contain)->Arg(3)->Arg(1000);
BENCHMARK(locate_live_rows)->Arg(3)->Arg(1000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tamber
