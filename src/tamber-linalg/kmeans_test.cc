/*
 * Checks the search for nearest centroids against a double-precision loop over all of them, and
 * k-means training by what it ends with: a bound on the loss, centroids near known middles, or
 * exact values where the start is given. Generated data has fixed seeds, but train_kmeans draws
 * its own start unless one is passed, so successful runs without a start are held to bounds and
 * not to exact centroids.
 */
#include "tamber-linalg/kmeans.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace tamber {
namespace {

std::vector<float> random_values(size_t count, uint32_t seed, float offset = 0) {
  std::mt19937 random(seed);
  std::normal_distribution<float> normal;
  std::vector<float> values(count);
  for (float& value : values) value = offset + normal(random);
  return values;
}

TEST(Centroids, FindTheNearestOfAll) {
  // Sizes that are no multiple of a panel or block, and vectors far from zero, where dot products alone rank badly.
  for (auto [centroids, dimension, offset] :
       {std::tuple(1, 3, 0.f), {17, 16, 0.f}, {100, 5, 0.f}, {40, 33, 5000.f}, {256, 8, 0.f}}) {
    constexpr size_t kVectors = 61;
    // Two random values lie between one vector and the next; a search that ignored the stride
    // would read them.
    size_t stride = dimension + 2;
    auto places = random_values(centroids * dimension, 1, offset);
    auto vectors = random_values(kVectors * stride, 2, offset);
    Centroids all(places, dimension);
    std::vector<uint32_t> which(kVectors);
    std::vector<float> distances(kVectors), each(centroids), products(centroids);
    all.nearest(vectors.data(), kVectors, stride, which.data(), distances.data());
    for (size_t v = 0; v < kVectors; ++v) {
      double best = INFINITY, product = 0;
      for (int c = 0; c < centroids; ++c) {
        double sum = 0;
        product = 0;
        for (int i = 0; i < dimension; ++i) {
          double x = vectors[v * stride + i], y = places[c * dimension + i];
          sum += (x - y) * (x - y);
          product += x * y;
        }
        best = std::min(best, sum);
      }
      EXPECT_NEAR(distances[v], best, 1e-4 * (1 + best)) << centroids << " " << dimension;
      EXPECT_EQ(all.distance(&vectors[v * stride], which[v]), distances[v]);
      // A dot product far from zero has large terms, and its rounding grows with them: offset 5000
      // and 33 items allow an error of about 8250.
      double rounding = 1e-5 * (1 + offset * offset * dimension);
      all.distances(&vectors[v * stride], each.data());
      EXPECT_NEAR(each[which[v]], distances[v], 1e-4 * (1 + best));
      all.products(&vectors[v * stride], products.data());
      EXPECT_NEAR(products.back(), product, rounding);
    }
  }
}

TEST(Centroids, TakeTheFirstOfEqualsAndNoneForWhatIsNoNumber) {
  Centroids centroids(std::vector<float>{1, 1, 0, 0, 0, 0, 3e20f, 0}, 2);
  // Vector 0 is equally far from centroids 1 and 2. Vector 2 has squared distances beyond the
  // range of float, 1e40 to the nearest, and must still find centroid 3. For vector 3, the first
  // three centroids are the same 1e38 away in float, so the first wins.
  std::vector<float> vectors = {0, 0.1f, NAN, 0, 2e20f, 0, 1e19f, 0};
  uint32_t which[4];
  float distances[4];
  centroids.nearest(vectors.data(), 4, 2, which, distances);
  EXPECT_EQ(std::vector(which, which + 4), (std::vector<uint32_t>{1, Centroids::kNone, 3, 0}));
  EXPECT_EQ(distances[1], 0);
}

TEST(KMeans, FindsClusters) {
  // Five distant clusters, and so many centroids that each cluster surely gets one.
  constexpr size_t kHeaps = 5, kDimension = 6;
  auto middles = random_values(kHeaps * kDimension, 3);
  for (float& value : middles) value *= 100;
  auto vectors = random_values(2000 * kDimension, 4);
  // Vectors take turns among the heaps: value 43 is component 1 of vector 7, which belongs to heap
  // 2, and gets middles[13].
  for (size_t i = 0; i < vectors.size(); ++i)
    vectors[i] += middles[i / kDimension % kHeaps * kDimension + i % kDimension];
  auto model = train_kmeans(vectors, kDimension, {.clusters = 100}).value();
  EXPECT_EQ(model.centroids.size(), 100 * kDimension);
  // One centroid per heap would leave about 1 for each of the 12,000 values; a hundred must get
  // below 8,400.
  EXPECT_LT(model.loss, 2000 * kDimension * 0.7);
  Centroids centroids(model.centroids, kDimension);
  for (size_t heap = 0; heap < kHeaps; ++heap) {
    uint32_t which;
    float distance;
    centroids.nearest(&middles[heap * kDimension], 1, kDimension, &which, &distance);
    EXPECT_LT(distance, 10);
  }
}

TEST(KMeans, SharesOutClustersThatWouldBeEmpty) {
  // Most vectors are equal, so most initial centroids are duplicates, and only one of these gets vectors.
  for (float offset : {0.f, 100'000.f}) {
    std::vector<float> vectors(1000 * 2, offset + 1);
    // Value i * 50 is the first component of vector i * 25: this makes 40 different points among
    // 960 equal vectors.
    for (size_t i = 0; i < 40; ++i) vectors[i * 50] = offset + 100.f + i;
    auto model = train_kmeans(vectors, 2, {.clusters = 32}).value();
    EXPECT_LT(model.loss, 60) << offset;
  }
}

TEST(KMeans, BeginsWithWhatItIsGiven) {
  std::vector<float> vectors;
  for (int i = 0; i < 100; ++i) vectors.push_back(i % 2 ? 10.f : 20.f);
  std::vector<float> start = {21, 3};
  // 20 is nearest to 21, and 10 to 3 (49 against 121), so the means come out in the order of the
  // start.
  EXPECT_EQ(train_kmeans(vectors, 1, {.clusters = 2, .start = start}).value().centroids, (std::vector<float>{20, 10}));
  EXPECT_FALSE(train_kmeans(vectors, 1, {.clusters = 3, .start = start}));
}

TEST(KMeans, RefusesWhatItCannotTrain) {
  std::vector<float> vectors(6);
  EXPECT_EQ(train_kmeans(vectors, 2, {.clusters = 4}).error().message(),
            "KMeans: training does not have sufficient data points: n(3) is smaller than k(4)");
  EXPECT_FALSE(train_kmeans(vectors, 2, {.clusters = 0}));
  // There are enough vectors, so the check of their number passes; the first round fails, because
  // none has a nearest centroid.
  std::vector<float> none(6, NAN);
  EXPECT_FALSE(train_kmeans(none, 2, {.clusters = 2}));
}

}  // namespace
}  // namespace tamber
