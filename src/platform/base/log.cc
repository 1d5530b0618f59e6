#include "platform/base/log.h"

#include <fmt/chrono.h>

#include <array>
#include <chrono>
#include <cstdio>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/settings.h"

namespace tamber::platform {
namespace {

struct Rule {
  std::string target;  // empty: every target
  LogLevel level;
};

std::optional<LogLevel> parse_level(std::string_view text) {
  constexpr std::pair<std::string_view, LogLevel> levels[] = {{"trace", LogLevel::Trace}, {"debug", LogLevel::Debug},
                                                              {"info", LogLevel::Info},   {"warn", LogLevel::Warn},
                                                              {"error", LogLevel::Error}, {"off", LogLevel::Off}};
  for (auto [name, level] : levels)
    if (text == name) return level;
  return std::nullopt;
}

// Warns with log_line(), because log_warning() would need the rules.
std::vector<Rule> parse_rules(std::string_view text) {
  std::vector<Rule> rules{{"", LogLevel::Warn}};
  while (!text.empty()) {
    auto comma = text.find(',');
    auto part = text.substr(0, comma);
    auto equals = part.find('=');
    auto level = parse_level(equals == part.npos ? part : part.substr(equals + 1));
    if (!level)
      log_line(LogLevel::Warn, log_target::kEnvironment,
               fmt::format("{}: ignoring '{}', which names no level: trace, debug, info, warn, error or off", kLogRules,
                           part));
    else if (equals == part.npos)
      rules[0].level = *level;
    else
      rules.push_back({std::string(part.substr(0, equals)), *level});
    text.remove_prefix(comma == text.npos ? text.size() : comma + 1);
  }
  return rules;
}

// Escapes control characters: those of ASCII, and U+0080 to U+009F, which some terminals obey, too.
std::string escaped(std::string_view text) {
  std::string safe;
  for (size_t i = 0; i < text.size(); ++i) {
    auto c = static_cast<uint8_t>(text[i]);
    bool is_wide = c == 0xC2 && i + 1 < text.size() && (static_cast<uint8_t>(text[i + 1]) & 0xE0) == 0x80;
    if (is_wide) c = static_cast<uint8_t>(text[++i]);
    if (c == '\n')
      safe += "\\n";
    else if (c < 0x20 || c == 0x7F || is_wide)
      safe += fmt::format("\\x{:02x}", c);
    else
      safe += text[i];
  }
  return safe;
}

}  // namespace

bool log_enabled(LogLevel level, LogTarget target) {
  static const auto* rules = new std::vector<Rule>(parse_rules(environment(kLogRules).value_or("")));
  const Rule* best = &rules->front();
  for (const Rule& rule : *rules)
    if (target.name.starts_with(rule.target) && rule.target.size() >= best->target.size()) best = &rule;
  return level >= best->level;
}

void log_line(LogLevel level, LogTarget target, std::string_view text) {
  constexpr std::array<std::string_view, 5> names = {"trace", "debug", "info", "warning", "error"};
  auto now = std::chrono::time_point_cast<std::chrono::milliseconds>(std::chrono::system_clock::now());
  std::string line = fmt::format("{:%Y-%m-%dT%H:%M}:{:%S}Z {} {}: {}\n", fmt::gmtime(now), now.time_since_epoch(),
                                 names[static_cast<size_t>(level)], target.name, escaped(text));
  // One call a line, so that lines of several threads don't mix.
  (void)std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace tamber::platform
