/*
 * Runs real shell commands to test run_program(): first its output and error texts, then that a
 * timeout or a dropped task ends programs that would sleep for a minute.
 */
#include "platform/runtime/program.h"

#include <gtest/gtest.h>

#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

using namespace std::chrono_literals;

std::string run(const std::string& line) {
  auto output = run_program({"/bin/sh", "-c", line}, 10s);
  return output ? *output : output.error().display();
}

TEST(Program, SaysWhatBecameOfIt) {
  // b goes to /dev/null, and cat ends at once because its input is empty.
  EXPECT_EQ(run("echo a; echo b >&2; cat"), "a\n");
  EXPECT_EQ(run("echo secret; exit 3"), "/bin/sh: running the program: it ended with status 3");
  EXPECT_EQ(run("kill -9 $$"), "/bin/sh: running the program: it was killed");
  EXPECT_TRUE(run_program({"/no/such/program"}, 1s).error().message().contains("No such file"));
}

// Also what it started, which keeps our end of the pipe open.
TEST(Program, EndsWhenNobodyWaitsForIt) {
  auto began = std::chrono::steady_clock::now();
  EXPECT_TRUE(run_program({"/bin/sh", "-c", "sleep 60 & sleep 60"}, 1s).error().is(kTimedOut));
  // Closes its output first, so the timeout strikes while waiting for the exit, not while reading.
  EXPECT_TRUE(run_program({"/bin/sh", "-c", "exec >&-; sleep 60"}, 1s).error().is(kTimedOut));
  {
    Task<std::string> dropped(jobs(), [] { return run_program({"/bin/sleep", "60"}, 60s); });
  }
  EXPECT_LT(std::chrono::steady_clock::now() - began, 20s);
}

}  // namespace
}  // namespace tamber::platform
