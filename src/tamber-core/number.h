// Parses integers in text from files and other programs: digits with an optional sign.
#pragma once

#include <charconv>
#include <string_view>

#include "tamber-core/error.h"

namespace tamber {

// The error message says what is wrong with the text.
template <class T>
Result<T> parse_number(std::string_view text) {
  if (text.empty()) return fail(kSchemaError, "cannot parse integer from empty string");
  std::string_view digits = text;
  if (digits[0] == '+') digits.remove_prefix(1);
  T value = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (error == std::errc::invalid_argument || end != digits.data() + digits.size() ||
      (digits.size() != text.size() && digits.starts_with('-')))
    return fail(kSchemaError, "invalid digit found in string");
  if (error == std::errc::result_out_of_range)
    return fail(kSchemaError,
                text[0] == '-' ? "number too small to fit in target type" : "number too large to fit in target type");
  return value;
}

}  // namespace tamber
