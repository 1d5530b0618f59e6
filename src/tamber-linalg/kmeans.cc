/*
 * Trains centroids in rounds: each finds the nearest centroid of each vector in parallel, moves
 * the centroids to the means, and then fills clusters that got nothing by splitting those with the
 * greatest loss. The loss is summed before the move, so it belongs to the centroids the round
 * began with. Training ends when that loss hardly differs from the last round's, or when the
 * rounds run out. Vectors without a nearest centroid are marked Centroids::kNone and left out of
 * means and splits.
 */
#include "tamber-linalg/kmeans.h"

#include <fmt/format.h>

#include <cmath>
#include <numeric>

#include "platform/arrow/type.h"
#include "platform/base/log.h"
#include "platform/base/random.h"
#include "platform/runtime/parallel.h"

namespace tamber {
namespace {

constexpr size_t kGrain = 480;       // vectors per parallel task
constexpr double kTolerance = 1e-4;  // relative change of the loss at which training stops

// Reservoir sampling: the first count rows fill the places, and each later row takes a place if
// the number drawn for it is below count. No row is chosen twice, though equal vectors may be.
// Needs count <= all, which train_kmeans checks.
std::vector<float> draw(std::span<const float> vectors, size_t dimension, size_t count) {
  size_t all = vectors.size() / dimension;
  std::vector<size_t> chosen(count);
  std::iota(chosen.begin(), chosen.end(), 0);
  for (size_t row = count; row < all; ++row)
    if (size_t at = random_below(row + 1); at < count) chosen[at] = row;
  std::vector<float> drawn;
  drawn.reserve(count * dimension);
  for (size_t row : chosen)
    drawn.insert(drawn.end(), vectors.begin() + row * dimension, vectors.begin() + (row + 1) * dimension);
  return drawn;
}

// Moves each centroid to the mean of its vectors, and returns their numbers. Vectors are added in order, so that the
// result doesn't depend on the number of threads.
Result<std::vector<uint32_t>> move_centroids(std::span<const float> vectors, size_t dimension,
                                             const std::vector<uint32_t>& nearest, std::vector<float>& centroids) {
  size_t clusters = centroids.size() / dimension;
  std::vector<uint32_t> counts(clusters);
  for (uint32_t cluster : nearest)
    if (cluster != Centroids::kNone) ++counts[cluster];
  std::vector<uint32_t> ends(clusters), rows(nearest.size());
  // Counting sort: ends holds first positions here and grows to end positions while rows are
  // filled in. Counts {2, 0, 3} give {0, 2, 2}, then {2, 2, 5}, so cluster 2 owns rows[2] to
  // rows[4].
  std::exclusive_scan(counts.begin(), counts.end(), ends.begin(), 0u);
  for (size_t row = 0; row < nearest.size(); ++row)
    if (nearest[row] != Centroids::kNone) rows[ends[nearest[row]]++] = static_cast<uint32_t>(row);
  TRY(parallel_for(clusters, std::max<size_t>(1, clusters / 64), [&](size_t begin, size_t end) -> Result<> {
    std::vector<double> sums(dimension);
    for (size_t c = begin; c < end; ++c) {
      // An empty cluster keeps its old centroid, and nothing is divided by 0.
      if (counts[c] == 0) continue;
      std::ranges::fill(sums, 0);
      for (size_t i = ends[c] - counts[c]; i < ends[c]; ++i) {
        const float* vector = vectors.data() + rows[i] * dimension;
        for (size_t j = 0; j < dimension; ++j) sums[j] += vector[j];
      }
      for (size_t j = 0; j < dimension; ++j) centroids[c * dimension + j] = static_cast<float>(sums[j] / counts[c]);
    }
    return {};
  }));
  return counts;
}

// Splits clusters: empty ones move next to those with the greatest loss, and share their vectors in the next round.
// Loss is a better choice than size: the largest clusters may be copies of one vector.
void split_large_clusters(const std::vector<uint32_t>& counts, std::vector<double> losses, size_t dimension,
                          std::vector<float>& centroids) {
  std::vector<double> each;  // average loss of a vector: how wide the cluster is
  for (size_t c = 0; c < counts.size(); ++c) each.push_back(losses[c] / std::max(counts[c], 1u));
  for (size_t c = 0; c < counts.size(); ++c) {
    if (counts[c] > 0) continue;
    // Halving the loss lets another cluster be the next donor: {8, 0, 0, 5} becomes {4, 4, 0, 5},
    // then {4, 4, 2.5, 2.5}.
    size_t donor = std::ranges::max_element(losses) - losses.begin();
    losses[c] = losses[donor] /= 2;
    each[c] = each[donor];
    // A sixteenth of the typical distance per component: an average loss of 64 in 4 dimensions
    // gives sqrt(16) / 16 = 0.25.
    auto apart = static_cast<float>(std::sqrt(each[c] / static_cast<double>(dimension)) / 16);
    float *to = &centroids[c * dimension], *from = &centroids[donor * dimension];
    for (size_t j = 0; j < dimension; ++j) {
      float step = j % 2 ? apart : -apart;
      // Must read from[j] before the next line changes it: the two centroids end up on opposite
      // sides of the old place, equally far from it.
      to[j] = from[j] + step;
      from[j] -= step;
    }
  }
}

}  // namespace

Result<KMeans> train_kmeans(std::span<const float> vectors, size_t dimension, const KMeansOptions& options) {
  size_t count = dimension ? vectors.size() / dimension : 0, clusters = options.clusters;
  if (clusters == 0 || count < clusters)
    return fail(kInvalidArgument,
                fmt::format("KMeans: training does not have sufficient data points: n({}) is smaller than k({})", count,
                            clusters));
  if (!options.start.empty() && options.start.size() != clusters * dimension)
    return fail(kInvalidArgument, fmt::format("KMeans: {} values to start from, but {} centroids of {} values",
                                              options.start.size(), clusters, dimension));
  // The highest possible loss to compare with keeps the first round from counting as converged.
  KMeans model{{options.start.begin(), options.start.end()}, std::numeric_limits<double>::max()};
  if (options.start.empty()) model.centroids = draw(vectors, dimension, clusters);
  std::vector<uint32_t> nearest(count);
  std::vector<float> distances(count);
  for (size_t round = 1; round <= options.max_iterations; ++round) {
    if (round % 10 == 0)
      log(LogLevel::Info, log_target::kKMeans, "KMeans training: iteration {} / {}, redo=1", round,
          options.max_iterations);
    Centroids centroids(model.centroids, dimension);
    TRY(parallel_for(count, kGrain, [&](size_t begin, size_t end) -> Result<> {
      centroids.nearest(&vectors[begin * dimension], end - begin, dimension, &nearest[begin], &distances[begin]);
      return {};
    }));
    // Added on one thread, in double and in row order, so the loss doesn't depend on the number of
    // threads either.
    double loss = std::accumulate(distances.begin(), distances.end(), 0.0);
    auto counts = TRY(move_centroids(vectors, dimension, nearest, model.centroids));
    size_t empty = std::ranges::count(counts, 0u);
    // No cluster is left to split in this case, which arises when all vectors contain NaN, for
    // example.
    if (empty == clusters) return fail(kInvalidArgument, "KMeans: no vector has a distance to any centroid");
    model.empty = std::max(model.empty, empty);
    if (empty > 0) {
      std::vector<double> losses(clusters);
      for (size_t row = 0; row < count; ++row)
        if (nearest[row] != Centroids::kNone) losses[nearest[row]] += distances[row];
      split_large_clusters(counts, std::move(losses), dimension, model.centroids);
    }
    double before = std::exchange(model.loss, loss), change = std::abs(before - loss);
    // Two losses of 0 stop the training too, since 0 is not greater than 0. From 1000 to 999.95,
    // the change of 0.05 is below the limit of about 0.1, and the loop ends.
    if (change > kTolerance * std::abs(loss)) continue;
    log(LogLevel::Info, log_target::kKMeans,
        "KMeans training: converged at iteration {} / {}, redo=1, loss={}, last_loss={}, loss_diff={}", round,
        options.max_iterations, before, loss, change / std::abs(loss));
    break;
  }
  return model;
}

bool warn_of_empty_clusters(size_t empty, size_t clusters) {
  // Compares whole numbers, and exactly a tenth is still accepted: 10 of 100 gives no warning, 11
  // does.
  if (empty * 10 <= clusters) return false;
  log_warning(log_target::kKMeans,
              "KMeans: more than 10% of clusters are empty: {} of {}.\nHelp: this could mean your dataset is too "
              "small to have a meaningful index (less than 5000 vectors) or has many duplicate vectors.",
              empty, clusters);
  return true;
}

}  // namespace tamber
