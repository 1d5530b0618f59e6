// One core reads the chunks of a column one after the other into an array, beside a copy of that array.
#include <benchmark/benchmark.h>

#include <random>

#include "platform/arrow/builder.h"
#include "tamber-encoding/compress/values.h"

namespace tamber {
namespace {

constexpr size_t kRows = 1 << 18;

ArrayPtr small_numbers() {
  std::vector<int32_t> values(kRows);
  // 7919 shares no factor with 1000, so each 1000 rows take on all values from 0 to 999 in a
  // scattered order: 0, 919, 838 and so on.
  for (size_t i = 0; i < kRows; ++i) values[i] = static_cast<int32_t>(i * 7919 % 1000);
  return make_fixed(int32(), std::move(values));
}
ArrayPtr floats() {
  std::vector<float> values(kRows);
  for (size_t i = 0; i < kRows; ++i) values[i] = -0.1f * i;
  return make_fixed(float32(), std::move(values));
}
// Above the size from which texts get a symbol table, or below it.
ArrayPtr texts(size_t rows) {
  // A fixed seed gives the same texts in every run.
  std::mt19937 random(1);
  BytesBuilder<int32_t> builder(utf8());
  for (size_t i = 0; i < rows; ++i)
    (void)builder.append("order " + std::to_string(random() % 5000) + " was sent to customer " + std::to_string(i));
  return std::move(builder).finish();
}

void BM_ReadChunks(benchmark::State& state, const ArrayPtr& values) {
  // Compressing and opening stay outside of the timed loop.
  ChunkedValues chunked = compress_chunks(*values, {}).value();
  auto reader = ValueReader::open(chunked.description, values->type).value();
  for (auto _ : state) {
    ValueBuilder builder(values->type);
    std::span<const uint8_t> bytes = chunked.buffers[0].bytes();
    for (size_t i = 0; i < chunked.counts.size(); ++i) {
      // Sizes are indexed by chunk alone, which holds for schemes with a single buffer.
      std::span part = bytes.first(chunked.sizes[i]);
      if (!reader->read_chunk({&part, 1}, chunked.counts[i], {0, chunked.counts[i]}, builder))
        return state.SkipWithError("damaged");
      bytes = bytes.subspan(part.size());
    }
    benchmark::DoNotOptimize(std::move(builder).finish());
  }
  // Counts the bytes of the array and not the stored ones, as BM_Copy does, so that the two speeds
  // compare directly.
  state.SetBytesProcessed(state.iterations() * sliced_size(*values));
  state.counters["ratio"] = double(sliced_size(*values)) / chunked.buffers[0].size();
}
void BM_Copy(benchmark::State& state, const ArrayPtr& values) {
  for (auto _ : state) benchmark::DoNotOptimize(deep_copy(*values));
  state.SetBytesProcessed(state.iterations() * sliced_size(*values));
}

// Initializing this constant registers the benchmarks before main() runs, and builds their columns
// then.
const bool registered = [] {
  auto pair = [](const std::string& name, const ArrayPtr& values) {
    benchmark::RegisterBenchmark(("BM_Copy/" + name).c_str(), BM_Copy, values);
    benchmark::RegisterBenchmark(("BM_ReadChunks/" + name).c_str(), BM_ReadChunks, values);
  };
  pair("small numbers", small_numbers());
  pair("floats", floats());
  // A text has 30 to 39 bytes or so: 50,000 of them stay below 4 MiB, and kRows of them, at least
  // 7.8 million bytes, exceed it.
  pair("texts", texts(50'000));
  pair("texts with symbols", texts(kRows));
  return true;
}();

}  // namespace
}  // namespace tamber
