#include "tamber-index/vector/quantizer.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "tamber-index/vector/flat.h"

namespace tamber {
namespace {

TEST(FlatQuantizer, ComparesRowsWithQueriesAndEachOther) {
  for (auto [type, item] : {std::pair(DistanceType::L2, float32()),
                            {DistanceType::L2, float16()},
                            {DistanceType::Cosine, float64()},
                            {DistanceType::Cosine, float32()},
                            {DistanceType::Dot, float32()},
                            {DistanceType::Hamming, uint8()}}) {
    auto vectors = parse_array(item, "[1, 2, 0,  4, 6, 1,  3, 3, 3,  0, 9, 1,  2, 2, 5,  7, 1, 1]").value();
    Codes codes{.count = 6, .bytes = vectors->values};
    auto quantizer = flat_quantizer(type, item, 3).value();
    auto one = vectors->slice(3, 3);
    std::vector<float> exact(6), all(6), some(6), between(6);
    QueryVector::make(type, *one).value().distances(vectors->values.data(), 6, exact.data());
    auto scorer = quantizer->scorer(*one).value();
    scorer->range(codes, 0, 2, all.data());
    scorer->range(codes, 2, 4, all.data() + 2);
    EXPECT_EQ(all, exact);
    const uint32_t kBackwards[] = {5, 4, 3, 2, 1, 0};
    scorer->some(codes, kBackwards, some.data());
    quantizer->between(codes, 1, kBackwards, between.data());
    std::ranges::reverse(some);
    EXPECT_EQ(some, exact);
    EXPECT_EQ(between, (std::vector(exact.rbegin(), exact.rend())));
  }
  auto quantizer = flat_quantizer(DistanceType::L2, float32(), 3).value();
  EXPECT_FALSE(quantizer->scorer(*make_nulls(float32(), 2)));
  EXPECT_FALSE(quantizer->scorer(*make_nulls(float64(), 3)));
  EXPECT_FALSE(flat_quantizer(DistanceType::Hamming, float32(), 3));
}

}  // namespace
}  // namespace tamber
