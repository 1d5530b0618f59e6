#include "platform/base/environment.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "platform/base/ascii.h"
#include "platform/base/log.h"

extern char** environ;

namespace tamber::platform {
namespace {

using Variables = std::vector<std::pair<std::string, std::string>>;

Variables copy_environment() {
  Variables variables;
  for (char** entry = environ; entry && *entry; ++entry) {
    std::string_view text = *entry;
    if (auto equals = text.find('='); equals != text.npos)
      variables.emplace_back(text.substr(0, equals), text.substr(equals + 1));
  }
  std::ranges::stable_sort(variables, {}, &Variables::value_type::first);
  return variables;
}

Variables& variables() {
  static auto* copy = new Variables(copy_environment());
  return *copy;
}

Variables::iterator find(std::string_view name) {
  return std::ranges::lower_bound(variables(), name, {},
                                  [](const auto& entry) -> std::string_view { return entry.first; });
}

}  // namespace

void snapshot_environment() { variables(); }

std::optional<std::string_view> environment(std::string_view name) {
  auto at = find(name);
  if (at == variables().end() || at->first != name) return std::nullopt;
  return at->second;
}

std::vector<std::string> environment_lines() {
  std::vector<std::string> lines;
  for (const auto& [name, value] : variables()) lines.push_back(name + "=" + value);
  return lines;
}

std::string temporary_directory() {
  auto chosen = environment("TMPDIR");
  return std::string(chosen && !chosen->empty() ? *chosen : "/tmp");
}

uint64_t environment_number(std::string_view name, uint64_t default_value, uint64_t min, uint64_t max) {
  auto value = environment(name);
  if (!value) return default_value;
  auto number = parse_integer<uint64_t>(*value);
  if (number && *number >= min && *number <= max) return *number;
  // Only once: each query reads some settings again.
  static std::mutex mutex;
  static auto* reported = new std::set<std::string>;  // threads may still run at the exit
  std::lock_guard lock(mutex);
  if (reported->emplace(name).second)
    log_warning(log_target::kEnvironment, "{} is set to '{}', which is not a usable number, and is ignored", name,
                *value);
  return default_value;
}

std::optional<std::string> exchange_environment(const std::string& name, std::optional<std::string> value) {
  auto at = find(name);
  bool exists = at != variables().end() && at->first == name;
  std::optional<std::string> before = exists ? std::optional(std::move(at->second)) : std::nullopt;
  if (exists && value)
    at->second = *std::move(value);
  else if (exists)
    variables().erase(at);
  else if (value)
    variables().emplace(at, name, *std::move(value));
  return before;
}

}  // namespace tamber::platform
