// Tests that run a part of themselves in other processes.
#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "platform/base/error.h"
#include "platform/base/random.h"

namespace tamber {

class Processes : public testing::Test {
 protected:
  Processes() { std::filesystem::create_directories(folder_); }
  ~Processes() override {
    if (!given_) std::filesystem::remove_all(folder_);
  }

  // Processes that a test starts work in its folder, and may be killed at any moment.
  const char* const given_ = getenv("TAMBER_TEST_FOLDER");
  const std::string folder_ = given_ ? given_ : fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
};

// Starts this program again to run one of the tests below whose names begin with DISABLED_.
inline pid_t start(const std::string& test, const std::string& folder, const std::string& number, bool traced = false) {
  std::string filter = "--gtest_filter=Processes.DISABLED_" + test;
  std::vector<std::string> settings = {"TAMBER_TEST_FOLDER=" + folder, "TAMBER_TEST_NUMBER=" + number};
  std::vector<char*> environment;
  for (char** one = environ; *one; ++one) environment.push_back(*one);
  for (auto& one : settings) environment.push_back(one.data());
  environment.push_back(nullptr);
  std::string program = std::filesystem::read_symlink("/proc/self/exe");
  char run_disabled[] = "--gtest_also_run_disabled_tests", brief[] = "--gtest_brief=1";
  char* arguments[] = {program.data(), filter.data(), run_disabled, brief, nullptr};
  pid_t child = fork();
  if (child == 0) {
    if (traced) ptrace(PTRACE_TRACEME, 0, 0, 0);
    execve(program.c_str(), arguments, environment.data());
    _exit(127);
  }
  return child;
}

// Whether it ended well.
inline bool join(pid_t child) {
  int status;
  return waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

}  // namespace tamber
