/*
 * Assigns vectors to their nearest centroid in two steps: cheap scores for all pairs, computed as
 * a matrix product over panels of 16 centroids, then exact distances for those centroids whose
 * score is within rounding error of the best. The constructor stores the centroids twice, row by
 * row for the exact step and interleaved in panels for the scores, along with half their squared
 * lengths. `nearest` takes the vectors in blocks, fills a table with `score` and hands each row of
 * it to `rerank`. `products` and `distances` read the same panels, but compare a single vector
 * with all centroids and need no second step.
 */
#include "tamber-linalg/centroids.h"

#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace tamber {
namespace {

constexpr size_t kPanel = 16;
// With two registers for the panel's items and one for the broadcast item, that makes 15 of the 16
// AVX registers.
constexpr size_t kSide = 6;    // vectors compared with a panel at once: 12 registers of sums
constexpr size_t kBlock = 24;  // vectors that stay in the L1 cache while all panels are read

float sum(__m256 lanes) {
  __m128 halves = _mm_add_ps(_mm256_castps256_ps128(lanes), _mm256_extractf128_ps(lanes, 1));
  __m128 pairs = _mm_add_ps(halves, _mm_movehl_ps(halves, halves));
  return pairs[0] + pairs[1];
}

float squared_difference(const float* x, const float* y, size_t dimension) {
  __m256 lanes[2] = {};
  size_t i = 0;
  for (; i + 16 <= dimension; i += 16)
    for (size_t j = 0; j < 2; ++j) {
      __m256 difference = _mm256_loadu_ps(x + i + j * 8) - _mm256_loadu_ps(y + i + j * 8);
      lanes[j] = _mm256_fmadd_ps(difference, difference, lanes[j]);
    }
  float rest = 0;
  for (; i < dimension; ++i) rest += (x[i] - y[i]) * (x[i] - y[i]);
  return sum(lanes[0] + lanes[1]) + rest;
}

float dot_product(const float* x, const float* y, size_t dimension) {
  __m256 lanes[2] = {};
  size_t i = 0;
  for (; i + 16 <= dimension; i += 16)
    for (size_t j = 0; j < 2; ++j)
      lanes[j] = _mm256_fmadd_ps(_mm256_loadu_ps(x + i + j * 8), _mm256_loadu_ps(y + i + j * 8), lanes[j]);
  float rest = 0;
  for (; i < dimension; ++i) rest += x[i] * y[i];
  return sum(lanes[0] + lanes[1]) + rest;
}

// Computes |c|² / 2 − xc for `kRows` vectors x and the 16 centroids c of a panel. This ranks centroids like the L2
// distance.
template <size_t kRows>
void score(const float* vectors, size_t stride, size_t dimension, const float* panel, const float* norms, float* scores,
           size_t scores_stride) {
  // Because |x − c|² = |x|² + 2 (|c|² / 2 − xc), and |x|² is the same for all centroids, the sums
  // start at the half norms and the products are subtracted. For x = 3, the centroids 1 and 4
  // score −2.5 and −4; the distances are 4 and 1. Padding starts at infinity and stays there for
  // finite vectors.
  __m256 sums[kRows][2];
  for (auto& row : sums)
    for (size_t p = 0; p < 2; ++p) row[p] = _mm256_loadu_ps(norms + p * 8);
  for (size_t i = 0; i < dimension; ++i) {
    __m256 items[] = {_mm256_loadu_ps(panel + i * kPanel), _mm256_loadu_ps(panel + i * kPanel + 8)};
#pragma GCC unroll 6
    for (size_t r = 0; r < kRows; ++r) {
      __m256 item = _mm256_broadcast_ss(vectors + r * stride + i);
      for (size_t p = 0; p < 2; ++p) sums[r][p] = _mm256_fnmadd_ps(item, items[p], sums[r][p]);
    }
  }
  for (size_t r = 0; r < kRows; ++r)
    for (size_t p = 0; p < 2; ++p) _mm256_storeu_ps(scores + r * scores_stride + p * 8, sums[r][p]);
}

}  // namespace

// Items after the last whole vector are dropped. The initializers use the members before them, so
// the order of the fields in the class matters. 20 centroids are padded to 32: the last 12 places
// hold zeros and an infinite norm.
Centroids::Centroids(std::span<const float> values, size_t dimension)
    : count_(values.size() / dimension),
      dimension_(dimension),
      padded_((count_ + kPanel - 1) / kPanel * kPanel),
      values_(values.begin(), values.begin() + count_ * dimension),
      panels_(padded_ * dimension),
      norms_(padded_, std::numeric_limits<float>::infinity()) {
  for (size_t c = 0; c < count_; ++c) {
    const float* centroid = (*this)[c];
    norms_[c] = dot_product(centroid, centroid, dimension) / 2;
    // A norm that overflows makes this infinite, and `rerank` then uses doubles for each vector.
    longest_ = std::max(longest_, norms_[c]);
    // Centroid 20 is in column 4 of the second panel: its items start at 16 * dimension + 4 and
    // lie 16 floats apart.
    float* panel = panels_.data() + c / kPanel * kPanel * dimension + c % kPanel;
    for (size_t i = 0; i < dimension; ++i) panel[i * kPanel] = centroid[i];
  }
}

