// Half-precision numbers: stored as 16 bits, computed with as floats.
#pragma once

#include <immintrin.h>

#include <cstdint>

namespace tamber::platform {

struct Float16 {
  uint16_t bits = 0;

  Float16() = default;
  // Rounds to nearest, ties to even; too large becomes infinite.
  explicit Float16(float value) : bits(static_cast<uint16_t>(_cvtss_sh(value, _MM_FROUND_TO_NEAREST_INT))) {}
  explicit operator float() const { return _cvtsh_ss(bits); }
  explicit operator double() const { return _cvtsh_ss(bits); }
};
static_assert(sizeof(Float16) == 2);

}  // namespace tamber::platform
