// Logging to standard error, filtered by the environment variable TAMBER_LOG: a level ("debug"), or levels by target,
// separated by commas ("warn,tamber::query=debug"). The longest target that matches decides. Default: warn.
#pragma once

#include <fmt/format.h>

#include "platform/base/log_targets.h"

namespace tamber::platform {

enum class LogLevel { Trace, Debug, Info, Warn, Error, Off };

// Whether a line of this level and target would be written. Cheap.
bool log_enabled(LogLevel level, LogTarget target);
// Writes one line, whatever TAMBER_LOG says. Control characters are escaped. Thread-safe: lines never mix.
void log_line(LogLevel level, LogTarget target, std::string_view text);

// Formats the text only if it is written.
template <class... Args>
void log(LogLevel level, LogTarget target, fmt::format_string<Args...> format, Args&&... args) {
  if (log_enabled(level, target)) log_line(level, target, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void log_debug(LogTarget target, fmt::format_string<Args...> format, Args&&... args) {
  log(LogLevel::Debug, target, format, std::forward<Args>(args)...);
}
template <class... Args>
void log_warning(LogTarget target, fmt::format_string<Args...> format, Args&&... args) {
  log(LogLevel::Warn, target, format, std::forward<Args>(args)...);
}

}  // namespace tamber::platform
