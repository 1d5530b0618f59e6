// Levelled logging to standard error, filtered by TAMBER_LOG: a level ("debug"), or levels by target, separated by
// commas ("warn,tamber::io=trace"). The longest target prefix decides. Default: warn.
#pragma once

#include <fmt/format.h>

#include <string_view>

namespace tamber::platform {

enum class LogLevel { Trace, Debug, Info, Warn, Error, Off };

// Whether a line of this level and target would be written. Cheap; nothing is formatted when it would not.
bool log_enabled(LogLevel level, std::string_view target);
void log_line(LogLevel level, std::string_view target, std::string_view text);

template <class... Args>
void log(LogLevel level, std::string_view target, fmt::format_string<Args...> format, Args&&... args) {
  if (log_enabled(level, target)) log_line(level, target, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void log_debug(std::string_view target, fmt::format_string<Args...> format, Args&&... args) {
  log(LogLevel::Debug, target, format, std::forward<Args>(args)...);
}
template <class... Args>
void log_warning(std::string_view target, fmt::format_string<Args...> format, Args&&... args) {
  log(LogLevel::Warn, target, format, std::forward<Args>(args)...);
}

}  // namespace tamber::platform
