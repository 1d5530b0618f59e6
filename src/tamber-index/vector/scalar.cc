/*
 * Turns each float of a vector into one byte between two bounds and computes approximate distances
 * from the bytes alone. Bounds come from find_bounds and go to scalar_quantizer, which refuses
 * unusable ones. The quantizer encodes vectors, opens partitions of codes and makes scorers; a
 * scorer encodes its query with the same bounds, so both sides of a comparison are bytes. L2 and
 * cosine need only the squared byte differences, while dot products also need the byte sums that
 * open stores as terms.
 */
#include "tamber-index/vector/scalar.h"

#include <fmt/format.h>
#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "platform/arrow/float16.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

// Calls visit with the items as a span of their type.
template <class Visit>
Result<> visit_floats(const Array& items, Visit&& visit) {
  // For other types visit is not called, so whatever it would fill stays untouched.
  switch (items.type->id) {
    case TypeId::Float16: visit(items.as<Float16>()); return {};
    case TypeId::Float32: visit(items.as<float>()); return {};
    case TypeId::Float64: visit(items.as<double>()); return {};
    default: return fail(kIndexError, "unsupported data type: " + items.type->display());
  }
}

// Adds the eight 32-bit lanes by folding: upper half onto lower, then pairs, then neighbours.
// Lanes 1 to 8 become 6, 8, 10, 12, then 16 and 20, then 36.
uint32_t sum(__m256i lanes) {
  __m128i halves = _mm_add_epi32(_mm256_castsi256_si128(lanes), _mm256_extracti128_si256(lanes, 1));
  halves = _mm_add_epi32(halves, _mm_shuffle_epi32(halves, 0x4e));
  return _mm_cvtsi128_si32(_mm_add_epi32(halves, _mm_shuffle_epi32(halves, 0xb1)));
}

// The dot product of two vectors of bytes, or their squared L2 distance.
template <bool kProducts>
uint32_t compare(const uint8_t* x, const uint8_t* y, size_t size) {
  __m256i sums = _mm256_setzero_si256();
  size_t i = 0;
  // Bytes are widened to 16 bits so that differences from -255 to 255 keep their sign.
  auto load = [&](const uint8_t* from) {
    return _mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
  };
  for (; i + 16 <= size; i += 16) {
    __m256i left = load(x + i), right = load(y + i);
    // With the difference as both factors, the multiplication below squares it. It also adds
    // neighbouring products into 32-bit lanes, at most 2 × 65025 per round.
    if constexpr (!kProducts) left = right = _mm256_sub_epi16(left, right);
    sums = _mm256_add_epi32(sums, _mm256_madd_epi16(left, right));
  }
  uint32_t total = sum(sums);
  // The last items that fill no block of 16: of 20 items, the loop above takes 16 and this one 4.
  for (; i < size; ++i) total += kProducts ? x[i] * y[i] : (x[i] - y[i]) * (x[i] - y[i]);
  return total;
}

class ScalarQuantizer final : public Quantizer {
 public:
  // Bounds of -1 and 1 give a step_ of 2 / 255, about 0.0078. Cosine takes half of the squared L2
  // distance, which equals 1 - cosine for vectors of length 1.
  ScalarQuantizer(DistanceType type, const TypePtr& item, size_t dimension, ScalarBounds bounds)
      : Quantizer({.name = "SQ",
                   .column = field("__sq_code", fixed_size_list(item_field(uint8()), static_cast<int32_t>(dimension))),
                   .description = nlohmann::ordered_json{{"dim", dimension},
                                                         {"num_bits", 8},
                                                         {"bounds", {{"start", bounds.lower}, {"end", bounds.upper}}}}
                                      .dump()}),
        by_dot_(type == DistanceType::Dot),
        by_cosine_(type == DistanceType::Cosine),
        item_(item),
        dimension_(dimension),
        bounds_(bounds),
        step_((bounds.upper - bounds.lower) / 255),
        scale_(static_cast<float>(step_ * step_ * (by_cosine_ ? 0.5 : 1))) {}

  // Writes one byte per item, so codes needs room for dimension_ bytes per vector.
  void encode(const VectorBlock& vectors, uint8_t* codes) const override { (void)quantize(vectors.items, codes); }

  // For dot products, the sum of a vector's bytes corrects for the lower bound.
  Codes open(uint32_t partition, uint32_t count, Buffer codes) const override {
    Codes opened{count, partition, std::move(codes), {}};
    // The terms stay empty here, which ScalarScorer::range checks before it reads them.
    if (!by_dot_) return opened;
    std::vector<float> terms(count);
    for (size_t i = 0; i < count; ++i) terms[i] = sum_of(opened.bytes.data() + i * dimension_);
    opened.terms = Buffer::adopt(std::move(terms));
    return opened;
  }

