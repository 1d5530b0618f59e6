// 128-bit and 256-bit integers, in which decimals are stored.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tamber::platform {

using Int128 = __int128;

// 256 bits in two's complement, lowest word first. Only what storing, comparing and printing decimals needs.
struct Int256 {
  uint64_t words[4] = {};

  Int256() = default;
  explicit Int256(Int128 value);
  bool negative() const { return words[3] >> 63; }
  Int256 operator-() const;
  bool operator==(const Int256&) const = default;
  bool operator<(const Int256& other) const;
  // The value if it fits in 128 bits.
  std::optional<Int128> narrow() const;
};

// 10^exponent for 0 to 38.
Int128 power_of_ten(int exponent);

// "12.340" for 12340 with a scale of 3.
std::string decimal_text(const Int256& value, int scale);
// Parses a decimal and rounds it to the scale, halves away from zero. nullopt if the text is invalid or needs more
// digits than `precision`.
std::optional<Int256> parse_decimal(std::string_view text, int precision, int scale);

}  // namespace tamber::platform
