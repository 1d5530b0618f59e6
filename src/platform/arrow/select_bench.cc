// Choosing half of the rows, beside memcpy of the bytes that come out.
#include <benchmark/benchmark.h>

#include <random>

#include "platform/arrow/compute.h"

namespace tamber::platform {
namespace {

constexpr size_t kRows = 1 << 25;  // more than the caches hold

ArrayPtr column(size_t width) {
  MutableBuffer bytes;
  bytes.pad(kRows * width, 7);
  // Indexed by the binary logarithm of the width: 8 bytes give index 3, int64. The width must be a
  // power of two up to 16.
  TypePtr types[] = {int8(), int16(), int32(), int64(), decimal128(38, 0)};
  return make_fixed(types[std::countr_zero(width)], kRows, std::move(bytes).freeze());
}

// Built once with a fixed seed and in ascending order, so all benchmarks here work with the same
// number of rows and BM_Filter and BM_Take choose the same ones.
const std::vector<uint32_t>& half_of_rows() {
  static const auto rows = [] {
    std::vector<uint32_t> chosen;
    std::mt19937 random(1);
    for (uint32_t i = 0; i < kRows; ++i)
      if (random() % 2) chosen.push_back(i);
    return chosen;
  }();
  return rows;
}

// `bytes` is the output of one iteration, which makes the rates of all four benchmarks comparable.
void count_bytes(benchmark::State& state, size_t bytes) {
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * bytes));
}

void BM_Memcpy(benchmark::State& state) {
  size_t size = half_of_rows().size() * state.range(0);
  auto from = column(state.range(0));
  for (auto _ : state) {
    // Allocated within the loop, since the other operations also create their output each time.
    MutableBuffer to(size);
    std::memcpy(to.data(), from->values.data(), size);
    benchmark::DoNotOptimize(to.data());
  }
  count_bytes(state, size);
}

void BM_Filter(benchmark::State& state) {
  auto values = column(state.range(0));
  BitmapBuilder mask(kRows);
  for (size_t i = 0, at = 0; i < kRows; ++i) {
    // `at` points to the next chosen row and moves on only when `i` reaches it, which turns the
    // sorted positions into a mask.
    bool keep = at < half_of_rows().size() && half_of_rows()[at] == i;
    at += keep;
    mask.append(keep);
  }
  Bitmap keep = std::move(mask).finish();
  for (auto _ : state) benchmark::DoNotOptimize(filter(*values, keep));
  count_bytes(state, half_of_rows().size() * state.range(0));
}

void BM_Take(benchmark::State& state) {
  auto values = column(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(take(*values, half_of_rows()));
  count_bytes(state, half_of_rows().size() * state.range(0));
}

void BM_Concat(benchmark::State& state) {
  // Cut to the number of chosen rows, so as many bytes come out as in the other benchmarks.
  auto values = column(state.range(0))->slice(0, half_of_rows().size());
  std::vector<ArrayPtr> parts;
  for (size_t at = 0; at < values->length; at += 8192)
    parts.push_back(values->slice(at, std::min<size_t>(8192, values->length - at)));
  for (auto _ : state) benchmark::DoNotOptimize(concat(parts));
  count_bytes(state, half_of_rows().size() * state.range(0));
}

// The arguments are value widths in bytes.
BENCHMARK(BM_Memcpy)->Arg(1)->Arg(2)->Arg(4)->Arg(8)->Arg(16);
BENCHMARK(BM_Filter)->Arg(1)->Arg(2)->Arg(4)->Arg(8)->Arg(16);
BENCHMARK(BM_Take)->Arg(1)->Arg(2)->Arg(4)->Arg(8)->Arg(16);
BENCHMARK(BM_Concat)->Arg(1)->Arg(2)->Arg(4)->Arg(8)->Arg(16);

}  // namespace
}  // namespace tamber::platform
