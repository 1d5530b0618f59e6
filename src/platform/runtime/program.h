// Running other programs.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "platform/base/error.h"

namespace tamber::platform {

// What a program writes to its standard output before it ends with success. `command` is the file of the program and
// its arguments, which no shell reads; the program gets our environment, nothing to read, and no place to complain. It
// is killed, with what it started, when it takes too long or the work is to stop. Its output may be secret, and is in
// no error.
Result<std::string> output_of(const std::vector<std::string>& command, std::chrono::seconds most);

}  // namespace tamber::platform
