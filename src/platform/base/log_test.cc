#include "platform/base/log.h"

#include <gtest/gtest.h>

#include "platform/base/environment.h"

namespace tamber::platform {
namespace {

// Whoever writes a table's files must not write lines of the log.
TEST(LogDeathTest, WhatIsLoggedStaysInItsLine) {
  auto log = [] {
    log_warning("tamber", "the tag \"{}\" é", "a\n2026-01-01 error\x1b[2J\xc2\x9b");
    std::_Exit(0);
  };
  EXPECT_EXIT(log(), testing::ExitedWithCode(0), R"(warning tamber: the tag "a\\n2026-01-01 error\\x1b\[2J\\x9b" é)");
}

TEST(LogDeathTest, WarnsOfRulesWithoutALevel) {
  auto log = [] {
    ScopedEnvironment rules("TAMBER_LOG", "nonsense,tamber::io=debug");
    log_debug("tamber", "a");
    log_debug("tamber::io", "b");
    std::_Exit(0);
  };
  EXPECT_EXIT(log(), testing::ExitedWithCode(0),
              "^[^\n]*TAMBER_LOG: ignoring 'nonsense'[^\n]*\n[^\n]*tamber::io: b\n$");
}

}  // namespace
}  // namespace tamber::platform
