#include "platform/base/json.h"

#include <gtest/gtest.h>

namespace tamber::platform {
namespace {

TEST(UntrustedJson, IsNoDeeperThanItCanBeCopied) {
  auto nested = [](size_t levels) { return std::string(levels, '[') + std::string(levels, ']'); };
  EXPECT_FALSE(parse_untrusted_json(nested(100)).is_discarded());
  EXPECT_TRUE(parse_untrusted_json(nested(101)).is_discarded());
  EXPECT_TRUE(parse_untrusted_json(nested(1'000'000)).is_discarded());
  EXPECT_TRUE(parse_untrusted_json("[1").is_discarded());
  // Brackets in texts are none.
  EXPECT_EQ(parse_untrusted_json(R"(["\"[", ")" + std::string(200, '{') + R"("])").size(), 2u);
}

}  // namespace
}  // namespace tamber::platform
