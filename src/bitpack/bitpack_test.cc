/*
 * Checks the chunk packer in three ways: against a slow packer that places single bits, against
 * fixed expected words, and with arguments that must be refused. The typed test packs random
 * values at each width, compares the result with pack_slowly, and unpacks it again, with guard
 * words around both outputs. The fixed chunks don't depend on pack_slowly, so they also notice a
 * change made to both packers at once.
 */
#include "bitpack/bitpack.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

namespace tamber {
namespace {

template <class Word>
std::span<const uint8_t> bytes_of(const std::vector<Word>& words) {
  // Only a view: the vector must outlive it and must not grow meanwhile.
  return {reinterpret_cast<const uint8_t*>(words.data()), words.size() * sizeof(Word)};
}
template <class Word>
std::span<uint8_t> room_of(std::vector<Word>& words) {
  return {reinterpret_cast<uint8_t*>(words.data()), words.size() * sizeof(Word)};
}

// Reference implementation of the layout, bit by bit.
template <class Word>
std::vector<Word> pack_slowly(size_t width, const std::vector<Word>& values) {
  // Lanes are independent bit streams, interleaved word by word: 128 lanes of 8-bit words, or 16
  // lanes of 64-bit words.
  constexpr size_t kBits = sizeof(Word) * 8, kLanes = 1024 / kBits;
  constexpr size_t kOrder[] = {0, 4, 2, 6, 1, 5, 3, 7};
  std::vector<Word> packed(width * kLanes);
  for (size_t lane = 0; lane < kLanes; ++lane)
    for (size_t row = 0; row < kBits; ++row)
      for (size_t bit = 0; bit < width; ++bit) {
        // Rows step by 128 values within a group of eight, and kOrder picks the start of the
        // group. For 64-bit words, row 21 of lane 2 is value 2 * 16 + 5 * 128 + 2 = 674.
        Word value = values[kOrder[row / 8] * 16 + row % 8 * 128 + lane];
        size_t at = row * width + bit;
        packed[at / kBits * kLanes + lane] |= static_cast<Word>((value >> bit & 1)) << at % kBits;
      }
  return packed;
}

template <class Word>
class Bitpack : public testing::Test {};
using Words = testing::Types<uint8_t, uint16_t, uint32_t, uint64_t>;
TYPED_TEST_SUITE(Bitpack, Words);

TYPED_TEST(Bitpack, EveryWidthKeepsTheLowestBitsInTheirPlaces) {
  using Word = TypeParam;
  constexpr size_t kBits = sizeof(Word) * 8;
  std::mt19937_64 random(1);
  std::vector<Word> values(1024);
  for (Word& value : values) value = static_cast<Word>(random());
  for (size_t width = 1; width <= kBits; ++width) {
    // One word more on each side, which nothing may touch.
    std::vector<Word> packed(width * 1024 / kBits + 2, Word(0xA5)), back(1026, Word(0xA5));
    // Exactly the packed size, starting after the front guard word.
    auto inner = room_of(packed).subspan(sizeof(Word), packed_size(width));
    ASSERT_TRUE(pack_chunk(kBits, width, bytes_of(values), inner));
    std::vector<Word> expected = pack_slowly(width, values);
    ASSERT_TRUE(std::equal(expected.begin(), expected.end(), packed.begin() + 1)) << width;
    ASSERT_TRUE(unpack_chunk(kBits, width, inner, room_of(back).subspan(sizeof(Word), 1024 * sizeof(Word))));
    // The left shift and the cast drop the high bits, and the right shift brings the rest back.
    // For 8 bits and width 3, 0xA5 becomes 0xA0 and then 5. Without the cast, small words would
    // keep their high bits, since they are promoted to int.
    for (size_t i = 0; i < 1024; ++i)
      ASSERT_EQ(back[i + 1], static_cast<Word>(values[i] << (kBits - width)) >> (kBits - width)) << width << " " << i;
    for (Word edge : {packed.front(), packed.back(), back.front(), back.back()}) ASSERT_EQ(edge, Word(0xA5));
  }
}

// Bytes that files hold.
TEST(BitpackFormat, KnownChunks) {
  std::vector<uint8_t> bytes(1024), packed(384), expected(384);
  for (size_t i = 0; i < 8; ++i) bytes[i * 128] = std::array{5, 3, 6, 1, 7, 2, 4, 0}[i];
  // The eight values are lane 0, lowest bit first. 5, 3 and the low two bits of 6 fill the first
  // byte, 0x9D; the next byte of the lane comes 128 bytes later, after those of the other lanes.
  expected[0] = 0x9D, expected[128] = 0x73, expected[256] = 0x11;
  ASSERT_TRUE(pack_chunk(8, 3, bytes, packed));
  EXPECT_EQ(packed, expected);

  std::vector<uint64_t> words(1024), split(48), halves(48);
  words[674] = 5;
  // Value 674 is row 21 of lane 2, so its three bits are 63 to 65 of the lane. The lowest bit of 5
  // ends word 2, and the highest is bit 1 of word 2 + 16 = 18.
  halves[2] = uint64_t(1) << 63, halves[18] = 2;
  ASSERT_TRUE(pack_chunk(64, 3, bytes_of(words), room_of(split)));
  EXPECT_EQ(split, halves);
}

TEST(BitpackFormat, RefusesWhatDoesNotFit) {
  std::vector<uint32_t> values(1024), packed(32 * 3);
  // True only if packing and unpacking both refuse.
  auto refused = [&](size_t bits, size_t width, size_t value_bytes, size_t packed_bytes) {
    return !pack_chunk(bits, width, bytes_of(values).first(value_bytes), room_of(packed).first(packed_bytes)) &&
           !unpack_chunk(bits, width, bytes_of(packed).first(packed_bytes), room_of(values).first(value_bytes));
  };
  EXPECT_FALSE(refused(32, 3, 4096, 384));
  EXPECT_TRUE(refused(32, 0, 4096, 384));
  EXPECT_TRUE(refused(32, 33, 4096, 384));
  // A width whose size in bytes would wrap around in size_t.
  EXPECT_TRUE(refused(32, SIZE_MAX, 4096, 384));
  EXPECT_TRUE(refused(24, 3, 4096, 384));
  EXPECT_TRUE(refused(32, 3, 4095, 384));
  EXPECT_TRUE(refused(32, 3, 4096, 383));
}

}  // namespace
}  // namespace tamber