  Result<ScorerPtr> scorer(const Array& vector) const override;

  void between(const Codes& codes, uint32_t one, std::span<const uint32_t> others, float* distances) const override {
    const uint8_t* bytes = codes.bytes.data() + size_t(one) * dimension_;
    compare_with(bytes, by_dot_ ? codes.terms.as<float>()[one] : 0, codes, others, distances);
    // Undoes the half in scale_: between stored vectors, cosine indexes get the squared L2
    // distance.
    if (by_cosine_)
      for (size_t i = 0; i < others.size(); ++i) distances[i] *= 2;
  }

  void compare_with(const uint8_t* bytes, float sum, const Codes& codes, std::span<const uint32_t> which,
                    float* distances) const {
    // i is the place in `which` and in distances; which[i] is the row in the partition.
    for_each_code(codes, dimension_, which, [&](const uint8_t* code, size_t i) {
      distances[i] = distance(bytes, sum, code, by_dot_ ? codes.terms.as<float>()[which[i]] : 0);
    });
  }

  // An item is lower + step × byte. The sums of both vectors' bytes are only needed for dot products.
  float distance(const uint8_t* x, float sum_x, const uint8_t* y, float sum_y) const {
    if (!by_dot_) return scale_ * static_cast<float>(compare<false>(x, y, dimension_));
    // The product of (lower + step × a) and (lower + step × b), summed over the items. With lower
    // 1, step 1 and bytes (1, 2) and (3, 4), the items are (2, 3) and (4, 5): 2 + 10 + 11 = 23,
    // and the distance is -22.
    double product = static_cast<double>(dimension_) * bounds_.lower * bounds_.lower +
                     bounds_.lower * step_ * (double(sum_x) + sum_y) + step_ * step_ * compare<true>(x, y, dimension_);
    return static_cast<float>(1 - product);
  }

  Result<> quantize(const Array& items, uint8_t* codes) const {
    double lower = bounds_.lower, width = bounds_.upper - bounds_.lower;
    return visit_floats(items, [&](auto values) {
      for (auto value : values) {
        // NaN becomes 0, and so does everything if all items are equal.
        double step = width == 0 ? 0 : std::round((static_cast<double>(value) - lower) * 255.0 / width);
        *codes++ = step > 0 ? static_cast<uint8_t>(std::min(step, 255.0)) : 0;
      }
    });
  }

  float sum_of(const uint8_t* bytes) const {
    uint32_t sum = 0;
    for (size_t i = 0; i < dimension_; ++i) sum += bytes[i];
    return static_cast<float>(sum);
  }

 private:
  // Members are initialized in this order: scale_ is computed from by_cosine_ and step_ and must
  // stay after them.
  bool by_dot_, by_cosine_;
  TypePtr item_;
  size_t dimension_;
  ScalarBounds bounds_;
  double step_;
  float scale_;
};

// Compares one encoded query with stored codes. It keeps a reference to the quantizer, which must
// outlive it.
class ScalarScorer final : public Scorer {
 public:
  ScalarScorer(const ScalarQuantizer& quantizer, std::vector<uint8_t> bytes)
      : quantizer_(quantizer), bytes_(std::move(bytes)), sum_(quantizer.sum_of(bytes_.data())) {}

  void range(const Codes& codes, size_t first, size_t count, float* distances) const override {
    auto sums = codes.terms.as<float>();
    for (size_t i = 0; i < count; ++i)
      distances[i] = quantizer_.distance(bytes_.data(), sum_, codes.bytes.data() + (first + i) * bytes_.size(),
                                         sums.empty() ? 0 : sums[first + i]);
  }
  void some(const Codes& codes, std::span<const uint32_t> which, float* distances) const override {
    quantizer_.compare_with(bytes_.data(), sum_, codes, which, distances);
  }

 private:
  const ScalarQuantizer& quantizer_;
  // Must stay before sum_, which is computed from it during construction.
  std::vector<uint8_t> bytes_;
  float sum_;
};

