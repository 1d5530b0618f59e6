// Settings from the process environment.
//
// JavaScript may assign `process.env.X` at any moment, which calls setenv; a getenv on another thread at that moment is
// undefined behaviour. So the environment is copied once, on the JavaScript thread at the first call, and everybody
// reads the copy.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tamber::platform {

// Copies the environment. The first call decides; later ones do nothing. Reading takes the copy itself when nobody has.
void snapshot_environment();

// The value of a variable, or nothing when it is not set. Never changes after the snapshot.
std::optional<std::string_view> environment(std::string_view name);

// All of it as "NAME=value", for programs that we start.
std::vector<std::string> environment_lines();

// Where temporary files go: TMPDIR, else "/tmp".
std::string temporary_directory();

// A whole number from the environment: decimal digits with an optional leading "+". A value that does not parse, or
// lies outside of [least, most], is logged with the variable's name and replaced by `otherwise`.
uint64_t environment_number(std::string_view name, uint64_t otherwise, uint64_t least = 0, uint64_t most = UINT64_MAX);

// Replaces the snapshot's value for as long as the object lives. For tests; not while other threads read.
class ScopedEnvironment {
 public:
  ScopedEnvironment(std::string name, std::optional<std::string> value);
  ~ScopedEnvironment();
  ScopedEnvironment(const ScopedEnvironment&) = delete;

 private:
  std::string name_;
  std::optional<std::string> before_;
};

}  // namespace tamber::platform
