#include "tamber-core/duration.h"

#include <gtest/gtest.h>

namespace tamber {
namespace {

using namespace std::chrono_literals;

TEST(Duration, IsReadFromText) {
  struct Case {
    std::string_view text;
    std::optional<std::chrono::nanoseconds> expected;
    std::string_view error = "";
  };
  const Case cases[] = {
      {"14days", 14 * 24h},
      {" 1h 30min ", 90min},
      {"1 0m", 10min},
      {"1M1y", 34'187'616s},
      {"5ns2us", 2005ns},
      {"1000000years", std::chrono::nanoseconds::max()},
      {"", {}, "value was empty"},
      {"10", {}, "time unit needed, for example 10sec or 10ms"},
      {"x", {}, "expected number at 0"},
      {"1d-2h", {}, "invalid character at 2"},
      {"3parsecs", {}, "unknown time unit \"parsecs\""},
      {"99999999999999999999s", {}, "number is too large"},
  };
  for (auto& c : cases) {
    auto duration = parse_duration(c.text);
    if (c.expected)
      EXPECT_EQ(duration.value_or(-1ns), *c.expected) << c.text;
    else
      EXPECT_TRUE(!duration && duration.error().message().starts_with(c.error)) << c.text;
  }
}

}  // namespace
}  // namespace tamber
