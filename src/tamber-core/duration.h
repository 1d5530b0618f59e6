// Spans of time in settings.
#pragma once

#include <chrono>
#include <string_view>

#include "platform/base/error.h"

namespace tamber {

// "14days", "1h 30min", "90s". Longer ones than the type can hold become the longest.
Result<std::chrono::nanoseconds> parse_duration(std::string_view text);

}  // namespace tamber
