#include "tamber-index/text/dictionary.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/base/random.h"
#include "platform/base/unicode.h"

namespace tamber {
namespace {

Dictionary dictionary_of(const std::set<std::string>& tokens) {
  std::vector<uint32_t> ids;
  for (size_t i = 0; i < tokens.size(); ++i) ids.push_back(tokens.size() - 1 - i);
  auto batch = RecordBatch::make(schema({field("_token", utf8(), false), field("_token_id", uint32(), false)}),
                                 {make_text({tokens.begin(), tokens.end()}), make_fixed(uint32(), ids)});
  return Dictionary::make(*batch, tokens.size()).value();
}

size_t distance(std::string_view left, std::string_view right) {
  std::u32string a, b;
  for (size_t at = 0; at < left.size();) a += next_character(left, at);
  for (size_t at = 0; at < right.size();) b += next_character(right, at);
  std::vector<size_t> row(b.size() + 1);
  for (size_t j = 0; j < row.size(); ++j) row[j] = j;
  for (size_t i = 1; i <= a.size(); ++i) {
    size_t diagonal = std::exchange(row[0], i);
    for (size_t j = 1; j <= b.size(); ++j)
      diagonal = std::exchange(row[j], std::min({diagonal + (a[i - 1] != b[j - 1]), row[j] + 1, row[j - 1] + 1}));
  }
  return row.back();
}

TEST(Dictionary, finds_what_is_meant) {
  auto& random = thread_random();
  std::string_view letters[] = {"a", "b", "c", "é", "日"};
  auto word = [&] {
    std::string text;
    for (size_t length = random() % 7; length--;) text += letters[random() % 5];
    return text;
  };
  std::set<std::string> tokens;
  while (tokens.size() < 1500) tokens.insert(word());
  auto dictionary = dictionary_of(tokens);
  for (size_t i = 0; i < 300; ++i) {
    auto wanted = word();
    uint32_t max_edits = 1 + random() % 3;
    size_t prefix = random() % 4, most = random() % 2 ? 5 : 10'000;
    std::vector<std::string> expected, found;
    for (const auto& token : tokens)
      if (distance(wanted, token) <= max_edits && token.starts_with(wanted.substr(0, prefix)) && expected.size() < most)
        expected.push_back(token);
    for (size_t place : FuzzyMatcher(wanted, max_edits, prefix).find(dictionary, most))
      found.emplace_back(dictionary[place]);
    ASSERT_EQ(found, expected) << wanted << " " << max_edits << " " << prefix;

    auto place = dictionary.find(wanted);
    ASSERT_EQ(place.has_value(), tokens.contains(wanted));
    if (place) {
      EXPECT_EQ(dictionary.id(*place), tokens.size() - 1 - *place);
    }
  }
  EXPECT_FALSE(FuzzyMatcher("colour", 1).matches("colors"));
  EXPECT_TRUE(FuzzyMatcher("colour", UINT32_MAX).matches("color"));
}

}  // namespace
}  // namespace tamber
