/*
 * Checks the flat, product and scalar quantizers against distances that are computed plainly from
 * decoded vectors. The tests encode random vectors, open the codes, and then ask for the same
 * distances through range(), some() and between(), which have to agree with the reference and so
 * with each other. Further tests cover training, refused parameters, the choice of scalar bounds
 * and the conversion of bytes to bits. Random values come from fixed seeds, so a failure can be
 * repeated.
 */
#include "tamber-index/vector/quantizer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "platform/arrow/list.h"
#include "platform/arrow/text.h"
#include "tamber-index/vector/flat.h"
#include "tamber-index/vector/product.h"
#include "tamber-index/vector/scalar.h"
#include "tamber-linalg/normalize.h"

namespace tamber {
namespace {

// Flat codes are the vectors themselves, so scorers must match QueryVector exactly, while
// between() may differ by rounding.
TEST(FlatQuantizer, ComparesRowsWithQueriesAndEachOther) {
  for (auto [type, item] : {std::pair(DistanceType::L2, float32()),
                            {DistanceType::L2, float16()},
                            {DistanceType::Cosine, float64()},
                            {DistanceType::Cosine, float32()},
                            {DistanceType::Dot, float32()},
                            {DistanceType::Hamming, uint8()}}) {
    auto vectors = parse_array(item, "[1, 2, 0,  4, 6, 1,  3, 3, 3,  0, 9, 1,  2, 2, 5,  7, 1, 1]").value();
    // As indexes have them.
    if (type == DistanceType::Cosine)
      vectors = normalize_vectors(*make_vectors(vectors, 3).value()).value()->children[0];
    Codes codes{.count = 6, .bytes = vectors->values};
    auto quantizer = flat_quantizer(type, item, 3).value();
    // The second vector, number 1, is the query. That makes between(codes, 1, …) comparable with
    // the scorer's results.
    auto one = vectors->slice(3, 3);
    std::vector<float> exact(6), all(6), some(6), between(6);
    QueryVector::make(type, *one).value().distances(vectors->values.data(), 6, exact.data());
    auto scorer = quantizer->scorer(*one).value();
    // Two calls, so that one of them starts at a number other than 0.
    scorer->range(codes, 0, 2, all.data());
    scorer->range(codes, 2, 4, all.data() + 2);
    EXPECT_EQ(all, exact);
    // An order unlike that of the file shows that results follow the list of numbers.
    const uint32_t kBackwards[] = {5, 4, 3, 2, 1, 0};
    scorer->some(codes, kBackwards, some.data());
    quantizer->between(codes, 1, kBackwards, between.data());
    // Just `some` is turned around. `between` stays backwards, hence exact[5 - i] below.
    std::ranges::reverse(some);
    EXPECT_EQ(some, exact);
    for (size_t i = 0; i < 6; ++i) EXPECT_NEAR(between[i], exact[5 - i], 1e-6f * (1 + std::abs(between[i])));
  }
  auto quantizer = flat_quantizer(DistanceType::L2, float32(), 3).value();
  // Refused are a query with 2 items instead of 3, a query of another type, and Hamming distance
  // on floats.
  EXPECT_FALSE(quantizer->scorer(*make_nulls(float32(), 2)));
  EXPECT_FALSE(quantizer->scorer(*make_nulls(float64(), 3)));
  EXPECT_FALSE(flat_quantizer(DistanceType::Hamming, float32(), 3));
}

// Normally distributed around 3 with a standard deviation of 1, so nearly all values lie between
// -1 and 7.
std::vector<float> random_values(size_t count, uint32_t seed) {
  std::mt19937 random(seed);
  std::normal_distribution<float> normal;
  std::vector<float> values(count);
  for (float& value : values) value = 3 + normal(random);
  return values;
}

// The reference. Cosine is half the squared L2 distance, which equals the cosine distance for
// vectors of length 1; the formula is applied here to vectors of any length, as the quantizers do
// the same.
float exact_distance(DistanceType type, std::span<const float> x, std::span<const float> y) {
  double sum = 0;
  for (size_t i = 0; i < x.size(); ++i) sum += type == DistanceType::Dot ? -x[i] * y[i] : (x[i] - y[i]) * (x[i] - y[i]);
  return static_cast<float>(type == DistanceType::Dot ? 1 + sum : type == DistanceType::Cosine ? sum / 2 : sum);
}

// Encodes vectors, and compares the distances that a scorer gives with those of what `decode` makes of the codes.
void expect_distances_of_codes(const Quantizer& quantizer, DistanceType type, size_t dimension,
                               const std::function<std::vector<float>(const uint8_t* code)>& decode) {
  // Partition 1 instead of 0: code that ignored the partition's number would use the wrong
  // centroid.
  constexpr uint32_t kCount = 50, kPartition = 1;
  // One vector more than is encoded: the last is the query.
  auto values = random_values((kCount + 1) * dimension, 7);
  auto items = make_fixed(float32(), values);
  std::vector<uint32_t> partitions(kCount, kPartition);
  std::vector<uint8_t> bytes(kCount * quantizer.code_bytes());
  quantizer.encode({kCount, *items, values.data(), partitions.data()}, bytes.data());
  Codes codes = quantizer.open(kPartition, kCount, Buffer::adopt(bytes));
  auto query = items->slice(kCount * dimension, dimension);
  std::vector<uint32_t> all(kCount);
  std::iota(all.begin(), all.end(), 0);
  std::vector<float> range(kCount), some(kCount), between(kCount);
  auto scorer = quantizer.scorer(*query).value();
  // The split at 11 checks that codes and precomputed terms are both read from the same starting
  // number.
  scorer->range(codes, 0, 11, range.data());
  scorer->range(codes, 11, kCount - 11, range.data() + 11);
  scorer->some(codes, all, some.data());
  quantizer.between(codes, 3, all, between.data());
  auto third = decode(&bytes[3 * quantizer.code_bytes()]);
  for (uint32_t i = 0; i < kCount; ++i) {
    auto decoded = decode(&bytes[i * quantizer.code_bytes()]);
    float expected = exact_distance(type, query->as<float>(), decoded);
    EXPECT_NEAR(range[i], expected, 0.001f * (1 + std::abs(expected)));
    EXPECT_NEAR(some[i], expected, 0.001f * (1 + std::abs(expected)));
    // between() leaves cosine at squared L2, without the half, so the reference switches to L2.
    float pair = exact_distance(type == DistanceType::Cosine ? DistanceType::L2 : type, third, decoded);
    EXPECT_NEAR(between[i], pair, 0.001f * (1 + std::abs(pair)));
  }
}

TEST(ProductQuantizer, ComparesWithTheWordsOfItsCodes) {
  constexpr size_t kDimension = 24;
  // Three centroids. Vectors are put in the second, which needn't be their nearest.
  auto middles = random_values(3 * kDimension, 1);
  auto partitions = std::make_shared<const Centroids>(middles, kDimension);
  for (auto type : {DistanceType::L2, DistanceType::Cosine, DistanceType::Dot})
    for (ProductParams params : {ProductParams{8, 8}, {8, 4}, {3, 8}, {24, 8}}) {
      size_t words = size_t(1) << params.bits, width = kDimension / params.parts;
      // The codewords are random, not trained: distances must fit the codes however badly these
      // describe the vectors.
      auto codebook = random_values(words * kDimension, 2);
      auto list =
          make_fixed_list(fixed_size_list(item_field(float32()), kDimension), words, make_fixed(float32(), codebook));
      auto quantizer = product_quantizer(type, float32(), kDimension, params, list, partitions).value();
      EXPECT_EQ(quantizer->code_bytes(), params.parts * params.bits / 8);
      // Decodes independently of the quantizer: starts with centroid 1, or with zeros for dot, and
      // adds the codewords that the code names.
      expect_distances_of_codes(*quantizer, type, kDimension, [&](const uint8_t* code) {
        std::vector<float> vector(middles.begin() + kDimension, middles.begin() + 2 * kDimension);
        if (type == DistanceType::Dot) std::ranges::fill(vector, 0);
        for (size_t i = 0; i < kDimension; ++i) {
          size_t part = i / width;
          size_t word = params.bits == 8 ? code[part] : part % 2 ? code[part / 2] >> 4 : code[part / 2] & 15;
          // With 8 parts of 3 items and 8 bits, item 7 is item 1 of part 2, so word w is read at
          // codebook[(2 * 256 + w) * 3 + 1].
          vector[i] += codebook[(part * words + word) * width + i % width];
        }
        return vector;
      });
    }
}

TEST(ProductQuantizer, LearnsWordsThatVectorsAreLike) {
  constexpr size_t kDimension = 16;
  auto vectors = random_values(2000 * kDimension, 5);
  auto words = train_codebook(vectors, kDimension, {.parts = 8, .bits = 8}).value().centroids;
  ASSERT_EQ(words.size(), 256 * kDimension);
  // The codewords of the first part: 256 with 2 items each, which are the first 512 floats.
  Centroids first{std::span<const float>(words).first(512), 2};
  std::vector<uint32_t> which(2000);
  std::vector<float> distances(2000);
  // The stride of 16 compares just the first two items of each vector, those of part 0.
  first.nearest(vectors.data(), 2000, kDimension, which.data(), distances.data());
  // The mean squared distance must be below 0.05. Two items with a variance of 1 each would be
  // about 2 away from a single mean.
  EXPECT_LT(std::accumulate(distances.begin(), distances.end(), 0.f), 2000 * 0.05f);
}

TEST(ProductQuantizer, RefusesParametersThatDoNotFit) {
  std::vector<float> vectors(300 * 8);
  auto error = [&](ProductParams params, size_t rows) {
    return train_codebook(std::span(vectors).first(rows * 8), 8, params).error().message();
  };
  EXPECT_EQ(error({.parts = 3}, 300), "num_sub_vectors must divide vector dimension 8, but got 3");
  EXPECT_EQ(error({.parts = 0}, 300), "num_sub_vectors must divide vector dimension 8, but got 0");
  EXPECT_EQ(error({.parts = 4, .bits = 6}, 300), "ProductQuantization: num_bits 6 not supported");
  // One part divides any dimension, so the earlier check passes and the one for 4 bits is reached.
  EXPECT_EQ(error({.parts = 1, .bits = 4}, 300),
            "PQ: num_sub_vectors must be divisible by 2 for num_bits=4, but got 1");
  // One row fewer than the 2^8 codewords.
  EXPECT_EQ(error({.parts = 2}, 255), "Not enough rows to train PQ. Requires 256 rows but only 255 available");
  EXPECT_FALSE(product_quantizer(DistanceType::L2, float32(), 8, {.parts = 2}, nullptr, nullptr));
}

TEST(ScalarQuantizer, ComparesWithTheStepsOfItsCodes) {
  constexpr size_t kDimension = 37;
  for (auto type : {DistanceType::L2, DistanceType::Cosine, DistanceType::Dot}) {
    auto quantizer = scalar_quantizer(type, float32(), kDimension, {-1, 7}).value();
    // The value that a byte stands for: 0 gives -1 and 255 gives 7, the two bounds.
    auto step = [](float byte) { return -1 + byte * 8 / 255; };
    // The query takes the same steps as the vectors, so its distance to itself is 0.
    constexpr uint32_t kCount = 30;
    auto values = random_values(kCount * kDimension, 7);
    auto items = make_fixed(float32(), values);
    std::vector<uint8_t> bytes(kCount * kDimension);
    quantizer->encode({kCount, *items, values.data(), nullptr}, bytes.data());
    Codes codes = quantizer->open(0, kCount, Buffer::adopt(bytes));
    std::vector<uint32_t> all(kCount);
    std::iota(all.begin(), all.end(), 0);
    std::vector<float> range(kCount), some(kCount), between(kCount);
    // The query is vector 0, so range() and between() from number 0 compare the same pairs and
    // must agree exactly.
    auto scorer = quantizer->scorer(*items->slice(0, kDimension)).value();
    scorer->range(codes, 0, kCount, range.data());
    scorer->some(codes, all, some.data());
    quantizer->between(codes, 0, all, between.data());
    EXPECT_EQ(some, range);
    // between() gives squared L2 for cosine, twice what the scorer gives.
    if (type == DistanceType::Cosine)
      for (float& distance : between) distance /= 2;
    EXPECT_EQ(between, range);
    std::vector<float> decoded(bytes.begin(), bytes.end());
    for (float& value : decoded) value = step(value);
    for (uint32_t i = 0; i < kCount; ++i) {
      float expected = exact_distance(type, std::span(decoded).first(kDimension),
                                      std::span(decoded).subspan(i * kDimension, kDimension));
      EXPECT_NEAR(range[i], expected, 0.001f * (1 + std::abs(expected)));
    }
  }
}

TEST(ScalarQuantizer, TakesTheNearestOfItsSteps) {
  // Encodes the values as a single vector whose dimension is their number.
  auto codes = [](ScalarBounds bounds, std::vector<float> values) {
    auto quantizer = scalar_quantizer(DistanceType::L2, float32(), values.size(), bounds).value();
    std::vector<uint8_t> bytes(values.size());
    quantizer->encode({1, *make_fixed(float32(), values), nullptr, nullptr}, bytes.data());
    return std::vector<int>(bytes.begin(), bytes.end());
  };
  // 0.5 * 255 = 127.5 is rounded up to 128. Values outside the bounds, infinite ones included, get
  // the code of the nearer bound, and NaN gets 0.
  EXPECT_EQ(codes({0, 1}, {0.5f, 1, 2, -3, NAN, INFINITY, -INFINITY, 0}),
            (std::vector{128, 255, 255, 0, 0, 255, 0, 0}));
  // Equal bounds leave no range to divide by; every code is then 0.
  EXPECT_EQ(codes({2, 2}, {2, 9}), (std::vector{0, 0}));
  auto bounds = find_bounds(*make_fixed(float32(), std::vector<float>{1, -2, 0.5f}), 3, DistanceType::L2).value();
  EXPECT_EQ(std::pair(bounds.lower, bounds.upper), std::pair(-2.0, 1.0));
  EXPECT_EQ(scalar_quantizer(DistanceType::L2, float32(), 128, {-1.5, 2}).value()->stored.description,
            R"({"dim":128,"num_bits":8,"bounds":{"start":-1.5,"end":2.0}})");
  EXPECT_FALSE(find_bounds(*make_nulls(int8(), 3), 3, DistanceType::L2));
  EXPECT_FALSE(scalar_quantizer(DistanceType::L2, float32(), 8, {0, INFINITY}));
}

// A few values that are far away must not make all others alike, unless they are what tells vectors apart.
TEST(ScalarQuantizer, KeepsItsStepsFineBesideOutliers) {
  constexpr size_t kWide = 2000;
  auto upper = [](size_t vectors, size_t with_outlier, DistanceType type) {
    auto values = random_values(vectors * kWide, 3);
    // Puts the outlier into the first dimension of the first vectors, one per vector.
    for (size_t i = 0; i < with_outlier; ++i) values[i * kWide] = 1000;
    return find_bounds(*make_fixed(float32(), std::move(values)), kWide, type).value().upper;
  };
  // Outliers in 2 of 50 vectors are cut off. They stay if every vector has one, and for dot even
  // if they are rare.
  EXPECT_LT(upper(50, 2, DistanceType::L2), 10);
  EXPECT_EQ(upper(50, 50, DistanceType::L2), 1000);
  EXPECT_EQ(upper(50, 2, DistanceType::Dot), 1000);
}

// Large items that the steps can show stay apart. Vectors that are longer by far are cut off.
TEST(ScalarQuantizer, KeepsLargeItemsApart) {
  constexpr size_t kWide = 64, kVectors = 6000;
  auto large = random_values(kVectors * kWide, 3), longer = large;
  // 60 of the 6000 vectors get one item of about 33, spread over the first six dimensions with 10
  // in each.
  for (size_t i = 0; i < kVectors; i += 100) large[i * kWide + i / 100 % 6] += 30;
  // 12 vectors become 1000 times as long.
  for (size_t i = 0; i < kVectors; i += 500)
    for (float& item : std::span(longer).subspan(i * kWide, kWide)) item *= 1000;
  auto upper = [](std::vector<float> values) {
    return find_bounds(*make_fixed(float32(), std::move(values)), kWide, DistanceType::L2).value().upper;
  };
  EXPECT_GT(upper(std::move(large)), 30);
  EXPECT_LT(upper(std::move(longer)), 10);
}

TEST(ScalarQuantizer, KeepsItsStepsFineBesideOneLongTail) {
  auto values = random_values(6000 * 64, 3);
  // Only the first dimension gets the long tail: exp(2z) for a standard normal z has a median of
  // 1, but reaches 403 at z = 3. A bound below 60 cuts it at about z = 2.
  for (size_t i = 0; i < values.size(); i += 64) values[i] = std::exp(2 * (values[i] - 3));
  EXPECT_LT(find_bounds(*make_fixed(float32(), values), 64, DistanceType::L2).value().upper, 60);
}

TEST(Quantizers, ClusterBytesByTheirBits) {
  // 0x81 has bits 0 and 7 set, 0x02 has bit 1. The lowest bit comes first in the floats, and the
  // way back must restore the bytes.
  auto bytes = make_fixed(uint8(), std::vector<uint8_t>{0x81, 0x02});
  Buffer floats = to_float32(*bytes);
  EXPECT_EQ(std::vector(floats.as<float>().begin(), floats.as<float>().end()),
            (std::vector<float>{1, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 0, 0}));
  EXPECT_TRUE(equal(*from_float32(floats.as<float>(), uint8()), *bytes));
}

}  // namespace
}  // namespace tamber
