// Index training: one k-means iteration over 256 vectors per cluster, and a complete run.
#include <benchmark/benchmark.h>

#include <random>

#include "tamber-linalg/kmeans.h"

namespace tamber {
namespace {

void BM_KMeans(benchmark::State& state) {
  // The arguments below are in this order: clusters, items per vector, rounds.
  size_t clusters = state.range(0), dimension = state.range(1), rounds = state.range(2);
  std::vector<float> vectors(clusters * 256 * dimension);
  std::minstd_rand random(1);
  for (float& value : vectors) value = static_cast<float>(random() % 1000) / 1000;
  for (auto _ : state)
    benchmark::DoNotOptimize(
        train_kmeans(vectors, dimension, {.clusters = clusters, .max_iterations = rounds}).value());
  // Counts one product for each item, centroid and round: {1000, 128, 1} makes 1000 * 256 * 128 *
  // 1000, about 33 billion in one iteration. The flag multiplies this by the iterations and
  // divides by the time.
  state.counters["products/s"] = benchmark::Counter(static_cast<double>(vectors.size() * clusters * rounds),
                                                    benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(BM_KMeans)
    ->Args({1000, 128, 1})
    ->Args({256, 16, 1})
    ->Args({256, 8, 1})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tamber
