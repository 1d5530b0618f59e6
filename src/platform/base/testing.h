// Test helpers: settings and machine memory that hold for a scope. Not thread-safe.
#pragma once

#include <optional>
#include <string>
#include <utility>

#include "platform/base/environment.h"
#include "platform/base/machine.h"

namespace tamber::platform {

// Sets an environment variable, or removes it (nullopt), until the end of the scope.
class ScopedEnvironment {
 public:
  ScopedEnvironment(std::string name, std::optional<std::string> value)
      : name_(std::move(name)), before_(exchange_environment(name_, std::move(value))) {}
  ~ScopedEnvironment() { exchange_environment(name_, std::move(before_)); }
  ScopedEnvironment(const ScopedEnvironment&) = delete;

 private:
  const std::string name_;
  std::optional<std::string> before_;
};

// Simulates a machine with this much memory. Limits that were read before stay as they are.
class ScopedMachineMemory {
 public:
  explicit ScopedMachineMemory(size_t bytes) : before_(exchange_machine_memory(bytes)) {}
  ~ScopedMachineMemory() { exchange_machine_memory(before_); }
  ScopedMachineMemory(const ScopedMachineMemory&) = delete;

 private:
  const size_t before_;
};

}  // namespace tamber::platform
