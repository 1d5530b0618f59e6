// Distances of 1,000,000 vectors of 128 items on all cores, beside one pass over the same memory; and one core with
// cached vectors.
#include <benchmark/benchmark.h>

#include <random>

#include "platform/arrow/list.h"
#include "platform/runtime/parallel.h"
#include "platform/runtime/pool.h"
#include "tamber-linalg/distance.h"
#include "tamber-linalg/normalize.h"

namespace tamber {
namespace {

constexpr size_t kRows = 1'000'000, kDimension = 128;

// Bytes that are ordinary numbers in every type.
const Buffer& memory() {
  // Built on first use and then shared, so setup is paid for once. 8 bytes an item is the width of
  // float64, the widest type here; narrower types read only the front part.
  static const Buffer made = [] {
    MutableBuffer bytes(kRows * kDimension * 8);
    parallel_for(bytes.size() / 4, 1 << 20, [&](size_t begin, size_t end) -> Result<> {
      std::mt19937 random(begin);
      // Fixes the upper exponent bits of both 16-bit halves and leaves the sign and the rest
      // random: magnitudes lie in [1, 2) as float16, from 2^-7 to below 2 as float32, and from
      // 2^-63 to below 2 as float64. So no infinity, NaN or denormal can distort the timing.
      for (size_t i = begin; i < end; ++i) bytes.as<uint32_t>()[i] = (random() & 0x83ff83ffu) | 0x3c003c00u;
      return {};
    }).value();
    return std::move(bytes).freeze();
  }();
  return made;
}

QueryVector query(DistanceType type, const TypePtr& item, size_t dimension = kDimension) {
  return QueryVector::make(type, *make_fixed(item, dimension, memory())).value();
}

void on_all_cores(benchmark::State& state, size_t row_bytes, const auto& use) {
  const uint8_t* bytes = memory().data();
  for (auto _ : state)
    parallel_for(kRows, 2048, [&](size_t begin, size_t end) -> Result<> {
      use(bytes + begin * row_bytes, end - begin);
      return {};
    }).value();
  state.SetBytesProcessed(state.iterations() * kRows * row_bytes);
}

void BM_OnePass(benchmark::State& state) {
  on_all_cores(state, state.range(0), [&](const uint8_t* rows, size_t count) {
    uint64_t sums[8] = {};
    // Reads 64 bytes a step, so the bytes of all rows together must be a multiple of 64; rows of
    // 128 items ensure this.
    for (size_t i = 0; i < count * state.range(0); i += 64)
      for (size_t j = 0; j < 8; ++j) sums[j] += *reinterpret_cast<const uint64_t*>(rows + i + j * 8);
    benchmark::DoNotOptimize(sums);
  });
}

void BM_AllCores(benchmark::State& state, DistanceType type, TypePtr item) {
  auto one = query(type, item);
  on_all_cores(state, one.vector_bytes(), [&](const uint8_t* rows, size_t count) {
    float distances[256];
    // A fixed buffer on the stack takes 256 results at a time, and the last step takes what is
    // left: 600 rows go as 256, 256 and 88.
    for (size_t i = 0; i < count; i += std::size(distances))
      one.distances(rows + i * one.vector_bytes(), std::min(count - i, std::size(distances)), distances);
    benchmark::DoNotOptimize(distances);
  });
}

void BM_OneCore(benchmark::State& state, DistanceType type, TypePtr item) {
  auto one = query(type, item, state.range(0));
  // 256 KiB of vectors are compared over and over: 512 of them for float32 with 128 items, 85 with
  // 768 items.
  size_t count = (256 << 10) / one.vector_bytes();
  std::vector<float> distances(count);
  for (auto _ : state) {
    one.distances(memory().data(), count, distances.data());
    benchmark::DoNotOptimize(distances);
  }
  state.SetBytesProcessed(state.iterations() * count * one.vector_bytes());
}

void BM_Normalize(benchmark::State& state, TypePtr item) {
  auto vectors = make_vectors(make_fixed(item, 128 << 10, memory()), kDimension).value();
  for (auto _ : state) benchmark::DoNotOptimize(normalize_vectors(*vectors).value());
  state.SetBytesProcessed(state.iterations() * (128 << 10) * *byte_width(*item));
}

void register_all() {
  // Wall time counts, because the CPU time of the main thread doesn't include work done on other
  // threads.
  auto millis = [](benchmark::internal::Benchmark* one) { one->Unit(benchmark::kMillisecond)->UseRealTime(); };
  for (auto item : {float32(), float16(), float64(), uint8()}) {
    size_t bytes = kDimension * *byte_width(*item);
    millis(benchmark::RegisterBenchmark("BM_OnePass", BM_OnePass)->Arg(bytes));
    for (auto type : {DistanceType::L2, DistanceType::Cosine, DistanceType::Dot, DistanceType::Hamming}) {
      // Lets Hamming through only with uint8 and the other distances only with floats, which gives
      // ten pairs.
      if ((type == DistanceType::Hamming) != (item->id == TypeId::UInt8)) continue;
      std::string name = std::string(to_text(type)) + "/" + item->display();
      millis(benchmark::RegisterBenchmark(("BM_AllCores/" + name).c_str(), BM_AllCores, type, item));
      benchmark::RegisterBenchmark(("BM_OneCore/" + name).c_str(), BM_OneCore, type, item)->Arg(16)->Arg(128)->Arg(768);
    }
  }
  for (auto item : {float32(), float16(), float64()})
    benchmark::RegisterBenchmark(("BM_Normalize/" + item->display()).c_str(), BM_Normalize, item);
}

// The comma expression runs register_all() during static initialization, so that the benchmarks
// are known before main() starts them.
const bool registered = (register_all(), true);

}  // namespace
}  // namespace tamber
