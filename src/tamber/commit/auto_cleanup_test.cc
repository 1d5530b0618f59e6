#include "tamber/commit/auto_cleanup.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace tamber {
namespace {

using namespace std::chrono_literals;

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