void Centroids::nearest(const float* vectors, size_t count, size_t stride, uint32_t* which, float* distances) const {
  // One row of `padded_` scores per vector, reused by all blocks. The padding needs room too,
  // since `score` writes 16 at a time.
  std::vector<float> scores(std::min(count, kBlock) * padded_);
  for (size_t begin = 0; begin < count; begin += kBlock) {
    size_t rows = std::min(kBlock, count - begin);
    const float* block = vectors + begin * stride;
    for (size_t c = 0; c < padded_; c += kPanel) {
      const float* panel = panels_.data() + c * dimension_;
      size_t r = 0;
      for (; r + kSide <= rows; r += kSide)
        score<kSide>(block + r * stride, stride, dimension_, panel, &norms_[c], &scores[r * padded_ + c], padded_);
      // The last block may leave up to five vectors: 23 rows are three groups of six and five
      // single ones.
      for (; r < rows; ++r)
        score<1>(block + r * stride, stride, dimension_, panel, &norms_[c], &scores[r * padded_ + c], padded_);
    }
    for (size_t r = 0; r < rows; ++r) {
      float& distance = distances[begin + r];
      rerank(block + r * stride, &scores[r * padded_], which[begin + r], distance);
      // An exact distance can overflow even if the scores did not; infinity is lowered to the
      // largest float.
      distance = std::min(distance, std::numeric_limits<float>::max());
    }
  }
}

// Scores from dot products have rounding errors: recompute the exact distance of all centroids that are nearly the
// best.
void Centroids::rerank(const float* vector, const float* scores, uint32_t& which, float& distance) const {
  __m256 least = _mm256_loadu_ps(scores);
  for (size_t c = 8; c < padded_; c += 8) least = _mm256_min_ps(_mm256_loadu_ps(scores + c), least);
  float best = least[0];
  for (size_t i = 1; i < 8; ++i) best = std::min(best, least[i]);
  float length = dot_product(vector, vector, dimension_) / 2;
  which = kNone;
  distance = 0;
  constexpr float kRounding = 16 * std::numeric_limits<float>::epsilon();
  // The error of a score grows with the lengths of both vectors, and so does the margin: if both
  // halves are 50, it is about 0.0002. A NaN or an overflow in any part makes the limit not finite
  // and leads to the doubles below.
  if (float limit_of_all = best + kRounding * (length + longest_); std::isfinite(limit_of_all)) {
    __m256 limit = _mm256_set1_ps(limit_of_all);
    for (size_t c = 0; c < padded_; c += 8) {
      // Each set bit is a centroid within the limit. The limit is finite here, so padding with its
      // infinite score never becomes a candidate.
      auto close =
          static_cast<uint32_t>(_mm256_movemask_ps(_mm256_cmp_ps(_mm256_loadu_ps(scores + c), limit, _CMP_LE_OQ)));
      for (; close; close &= close - 1) {
        auto candidate = static_cast<uint32_t>(c) + std::countr_zero(close);
        float exact = squared_difference(vector, (*this)[candidate], dimension_);
        // Candidates come in ascending order and only a smaller distance replaces the current one,
        // so the first of equally near centroids wins.
        if (which == kNone || exact < distance) {
          which = candidate;
          distance = exact;
        }
      }
    }
    return;
  }
  // The items are so large that their squares overflow a float: use doubles.
  double nearest = std::numeric_limits<double>::infinity();
  for (size_t c = 0; c < count_; ++c) {
    double sum = 0;
    for (size_t i = 0; i < dimension_; ++i) {
      double x = vector[i], y = (*this)[c][i];
      sum += (x - y) * (x - y);
    }
    // A sum that is NaN or infinite is never less than the initial infinity, so a vector with such
    // items keeps kNone and 0.
    if (sum < nearest) {
      nearest = sum;
      which = static_cast<uint32_t>(c);
    }
  }
  if (which != kNone) distance = static_cast<float>(nearest);
}

float Centroids::distance(const float* vector, size_t which) const {
  return squared_difference(vector, (*this)[which], dimension_);
}

// Each lane belongs to one centroid, so its sum is built in item order whether its panel is
// handled alone or in a group of four.
template <class Add>
void Centroids::sum_items(const float* vector, float* to, Add add) const {
  // Several panels at once hide the latency of the additions, each of which waits for the one before it.
  constexpr size_t kPanels = 4;
  size_t c = 0;
  auto some = [&]<size_t kCount>(std::integral_constant<size_t, kCount>) {
    const float* panels = &panels_[c * dimension_];
    __m256 sums[2 * kCount] = {};
    for (size_t i = 0; i < dimension_; ++i) {
      __m256 item = _mm256_broadcast_ss(vector + i);
#pragma GCC unroll 8
      for (size_t p = 0; p < 2 * kCount; ++p)
        sums[p] = add(item, _mm256_loadu_ps(panels + (p / 2 * dimension_ + i) * kPanel + p % 2 * 8), sums[p]);
    }
    // The sums go through a local array because `to` has room for `count_` floats, not for the
    // padding. With 20 centroids, the second panel copies only 4 of its 16 sums.
    float centroid_sums[kCount * kPanel];
    for (size_t p = 0; p < 2 * kCount; ++p) _mm256_storeu_ps(centroid_sums + p * 8, sums[p]);
    size_t end = std::min(count_, c + kCount * kPanel);
    std::copy_n(centroid_sums, end - c, to + c);
    c = end;
  };
  while (c + kPanels * kPanel <= padded_) some(std::integral_constant<size_t, kPanels>());
  while (c < count_) some(std::integral_constant<size_t, 1>());
}

void Centroids::products(const float* vector, float* products) const {
  sum_items(vector, products, [](__m256 x, __m256 y, __m256 sum) { return _mm256_fmadd_ps(x, y, sum); });
}

void Centroids::distances(const float* vector, float* distances) const {
  sum_items(vector, distances, [](__m256 x, __m256 y, __m256 sum) { return _mm256_fmadd_ps(x - y, x - y, sum); });
}

}  // namespace tamber
