/*
 * Starts a child process, collects what it writes to a pipe, and then reaps it. The timeout
 * becomes the current Stop for the whole call, so that reading and waiting notice it, or a
 * cancellation, in the same way. If either step fails, the child's process group is killed before
 * its error is returned.
 */
#include "platform/runtime/program.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/base/environment.h"
#include "platform/runtime/stop.h"

namespace tamber::platform {
namespace {

constexpr size_t kMaxOutput = 1 << 20;

// The result points into `texts`, which must stay alive and unchanged while it is used. The null
// at the end marks the end of the list for posix_spawn().
std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> list;
  for (std::string& text : texts) list.push_back(text.data());
  list.push_back(nullptr);
  return list;
}

// Starts the program in a process group of its own, so that its child processes can be killed with it.
int spawn(pid_t& child, std::vector<std::string> command, int output) {
  posix_spawn_file_actions_t files;
  posix_spawnattr_t attributes;
  posix_spawn_file_actions_init(&files);
  posix_spawnattr_init(&attributes);
  posix_spawn_file_actions_addopen(&files, 0, "/dev/null", O_RDONLY, 0);
  // The copy made by dup2 doesn't inherit O_CLOEXEC, so the program keeps descriptor 1 while both
  // original ends close on exec.
  posix_spawn_file_actions_adddup2(&files, output, 1);
  posix_spawn_file_actions_addopen(&files, 2, "/dev/null", O_WRONLY, 0);
  // Reset signals: Node.js ignores some, and its threads block others.
  sigset_t none, usual;
  sigemptyset(&none);
  sigemptyset(&usual);
  sigaddset(&usual, SIGPIPE);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &usual);
  // 0 makes the child's pid the id of its new group, which is why run_program() can kill the group
  // as -child.
  posix_spawnattr_setpgroup(&attributes, 0);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETPGROUP);
  std::vector<std::string> variables = environment_lines();
  int code = posix_spawn(&child, command[0].c_str(), &files, &attributes, pointers(command).data(),
                         pointers(variables).data());
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  return code;
}

Result<std::string> read_to_end(int input) {
  std::string text;
  char bytes[4096];
  while (true) {
    TRY(Stop::current().check());
    pollfd ready{input, POLLIN, 0};
    // Waits at most 50 ms, so that a silent program can't keep the check above from running.
    if (::poll(&ready, 1, 50) <= 0) continue;
    ssize_t got = ::read(input, bytes, sizeof bytes);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return text;
    text.append(bytes, got);
    if (text.size() > kMaxOutput) return fail(kSystem, "", "it writes without end");
  }
}

}  // namespace

Result<std::string> run_program(const std::vector<std::string>& command, std::chrono::seconds timeout) {
  auto failed = [&](std::string why) { return fail(kSystem, command[0], "running the program: " + std::move(why)); };
  CancellationScope limit(Stop::within(timeout));
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return failed(std::strerror(errno));
  pid_t child = 0;
  int code = spawn(child, command, ends[1]);
  ::close(ends[1]);
  // Our write end must be closed by now: while it is open, read() can't report the end of the
  // output.
  Result<std::string> output = code == 0 ? read_to_end(ends[0]) : failed(std::strerror(code));
  ::close(ends[0]);
  if (code != 0) return output;
  if (!output) ::kill(-child, SIGKILL);
  int status = 0;
  pid_t ended;
  // Polls while the program may still run normally. After a kill, output holds an error, and
  // waitpid() blocks until the child is reaped.
  while ((ended = ::waitpid(child, &status, output ? WNOHANG : 0)) <= 0) {
    if (ended < 0 && errno != EINTR) return output;  // there is no status if this process ignores SIGCHLD
    // The program may have closed its output and still run.
    if (auto waited = pause(std::chrono::milliseconds(5)); output && !waited) {
      ::kill(-child, SIGKILL);
      output = std::unexpected(std::move(waited).error());
    }
  }
  if (!output) return output;
  if (!WIFEXITED(status)) return failed("it was killed");
  if (int ended = WEXITSTATUS(status)) return failed("it ended with status " + std::to_string(ended));
  return output;
}

}  // namespace tamber::platform