Result<ScorerPtr> ScalarQuantizer::scorer(const Array& vector) const {
  // The query must have the item type of the index; a float64 query is not converted for float32
  // vectors.
  if (*vector.type != *item_ || vector.length != dimension_)
    return fail(kInvalidArgument, fmt::format("a query of {} {} for vectors of {} {}", vector.length,
                                              vector.type->display(), dimension_, item_->display()));
  std::vector<uint8_t> bytes(dimension_);
  TRY(quantize(vector, bytes.data()));
  return std::make_unique<ScalarScorer>(*this, std::move(bytes));
}

// The bounds without outliers: without one item in `outliers` at each end. Returns nullopt unless these bounds are much
// closer, and only few vectors have items outside. Items that are large in many vectors are no outliers: they decide
// which vectors are near. For the same reason this is not for dot products.
std::optional<ScalarBounds> without_outliers(std::span<const float> items, size_t dimension, ScalarBounds all,
                                             size_t outliers) {
  // Bounds 10 times closer, one vector in 10.
  constexpr size_t kCloser = 10, kFew = 10;
  // The number of items to drop at each end: 500 of 100000 if outliers is 200. With fewer items
  // than `outliers` there is nothing to drop.
  size_t beyond = items.size() / outliers;
  if (beyond == 0) return std::nullopt;
  // A copy, since nth_element reorders it and the count below needs the items grouped by vector.
  std::vector<float> sorted(items.begin(), items.end());
  auto at = [&](size_t place) {
    std::ranges::nth_element(sorted, sorted.begin() + place);
    return sorted[place];
  };
  float lower = at(beyond), upper = at(sorted.size() - 1 - beyond), width = upper - lower;
  // The negated comparison also rejects a NaN width. If all items span 100, the inner width may be
  // at most 10.
  if (!(width > 0) || width * double(kCloser) > all.upper - all.lower) return std::nullopt;
  // Add a margin: items of long vectors are somewhat greater without being outliers.
  lower = std::max(lower - width / 2, static_cast<float>(all.lower));
  upper = std::min(upper + width / 2, static_cast<float>(all.upper));
  // Counts vectors, not items: one with several items outside counts once. Of 1000 vectors, up to
  // 100 may be cut.
  size_t cut = 0;
  for (size_t i = 0; i < items.size(); i += dimension)
    cut += std::ranges::any_of(items.subspan(i, dimension), [&](float item) { return item < lower || item > upper; });
  if (cut * kFew > items.size() / dimension) return std::nullopt;
  return ScalarBounds{lower, upper};
}

}  // namespace

Result<ScalarBounds> find_bounds(const Array& items, size_t dimension, DistanceType type) {
  // Starts inverted so that the first item replaces both. Without items the bounds stay so, their
  // difference overflows to -infinity, and scalar_quantizer refuses them. NaN items fail both
  // comparisons and change nothing.
  ScalarBounds bounds{std::numeric_limits<double>::max(), std::numeric_limits<double>::lowest()};
  TRY(visit_floats(items, [&](auto values) {
    for (auto value : values) {
      bounds.lower = std::min(bounds.lower, static_cast<double>(value));
      bounds.upper = std::max(bounds.upper, static_cast<double>(value));
    }
    if (type != DistanceType::L2) return;
    constexpr size_t kSample = 1 << 20;
    std::vector<float> some;
    // Samples whole vectors, because without_outliers counts per vector. For 10 million items the
    // quotient is 9, so every 10th vector is taken.
    size_t step = (values.size() / kSample + 1) * dimension;
    for (size_t i = 0; i < values.size(); i += step)
      for (auto value : values.subspan(i, dimension)) some.push_back(static_cast<float>(value));
    // 200 drops 0.5% of the items at each end, 1000 drops 0.1%. At dimension 100, with one such
    // item per vector, that touches half of the vectors or a tenth.
    auto closer = without_outliers(some, dimension, bounds, 200);
    // If one number of each vector has a long tail, so many vectors have items outside that only fewer may be cut.
    if (!closer) closer = without_outliers(some, dimension, bounds, 1000);
    bounds = closer.value_or(bounds);
  }));
  return bounds;
}

Result<QuantizerPtr> scalar_quantizer(DistanceType type, const TypePtr& item, size_t dimension, ScalarBounds bounds) {
  if (type == DistanceType::Hamming || !is_floating(item->id))
    return fail(kIndexError, "unsupported data type: " + item->display());
  // Also catches infinite items and bounds found without items. Equal bounds pass: quantize then
  // writes only zeros.
  if (!std::isfinite(bounds.upper - bounds.lower)) return fail(kIndexError, "the bounds of the codes are not finite");
  return std::make_shared<ScalarQuantizer>(type, item, dimension, bounds);
}

}  // namespace tamber
