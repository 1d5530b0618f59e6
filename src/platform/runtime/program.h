// Runs other programs.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "platform/base/error.h"

namespace tamber::platform {

// Runs a program and returns its standard output. Fails if it doesn't exit with status 0. `command` is the path of the
// program and its arguments; no shell is involved. The program gets our environment, and its standard input and
// standard error are /dev/null. On timeout or cancellation it is killed, with its child processes. Errors never contain
// its output, which may be a secret.
Result<std::string> run_program(const std::vector<std::string>& command, std::chrono::seconds timeout);

}  // namespace tamber::platform
