// Parses durations in settings.
#pragma once

#include <chrono>
#include <string_view>

#include "platform/base/error.h"

namespace tamber {

// Examples: "14days", "1h 30min", "90s". Saturates at the longest duration that the type can hold.
Result<std::chrono::nanoseconds> parse_duration(std::string_view text);

}  // namespace tamber
