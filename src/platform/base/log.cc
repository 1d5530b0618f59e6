#include "platform/base/log.h"

#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>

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

// Warns without asking for rules, since there are none yet.
std::vector<Rule> parse_rules(std::string_view text) {
  std::vector<Rule> rules{{"", LogLevel::Warn}};
  while (!text.empty()) {
    auto comma = text.find(',');
    auto part = text.substr(0, comma);
    auto equals = part.find('=');
    auto level = parse_level(equals == part.npos ? part : part.substr(equals + 1));
    if (!level)
      log_line(LogLevel::Warn, "tamber::environment",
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

spdlog::logger& logger() {
  static auto* sink = [] {
    auto* made = new spdlog::logger("tamber", std::make_shared<spdlog::sinks::stderr_sink_mt>());
    made->set_level(spdlog::level::trace);
    made->set_pattern("%Y-%m-%dT%H:%M:%S.%eZ %l %v", spdlog::pattern_time_type::utc);
    return made;
  }();
  return *sink;
}

// Those of one byte, and U+0080 to U+009F, which some terminals obey too.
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

bool log_enabled(LogLevel level, std::string_view target) {
  static const auto* rules = new std::vector<Rule>(parse_rules(environment(kLogRules).value_or("")));
  const Rule* best = &rules->front();
  for (const Rule& rule : *rules)
    if (target.starts_with(rule.target) && rule.target.size() >= best->target.size()) best = &rule;
  return level >= best->level;
}

void log_line(LogLevel level, std::string_view target, std::string_view text) {
  logger().log(static_cast<spdlog::level::level_enum>(level), "{}: {}", target, escaped(text));
}

}  // namespace tamber::platform
