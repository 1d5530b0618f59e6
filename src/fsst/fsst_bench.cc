// Compresses and decompresses sentences on one core, beside a copy of the same text. Byte counts are those of the
// uncompressed text.
#include <benchmark/benchmark.h>

#include <random>

#include "fsst/fsst.h"

namespace tamber {
namespace {

struct Sentences {
  std::vector<uint32_t> offsets = {0};
  std::string bytes;

  // Zipf's law: the k-th most common word is 1/k as frequent as the first.
  Sentences() {
    std::mt19937 random(7);
    std::vector<std::string> words(5000);
    std::vector<double> weights;
    for (std::string& word : words) {
      for (size_t i = 2 + random() % 4; i > 0; --i) {
        word += "bcdfghjklmnprstvw"[random() % 17];
        word += "aeiou"[random() % 5];
      }
      weights.push_back(1.0 / (weights.size() + 1));
    }
    std::discrete_distribution<size_t> pick(weights.begin(), weights.end());
    while (bytes.size() < 4 << 20) {
      for (size_t i = 4 + random() % 12; i > 0; --i) bytes += words[pick(random)] + (i > 1 ? " " : ".");
      offsets.push_back(static_cast<uint32_t>(bytes.size()));
    }
  }
  std::span<const uint8_t> all() const { return {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}; }
};
const Sentences& sentences() {
  static const Sentences made;
  return made;
}

void BM_Pack(benchmark::State& state) {
  size_t size = 0;
  for (auto _ : state) size = compress_strings(sentences().offsets, sentences().all())->bytes.size();
  state.SetBytesProcessed(state.iterations() * sentences().bytes.size());
  state.counters["ratio"] = double(sentences().bytes.size()) / size;
}
BENCHMARK(BM_Pack)->Unit(benchmark::kMillisecond);

void BM_Copy(benchmark::State& state) {
  MutableBuffer to;
  for (auto _ : state) {
    to.resize(0);
    to.append(sentences().bytes);
  }
  state.SetBytesProcessed(state.iterations() * to.size());
}
BENCHMARK(BM_Copy)->Unit(benchmark::kMillisecond);

void BM_Unpack(benchmark::State& state) {
  CompressedStrings packed = compress_strings(sentences().offsets, sentences().all()).value();
  SymbolTable table =
      SymbolTable::parse({reinterpret_cast<const uint8_t*>(packed.table.data()), packed.table.size()}).value();
  MutableBuffer to;
  std::vector<uint32_t> ends;
  for (auto _ : state) {
    to.resize(0);
    ends = packed.offsets;
    if (!table.unpack(packed.bytes.bytes(), ends, to)) return state.SkipWithError("damaged");
  }
  state.SetBytesProcessed(state.iterations() * to.size());
}
BENCHMARK(BM_Unpack)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tamber
