#include "tamber/commit/auto_cleanup.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace tamber {
namespace {

using namespace std::chrono_literals;

TEST(AutoCleanup, Durations) {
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

TEST(AutoCleanup, DueEveryNthVersionThatAsksForIt) {
  struct Case {
    int line;
    uint64_t version;
    Metadata config;
    std::string_view expected;
  };
  auto settings = [](std::string interval, std::string age) {
    return Metadata{{std::string(kCleanupInterval), interval}, {std::string(kCleanupOlderThan), age}};
  };
  const Case cases[] = {
      {__LINE__, 40, settings("20", "2h"), "7200s"},
      {__LINE__, 41, settings("20", "2h"), "no"},
      {__LINE__, 40, settings("+20", "2h"), "7200s"},
      {__LINE__, 40, settings("0", "2h"), "no"},
      {__LINE__, 40, settings(" 20", "2h"), "invalid digit found in string"},
      {__LINE__, 40, settings("", "2h"), "cannot parse integer from empty string"},
      {__LINE__, 40, settings("99999999999999999999", "2h"), "number too large to fit in target type"},
      {__LINE__, 40, settings("x", "y"), "expected number at 0"},
      {__LINE__, 40, {{std::string(kCleanupInterval), "x"}}, "no"},
  };
  for (auto& c : cases) {
    Manifest manifest;
    manifest.version = c.version;
    manifest.config = c.config;
    auto due = cleanup_due(manifest);
    std::string seen = !due    ? due.error().message()
                       : !*due ? "no"
                               : fmt::format("{}s", std::chrono::duration_cast<std::chrono::seconds>(**due).count());
    EXPECT_TRUE(seen.ends_with(c.expected)) << "line " << c.line << ": " << seen;
  }
}

}  // namespace
}  // namespace tamber
