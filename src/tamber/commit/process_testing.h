// Fixture for tests that run parts of themselves in child processes, and kill these.
#pragma once

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/user.h>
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

  // Child processes work in the test's folder. They may be killed, so only the test removes it.
  const char* const given_ = getenv("TAMBER_TEST_FOLDER");
  const std::string folder_ = given_ ? given_ : fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
};

// Runs the test Processes.DISABLED_`test` in a new process of this program.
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

// Waits for the process. Whether it exited with 0.
inline bool join(pid_t child) {
  int status;
  return waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

inline bool changes_files(const user_regs_struct& call) {
  switch (call.orig_rax) {
    case SYS_openat: return call.rdx & (O_WRONLY | O_RDWR | O_CREAT);
    case SYS_write:
    case SYS_pwrite64:
    case SYS_writev:
    case SYS_rename:
    case SYS_renameat:
    case SYS_renameat2:
    case SYS_link:
    case SYS_linkat:
    case SYS_unlink:
    case SYS_unlinkat:
    case SYS_mkdir:
    case SYS_mkdirat:
    case SYS_ftruncate:
    case SYS_fallocate:
    case SYS_fsync:
    case SYS_fdatasync: return true;
    default: return false;
  }
}

// Runs a traced process up to its n-th system call that may change files, and kills it just before. False if it exited
// earlier.
inline bool kill_at(pid_t child, int n) {
  int status;
  waitpid(child, &status, 0);
  ptrace(PTRACE_SETOPTIONS, child, 0, PTRACE_O_TRACESYSGOOD | PTRACE_O_TRACECLONE | PTRACE_O_EXITKILL);
  ptrace(PTRACE_SYSCALL, child, 0, 0);
  for (int seen = 0;;) {
    pid_t thread = waitpid(-1, &status, __WALL | __WNOTHREAD);
    if (thread < 0) return false;
    if (WIFEXITED(status) || WIFSIGNALED(status)) {
      if (thread == child) return false;
      continue;
    }
    int signal = WSTOPSIG(status);
    if (signal == (SIGTRAP | 0x80)) {
      user_regs_struct registers;
      ptrace(PTRACE_GETREGS, thread, 0, &registers);
      bool entry = static_cast<long>(registers.rax) == -ENOSYS;
      if (entry && changes_files(registers) && ++seen == n) {
        kill(child, SIGKILL);
        // The main thread can be waited for only after all others.
        for (pid_t gone = thread; gone > 0 && !(gone == child && WIFSIGNALED(status));)
          gone = waitpid(-1, &status, __WALL | __WNOTHREAD);
        return true;
      }
      signal = 0;
    } else if (signal == SIGTRAP || signal == SIGSTOP) {
      signal = 0;
    }
    ptrace(PTRACE_SYSCALL, thread, 0, signal);
  }
}

}  // namespace tamber
