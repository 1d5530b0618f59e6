// Environment variables.
//
// JavaScript may assign `process.env.X` at any time, which calls setenv(), and a concurrent getenv() is undefined
// behaviour. So the environment is copied once, and everything reads the copy.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tamber::platform {

// Copies the environment, if that wasn't done yet. The addon calls this on the JavaScript thread before anything else;
// otherwise the first read does it.
void snapshot_environment();

// The value of a variable; nullopt if it isn't set. The text stays valid.
std::optional<std::string_view> environment(std::string_view name);

// All variables as "NAME=value", for child processes.
std::vector<std::string> environment_lines();

// The directory for temporary files: TMPDIR, otherwise "/tmp".
std::string temporary_directory();

// An integer variable: decimal digits with an optional "+". If the value is invalid or outside of [min, max], logs a
// warning, once for each variable, and returns `default_value`.
uint64_t environment_number(std::string_view name, uint64_t default_value, uint64_t min = 0, uint64_t max = UINT64_MAX);

// Changes a variable of the copy, and returns its old value. Only for tests (testing.h).
std::optional<std::string> exchange_environment(const std::string& name, std::optional<std::string> value);

}  // namespace tamber::platform
