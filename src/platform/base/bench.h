// Sizes of benchmarks. With BENCH_BRIEF=1 they use a hundredth of the rows, only to show that they work.
#pragma once

#include <cstddef>
#include <cstdlib>

namespace tamber::platform {

inline size_t scaled(size_t count) {
  static const bool brief = std::getenv("BENCH_BRIEF");
  return brief ? count / 100 : count;
}

}  // namespace tamber::platform
