#include "platform/base/log.h"

#include <fmt/chrono.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <regex>
#include <thread>

#include "platform/base/testing.h"

namespace tamber::platform {
namespace {

constexpr LogTarget kOuter{"tamber"}, kInner{"tamber::io"};

// File names and tags come from others, who must not be able to forge log lines.
TEST(LogDeathTest, EscapesControlCharacters) {
  auto log = [] {
    log_warning(kOuter, "the tag \"{}\" é", "a\n2026-01-01 error\x1b[2J\xc2\x9b");
    std::_Exit(0);
  };
  EXPECT_EXIT(log(), testing::ExitedWithCode(0),
              "^[0-9]{4}-[01][0-9]-[0-3][0-9]T[0-2][0-9]:[0-5][0-9]:[0-5][0-9]\\.[0-9]{3}Z "
              R"(warning tamber: the tag "a\\n2026-01-01 error\\x1b\[2J\\x9b" é)"
              "\n$");
}

TEST(LogDeathTest, WarnsOfRulesWithoutALevel) {
  auto log = [] {
    ScopedEnvironment rules("TAMBER_LOG", "nonsense,tamber::io=debug");
    log_debug(kOuter, "a");
    log_debug(kInner, "b");
    std::_Exit(0);
  };
  EXPECT_EXIT(log(), testing::ExitedWithCode(0),
              "^[^\n]*TAMBER_LOG: ignoring 'nonsense'[^\n]*\n[^\n]*tamber::io: b\n$");
}

TEST(Log, HasOneWarningOfAVariableThatIsNoNumber) {
  ScopedEnvironment size("TAMBER_CACHE_SIZE", "100M");
  testing::internal::CaptureStderr();
  for (int i = 0; i < 2; ++i) EXPECT_EQ(environment_number("TAMBER_CACHE_SIZE", 7), 7u);
  std::string logged = testing::internal::GetCapturedStderr();
  EXPECT_TRUE(logged.contains("TAMBER_CACHE_SIZE is set to '100M'")) << logged;
  EXPECT_EQ(std::ranges::count(logged, '\n'), 1) << logged;
}

TEST(Log, TimesAreInUtc) {
  auto hour = [] { return fmt::format("{:%Y-%m-%dT%H}", fmt::gmtime(std::time(nullptr))); };
  ::setenv("TZ", "Asia/Tokyo", 1);
  ::tzset();
  testing::internal::CaptureStderr();
  std::string before = hour();
  log_warning(kOuter, "");
  std::string logged = testing::internal::GetCapturedStderr().substr(0, before.size());
  ::unsetenv("TZ");
  ::tzset();
  EXPECT_TRUE(logged == before || logged == hour()) << logged;
}

TEST(Log, LinesOfSeveralThreadsDontMix) {
  constexpr int kThreads = 8, kLines = 200;
  testing::internal::CaptureStderr();
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
      threads.emplace_back([thread] {
        for (int i = 0; i < kLines; ++i) log_warning(kOuter, "{}", std::string(100, static_cast<char>('a' + thread)));
      });
  }
  std::string output = testing::internal::GetCapturedStderr();
  static const std::regex line("[^ ]+ warning tamber: (.)\\1{99}\n");
  EXPECT_EQ(std::distance(std::sregex_iterator(output.begin(), output.end(), line), {}), kThreads * kLines);
}

}  // namespace
}  // namespace tamber::platform
