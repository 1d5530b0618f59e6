// What benchmark programs share.
#pragma once

#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <expected>

#include "platform/base/error.h"

namespace tamber::platform {

// Benchmarks call value() where nothing should fail. If something does, this says what.
inline const std::terminate_handler default_terminate = std::set_terminate([] {
  try {
    if (std::current_exception()) throw;
  } catch (const std::bad_expected_access<Error>& failed) {
    std::fprintf(stderr, "%s\n", failed.error().display().c_str());
  } catch (...) {
  }
  default_terminate();
});

// With BENCH_BRIEF=1, benchmarks use a hundredth of the rows, only to show that they work.
inline size_t scaled(size_t count) {
  static const bool brief = std::getenv("BENCH_BRIEF");
  return brief ? count / 100 : count;
}

}  // namespace tamber::platform
