#include "tamber/commit/auto_cleanup.h"

#include <fmt/format.h>

#include <charconv>

#include "tamber-core/duration.h"

namespace tamber {
namespace {

Result<uint64_t> parse_interval(std::string_view text) {
  if (text.empty()) return fail(kCleanup, "cannot parse integer from empty string");
  if (text.starts_with('+')) text.remove_prefix(1);
  uint64_t value = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error == std::errc::result_out_of_range) return fail(kCleanup, "number too large to fit in target type");
  if (error != std::errc() || end != text.data() + text.size()) return fail(kCleanup, "invalid digit found in string");
  return value;
}

}  // namespace

Result<std::optional<std::chrono::nanoseconds>> cleanup_due(const Manifest& published) {
  auto older_than = published.config.find(kCleanupOlderThan);
  auto interval = published.config.find(kCleanupInterval);
  if (older_than == published.config.end() || interval == published.config.end()) return std::nullopt;
  auto age = parse_duration(older_than->second);
  if (!age)
    return fail(kCleanup, fmt::format("Error encountered while parsing {} as duration: {}", kCleanupOlderThan,
                                      age.error().message()));
  auto every = parse_interval(interval->second);
  if (!every)
    return fail(kCleanup, fmt::format("Error encountered while parsing {} as u64: {}", kCleanupInterval,
                                      every.error().message()));
  if (*every == 0 || published.version % *every != 0) return std::nullopt;
  return *age;
}

}  // namespace tamber
