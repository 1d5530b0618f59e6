// Dates and times of day in the proleptic Gregorian calendar, counted from 1970-01-01 without leap seconds.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/arrow/type.h"

namespace tamber::platform {

constexpr int64_t kSecondsPerDay = 86'400;

struct CivilDate {
  int64_t year;
  int month;  // 1 to 12
  int day;    // 1 to 31
};
CivilDate civil_from_days(int64_t days);
int64_t days_from_civil(int64_t year, int month, int day);

// Ticks per second of a unit: 1, 1000, …
int64_t ticks_per_second(TimeUnit unit);

// Ticks per day of a date, time, timestamp or duration type; 0 for other types.
int64_t ticks_per_day(const DataType& type);

// Floor division (rounds towards negative infinity), needed for timestamps before 1970. The divisor is positive.
inline int64_t floor_divide(int64_t value, int64_t by) { return value / by - (value % by < 0); }
inline int64_t floor_remainder(int64_t value, int64_t by) { return value % by + (value % by < 0 ? by : 0); }

// ISO 8601: "2024-01-31", "12:30:05.500", "2024-01-31T12:30:05". Fractions have 3, 6 or 9 digits, as needed.
std::string date_text(int64_t days);
std::string time_text(int64_t time_of_day, TimeUnit unit);
std::string timestamp_text(int64_t value, TimeUnit unit, bool utc);

// Parsing; nullopt if the text is invalid or the value out of range. A timestamp may be a date alone, have a space or
// "T" before the time, and end with "Z" or an offset such as "+02:00". Digits finer than the unit are truncated.
std::optional<int64_t> parse_date(std::string_view text);
std::optional<int64_t> parse_time(std::string_view text, TimeUnit unit);
std::optional<int64_t> parse_timestamp(std::string_view text, TimeUnit unit);

}  // namespace tamber::platform
