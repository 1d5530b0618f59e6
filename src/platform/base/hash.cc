#include "platform/base/hash.h"

#include <cmath>

#include "platform/base/random.h"

namespace tamber::platform {
namespace {

// Like the golden ratio, a continued fraction with small terms: its multiples are spread evenly. With any other number,
// one process in a hundred would have slow tables.
uint64_t random_factor() {
  long double fraction = 0;
  for (int i = 0; i < 64; ++i) fraction = 1 / (1 + random_below(4) + fraction);
  return static_cast<uint64_t>(std::ldexp(fraction, 64)) | 1;
}

}  // namespace

Hasher::Hasher() {
  static const uint64_t secret[] = {thread_random()(), thread_random()(), random_factor()};
  first_ = secret[0];
  second_ = secret[1];
  factor_ = secret[2];
}

}  // namespace tamber::platform
