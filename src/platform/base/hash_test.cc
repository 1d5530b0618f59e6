#include "platform/base/hash.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

namespace tamber::platform {
namespace {

// Similar texts: in each length one byte after the other changes.
TEST(Hash, DependsOnEveryByteAndTheLength) {
  std::set<size_t> hashes;
  size_t texts = 0;
  for (size_t size = 0; size < 70; ++size) {
    std::string text(size, '\0');
    hashes.insert(Hasher()(text)), ++texts;
    for (char& changed : text)
      for (char value : {'\1', '\x80'}) {
        changed = value;
        hashes.insert(Hasher()(text)), ++texts;
        changed = '\0';
      }
  }
  EXPECT_EQ(hashes.size(), texts);
}

TEST(Hash, DiffersInEachProcess) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, not a copy of this one
  std::set<int> texts, numbers;
  for (int process = 0; process < 6; ++process) {
    EXPECT_EXIT(
        _exit(Hasher()("text") & 0xFF), [&](int status) { return texts.insert(status).second || true; }, "");
    EXPECT_EXIT(
        _exit(Hasher().spread(1) >> 56), [&](int status) { return numbers.insert(status).second || true; }, "");
  }
  EXPECT_GT(texts.size(), 1);
  EXPECT_GT(numbers.size(), 1);
}

}  // namespace
}  // namespace tamber::platform
