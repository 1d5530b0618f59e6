#include "platform/base/environment.h"

#include <algorithm>
#include <charconv>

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

void set(const std::string& name, const std::optional<std::string>& value) {
  auto at = find(name);
  bool exists = at != variables().end() && at->first == name;
  if (exists && value)
    at->second = *value;
  else if (exists)
    variables().erase(at);
  else if (value)
    variables().emplace(at, name, *value);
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

uint64_t environment_number(std::string_view name, uint64_t otherwise, uint64_t least, uint64_t most) {
  auto value = environment(name);
  if (!value) return otherwise;
  std::string_view digits = value->starts_with('+') ? value->substr(1) : *value;
  uint64_t number = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (error == std::errc() && end == digits.data() + digits.size() && number >= least && number <= most) return number;
  log_warning("tamber::environment", "{} is set to '{}', which is not a usable number; using {}", name, *value,
              otherwise);
  return otherwise;
}

ScopedEnvironment::ScopedEnvironment(std::string name, std::optional<std::string> value) : name_(std::move(name)) {
  if (auto before = environment(name_)) before_ = std::string(*before);
  set(name_, value);
}

ScopedEnvironment::~ScopedEnvironment() { set(name_, before_); }

}  // namespace tamber::platform
