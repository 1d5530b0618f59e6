#include "platform/arrow/decimal.h"

#include <algorithm>

#include "platform/base/ascii.h"

namespace tamber::platform {
namespace {

using UInt128 = unsigned __int128;

// value = value × factor + add; false on overflow of 255 bits.
bool multiply_add(Int256& value, uint64_t factor, uint64_t add) {
  UInt128 carry = add;
  for (uint64_t& word : value.words) {
    carry += UInt128(word) * factor;
    word = static_cast<uint64_t>(carry);
    carry >>= 64;
  }
  return carry == 0 && !value.negative();
}

// Divides in place and returns the remainder.
uint64_t divide(Int256& value, uint64_t by) {
  UInt128 remainder = 0;
  for (int i = 3; i >= 0; --i) {
    remainder = remainder << 64 | value.words[i];
    value.words[i] = static_cast<uint64_t>(remainder / by);
    remainder %= by;
  }
  return static_cast<uint64_t>(remainder);
}

}  // namespace

Int256::Int256(Int128 value) {
  words[0] = static_cast<uint64_t>(value);
  words[1] = static_cast<uint64_t>(value >> 64);
  words[2] = words[3] = value < 0 ? ~uint64_t(0) : 0;
}

Int256 Int256::operator-() const {
  Int256 result;
  UInt128 carry = 1;
  for (int i = 0; i < 4; ++i) {
    carry += static_cast<uint64_t>(~words[i]);
    result.words[i] = static_cast<uint64_t>(carry);
    carry >>= 64;
  }
  return result;
}

bool Int256::operator<(const Int256& other) const {
  if (negative() != other.negative()) return negative();
  for (int i = 3; i >= 0; --i)
    if (words[i] != other.words[i]) return words[i] < other.words[i];
  return false;
}

std::optional<Int128> Int256::narrow() const {
  auto value = static_cast<Int128>(UInt128(words[1]) << 64 | words[0]);
  return Int256(value) == *this ? std::optional(value) : std::nullopt;
}

Int128 power_of_ten(int exponent) {
  Int128 value = 1;
  while (exponent-- > 0) value *= 10;
  return value;
}

std::string decimal_text(const Int256& value, int scale) {
  Int256 remaining_value = value.negative() ? -value : value;
  // Lowest digit first.
  std::string digits;
  for (int k = scale; k < 0 && !(remaining_value == Int256()); ++k) digits.push_back('0');
  while (!(remaining_value == Int256())) digits.push_back(static_cast<char>('0' + divide(remaining_value, 10)));
  while (digits.size() <= static_cast<size_t>(std::max(scale, 0))) digits.push_back('0');
  std::ranges::reverse(digits);
  if (scale > 0) digits.insert(digits.size() - scale, ".");
  return value.negative() ? "-" + digits : digits;
}

std::optional<Int256> parse_decimal(std::string_view text, int precision, int scale) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  std::string digits;
  int after_point = -1;
  size_t i = 0;
  for (; i < text.size(); ++i) {
    if (text[i] == '.' && after_point < 0)
      after_point = 0;
    else if (text[i] >= '0' && text[i] <= '9') {
      digits.push_back(text[i]);
      if (after_point >= 0) ++after_point;
    } else
      break;
  }
  if (digits.empty()) return std::nullopt;
  int exponent = 0;
  if (i < text.size()) {
    if (text[i] != 'e' && text[i] != 'E') return std::nullopt;
    auto rest = text.substr(i + 1);
    bool down = rest.starts_with('-');
    if (down || rest.starts_with('+')) rest.remove_prefix(1);
    if (rest.empty() || rest.size() > 4 || !std::ranges::all_of(rest, is_digit)) return std::nullopt;
    exponent = std::stoi(std::string(rest)) * (down ? -1 : 1);
  }
  // digits × 10^shift is the value at the requested scale.
  int shift = scale - std::max(after_point, 0) + exponent;
  bool round_up = false;
  if (shift < 0) {
    size_t cut = std::min<size_t>(digits.size(), -shift);
    round_up = static_cast<size_t>(-shift) <= digits.size() && digits[digits.size() - cut] >= '5';
    digits.erase(digits.size() - cut);
    shift = 0;
  }
  digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size()));
  if (digits.size() + shift > 80) return digits.empty() ? std::optional(Int256()) : std::nullopt;
  for (int k = 0; k < shift && !digits.empty(); ++k) digits.push_back('0');
  Int256 value;
  for (char digit : digits)
    if (!multiply_add(value, 10, digit - '0')) return std::nullopt;
  if (round_up && !multiply_add(value, 1, 1)) return std::nullopt;
  Int256 limit(1);
  for (int k = 0; k < precision; ++k)
    if (!multiply_add(limit, 10, 0)) return std::nullopt;
  if (!(value < limit)) return std::nullopt;
  return negative ? -value : value;
}

}  // namespace tamber::platform
