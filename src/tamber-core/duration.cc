#include "tamber-core/duration.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/base/ascii.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

struct Unit {
  std::initializer_list<std::string_view> names;
  std::chrono::nanoseconds length;
};

// A year has 365.25 days, a month is a twelfth of it.
const Unit kUnits[] = {
    {{"ns", "nsec", "nanos"}, std::chrono::nanoseconds(1)},
    {{"us", "usec"}, std::chrono::microseconds(1)},
    {{"ms", "msec", "millis"}, std::chrono::milliseconds(1)},
    {{"s", "sec", "secs", "second", "seconds"}, std::chrono::seconds(1)},
    {{"m", "min", "mins", "minute", "minutes"}, std::chrono::minutes(1)},
    {{"h", "hr", "hrs", "hour", "hours"}, std::chrono::hours(1)},
    {{"d", "day", "days"}, std::chrono::hours(24)},
    {{"w", "week", "weeks"}, std::chrono::hours(7 * 24)},
    {{"M", "month", "months"}, std::chrono::seconds(2'630'016)},
    {{"y", "year", "years"}, std::chrono::seconds(31'557'600)},
};

bool is_space(char c) { return std::string_view(" \t\n\v\f\r").contains(c); }

}  // namespace

Result<std::chrono::nanoseconds> parse_duration(std::string_view text) {
  constexpr int64_t longest = std::chrono::nanoseconds::max().count();
  int64_t sum = 0;
  bool any = false;
  size_t at = 0;
  auto skip_spaces = [&] {
    while (at < text.size() && is_space(text[at])) ++at;
  };
  for (skip_spaces(); at < text.size(); skip_spaces(), any = true) {
    if (!is_digit(text[at])) return fail(kInvalidInput, fmt::format("expected number at {}", at));
    uint64_t number = 0;
    for (; at < text.size() && is_digit(text[at]); ++at, skip_spaces())
      if (__builtin_mul_overflow(number, uint64_t(10), &number) ||
          __builtin_add_overflow(number, uint64_t(text[at] - '0'), &number))
        return fail(kInvalidInput, "number is too large");
    size_t start = at;
    while (at < text.size() && is_ascii_letter(text[at])) ++at;
    if (at < text.size() && !is_space(text[at]) && !is_digit(text[at]))
      return fail(kInvalidInput, fmt::format("invalid character at {}", at));
    std::string_view name = text.substr(start, at - start);
    if (name.empty())
      return fail(kInvalidInput, fmt::format("time unit needed, for example {}sec or {}ms", number, number));
    auto unit = std::ranges::find_if(kUnits, [&](const Unit& unit) { return std::ranges::count(unit.names, name); });
    if (unit == std::end(kUnits))
      return fail(kInvalidInput, fmt::format("unknown time unit \"{}\", supported units: ns, us, ms, sec, min, hours, "
                                             "days, weeks, months, years (and few variations)",
                                             name));
    int64_t term;
    if (__builtin_mul_overflow(number, unit->length.count(), &term)) term = longest;
    if (__builtin_add_overflow(sum, term, &sum)) sum = longest;
  }
  if (!any) return fail(kInvalidInput, "value was empty");
  return std::chrono::nanoseconds(sum);
}

}  // namespace tamber
