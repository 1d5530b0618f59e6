#include "tamber-index/text/posting_codec.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <numeric>

#include "platform/base/random.h"

namespace tamber {
namespace {

std::string hex(std::string_view bytes) {
  std::string text;
  for (uint8_t byte : bytes) text += fmt::format("{:02x}", byte);
  return text;
}

std::string stored(float score, const std::vector<uint32_t>& documents, const std::vector<uint32_t>& frequencies) {
  MutableBuffer block;
  append_block(block, score, documents, frequencies);
  return std::string(std::move(block).freeze().text());
}

std::string repeated(std::string_view text, size_t count) {
  std::string result;
  while (count--) result += text;
  return result;
}

// The byte format that other programs use, too.
TEST(PostingCodec, writes_the_known_bytes) {
  EXPECT_EQ(hex(stored(0.5f, {3, 9}, {2, 1})), "0000003f03000000090000000200000001000000");

  std::vector<uint32_t> ascending(128);
  std::iota(ascending.begin(), ascending.end(), 0);
  std::string packed = "feffffff" + repeated("ff", 12);
  EXPECT_EQ(hex(stored(1, ascending, std::vector<uint32_t>(128, 1))),
            "0000803f"
            "00000000"
            "01" +
                packed + "01" + repeated("ff", 16));

  std::vector<uint32_t> cycle(128);
  for (size_t i = 0; i < 128; ++i) cycle[i] = i % 8;
  EXPECT_EQ(hex(stored(1, ascending, cycle)).substr(50, 34), "0320088220699aa669b22ccbb2fbbeeffb");

  BytesBuilder<int64_t> runs(large_binary());
  ASSERT_TRUE(append_positions(runs, std::vector<uint32_t>{2, 7, 9}));
  ASSERT_TRUE(append_positions(runs, ascending));
  ASSERT_TRUE(append_positions(runs, {}));
  auto values = std::move(runs).finish();
  std::vector<std::string> found;
  for (size_t i = 0; i < values->length; ++i) found.push_back(hex(values->text(i)));
  EXPECT_EQ(found, (std::vector<std::string>{"03000000", "020000000700000009000000", "80000000",
                                             "00000000"
                                             "01" +
                                                 packed,
                                             "00000000"}));
}

TEST(PostingCodec, gives_back_what_it_took) {
  auto& random = thread_random();
  for (size_t width = 0; width <= 25; ++width)
    for (size_t count : {1u, 127u, 128u}) {
      std::vector<uint32_t> documents(count), frequencies(count), found(128);
      uint32_t at = random() % 100;
      for (size_t i = 0; i < count; ++i) {
        documents[i] = at += 1 + random() % (1u << width);
        frequencies[i] = static_cast<uint32_t>(random()) >> width;
      }
      auto block = stored(2, documents, frequencies);
      ASSERT_TRUE(check_block(block, count, documents[0] - int64_t(1), at + 1));
      EXPECT_FALSE(check_block(block, count, documents[0], at + 1));
      EXPECT_FALSE(check_block(block, count, -1, at));
      EXPECT_FALSE(check_block(std::string_view(block).substr(0, block.size() - 1), count, -1, at + 1) &&
                   block.size() > 4);
      const auto* bytes = reinterpret_cast<const uint8_t*>(block.data());
      EXPECT_EQ(block_header(bytes).first_document, documents[0]);
      unpack_documents(bytes, count, found.data());
      EXPECT_TRUE(std::equal(documents.begin(), documents.end(), found.begin()));
      unpack_frequencies(bytes, count, found.data());
      EXPECT_TRUE(std::equal(frequencies.begin(), frequencies.end(), found.begin()));
    }

  for (size_t count : {0u, 3u, 128u, 300u}) {
    std::vector<uint32_t> positions(count), found;
    for (auto& position : positions) position = random();  // in no order
    BytesBuilder<int64_t> runs(large_binary());
    ASSERT_TRUE(append_positions(runs, positions));
    auto values = std::move(runs).finish();
    EXPECT_TRUE(read_positions(TextColumn<int64_t>(*values), 0, values->length, found));
    EXPECT_EQ(found, positions);
    EXPECT_FALSE(read_positions(TextColumn<int64_t>(*values), 0, values->length - 1, found));
  }
}

}  // namespace
}  // namespace tamber
