/*
 * Implements date_part, date_trunc and to_timestamp. The first two parse the part name and choose
 * a timestamp type when the function is bound, then capture both for the loop over rows. There a
 * Clock turns each tick count into a local day number and a time of day, from which the part is
 * read or the moment is cut. to_timestamp instead picks a route by the argument's type, and each
 * route ends in nanoseconds.
 */
#include <fmt/format.h>

#include <cmath>

#include "platform/arrow/builder.h"
#include "platform/arrow/calendar.h"
#include "platform/base/unicode.h"
#include "platform/engine/function.h"
#include "platform/engine/plan.h"

namespace tamber::platform {
namespace {

// The order must match the enum Part below: parse_part() turns an index in this table into a Part,
// and choose_trunc() uses a Part as an index for its error message.
constexpr std::string_view kParts[] = {
    "millennium", "century", "decade", "year",   "quarter", "month",       "week",        "day",        "doy",
    "dow",        "isodow",  "hour",   "minute", "second",  "millisecond", "microsecond", "nanosecond", "epoch",
};
enum Part {
  kMillennium,
  kCentury,
  kDecade,
  kYear,
  kQuarter,
  kMonth,
  kWeek,
  kDay,
  kDayOfYear,
  kDayOfWeek,
  kIsoDayOfWeek,
  kHour,
  kMinute,
  kSecond,
  kMillisecond,
  kMicrosecond,
  kNanosecond,
  kEpoch,
};

// The first argument of both functions, a literal: "year", also "years" and "YEAR".
Result<Part> parse_part(std::string_view name, const Argument& argument) {
  if (!argument.literal || !is_text(argument.literal->type->id) || argument.literal->is_null(0))
    return fail(kPlanError, fmt::format("The part for '{}' must be a string literal", name));
  auto text = ascii_lower(argument.literal->text(0));
  auto part = std::ranges::find(kParts, text);
  // The name is first tried as written; only if that fails is one trailing "s" dropped, so "years"
  // finds "year".
  if (part == std::end(kParts) && text.ends_with('s'))
    part = std::ranges::find(kParts, text.substr(0, text.size() - 1));
  if (part == std::end(kParts)) return fail(kPlanError, fmt::format("'{}' has no part '{}'", name, text));
  return static_cast<Part>(part - kParts);
}

// UTC offset of a time zone in seconds. Only UTC and fixed offsets such as "+02:00" are supported.
std::optional<int64_t> zone_seconds(const std::optional<std::string>& zone) {
  if (!zone) return 0;
  for (auto utc : {"UTC", "Etc/UTC", "GMT", "Z"})
    if (*zone == utc) return 0;
  // Reads the offset by parsing midnight in that zone. For "+02:00" that is 22:00 UTC on the day
  // before, or -7200 seconds, so the sign is flipped to get 7200. The check for a leading sign
  // rejects zone texts that parse but are not offsets.
  auto moment = parse_timestamp("1970-01-01T00:00:00" + *zone, TimeUnit::Second);
  bool is_offset = zone->starts_with('+') || zone->starts_with('-');
  return moment && is_offset ? std::optional(-*moment) : std::nullopt;
}

// Splits timestamps into date and time of day, as in their time zone.
struct Clock {
  int64_t ticks;       // per second
  int64_t utc_offset;  // in ticks

  // Floor division keeps moments before 1970 on the right day: one second before the epoch in UTC
  // is day -1 with time 86399, where truncating division would give day 0.
  int64_t day(int64_t moment) const { return floor_divide(moment + utc_offset, ticks * kSecondsPerDay); }
  int64_t time(int64_t moment) const { return floor_remainder(moment + utc_offset, ticks * kSecondsPerDay); }
};

// Dates, text and untyped nulls are read as microsecond timestamps without a zone. A timestamp
// keeps its own type, but a zone without a known offset is refused here, which is what allows
// clock_of() to dereference zone_seconds() unchecked.
Result<TypePtr> moment_type(std::string_view name, const Argument& argument) {
  TypeId id = argument.type->id;
  if (id == TypeId::Date32 || id == TypeId::Date64 || is_text(id) || id == TypeId::Null)
    return timestamp(TimeUnit::Microsecond);
  if (id != TypeId::Timestamp) return unfit_argument(name, argument);
  if (!zone_seconds(argument.type->timezone))
    return fail(kNotImplemented, fmt::format("'{}' of a moment in the time zone '{}': cast it to a type without one",
                                             name, *argument.type->timezone));
  return argument.type;
}

Clock clock_of(const DataType& type) {
  int64_t ticks = ticks_per_second(type.unit);
  return {ticks, *zone_seconds(type.timezone) * ticks};
}

// Monday is 0.
int64_t weekday(int64_t day) { return floor_remainder(day + 3, 7); }

// ISO 8601 week number: a week belongs to the year of its Thursday.
int64_t iso_week(int64_t day) {
  // Friday 2021-01-01 has its Thursday on 2020-12-31, which is 365 days after 2020-01-01; 365 / 7
  // + 1 gives week 53.
  int64_t thursday = day - weekday(day) + 3;
  return (thursday - days_from_civil(civil_from_days(thursday).year, 1, 1)) / 7 + 1;
}

int64_t read_part(Part part, const Clock& clock, int64_t moment) {
  int64_t day = clock.day(moment), time = clock.time(moment);
  CivilDate date = civil_from_days(day);
  auto fraction = [&](int64_t ticks) {
    // Time since the start of the minute. For 12:34:56.789 in microseconds this is 56789000, which
    // gives 56789 milliseconds or 56789000000 nanoseconds.
    int64_t within = time % (60 * clock.ticks);
    return clock.ticks >= ticks ? within / (clock.ticks / ticks) : within * (ticks / clock.ticks);
  };
  switch (part) {
    // Millennia and centuries start in years ending in 1: 2000 gives 1999 / 1000 + 1 = 2, and 2001
    // gives 3. Decades simply drop the last digit, so 1987 gives 198.
    case kMillennium: return floor_divide(date.year - 1, 1000) + 1;
    case kCentury: return floor_divide(date.year - 1, 100) + 1;
    case kDecade: return floor_divide(date.year, 10);
    case kYear: return date.year;
    case kQuarter: return (date.month + 2) / 3;
    case kMonth: return date.month;
    case kWeek: return iso_week(day);
    case kDay: return date.day;
    case kDayOfYear: return day - days_from_civil(date.year, 1, 1) + 1;
    // Sunday is 0 here and 7 in the ISO numbering below; Monday is 1 in both.
    case kDayOfWeek: return (weekday(day) + 1) % 7;
    case kIsoDayOfWeek: return weekday(day) + 1;
    case kHour: return time / (3600 * clock.ticks);
    case kMinute: return time / (60 * clock.ticks) % 60;
    case kSecond: return time / clock.ticks % 60;
    // These include the seconds.
    case kMillisecond: return fraction(1'000);
    case kMicrosecond: return fraction(1'000'000);
    case kNanosecond: return fraction(1'000'000'000);
    // choose_part() handles the epoch itself because its result is a float64.
    case kEpoch: break;
  }
  return 0;
}

Result<Function> choose_part(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 2));
  Part part = TRY(parse_part(name, arguments[0]));
  auto type = TRY(moment_type(name, arguments[1]));
  auto run = [part, clock = clock_of(*type)](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    NumberRows<int64_t> moments(values[1]);
    if (part == kEpoch) {
      std::vector<double> seconds(rows);
      // Uses the moment without the zone's offset, since seconds since 1970 are the same in all
      // zones. Null rows are computed too, and the validity bitmap hides them.
      for (size_t i = 0; i < rows; ++i) seconds[i] = static_cast<double>(moments[i]) / static_cast<double>(clock.ticks);
      return make_fixed(float64(), std::move(seconds), all_valid(values));
    }
    std::vector<int64_t> parts(rows);
    Bitmap valid = all_valid(values);
    for (size_t i = 0; i < rows; ++i)
      if (!valid.present() || valid[i]) parts[i] = read_part(part, clock, moments[i]);
    return make_fixed(int64(), std::move(parts), valid);
  };
  // The code above reads the second argument as int64 ticks of `type`, so it relies on arguments
  // arriving in the parameter types declared here.
  return Function{{utf8(), type}, part == kEpoch ? float64() : int64(), run};
}

// The first day of the year, month… of a day.
int64_t truncate_day(Part part, int64_t day) {
  CivilDate date = civil_from_days(day);
  auto first_of = [&](int64_t years) { return days_from_civil(floor_divide(date.year, years) * years, 1, 1); };
  switch (part) {
    // 2000 gives 1999 / 1000 * 1000 + 1, the year 1001, in line with the numbering in read_part().
    case kMillennium: return days_from_civil(floor_divide(date.year - 1, 1000) * 1000 + 1, 1, 1);
    case kCentury: return days_from_civil(floor_divide(date.year - 1, 100) * 100 + 1, 1, 1);
    case kDecade: return first_of(10);
    case kYear: return first_of(1);
    // August gives (8 - 1) / 3 * 3 + 1 = 7, so the first of July.
    case kQuarter: return days_from_civil(date.year, (date.month - 1) / 3 * 3 + 1, 1);
    case kMonth: return days_from_civil(date.year, date.month, 1);
    case kWeek: return day - weekday(day);
    default: return day;
  }
}

Result<Function> choose_trunc(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 2));
  Part part = TRY(parse_part(name, arguments[0]));
  // These parts are numbers read from a moment, not spans of time with a beginning to cut back to.
  if (part == kDayOfYear || part == kDayOfWeek || part == kIsoDayOfWeek || part == kEpoch)
    return fail(kPlanError, fmt::format("'{}' cannot cut at '{}'", name, kParts[part]));
  auto type = TRY(moment_type(name, arguments[1]));
  auto run = [part, type, clock = clock_of(*type)](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    NumberRows<int64_t> moments(values[1]);
    std::vector<int64_t> results(rows);
    Bitmap valid = all_valid(values);
    // Ticks of one hour, minute…; 0 for days and longer parts.
    int64_t step = part == kHour          ? 3600 * clock.ticks
                   : part == kMinute      ? 60 * clock.ticks
                   : part == kSecond      ? clock.ticks
                   : part == kMillisecond ? std::max<int64_t>(clock.ticks / 1'000, 1)
                   : part == kMicrosecond ? std::max<int64_t>(clock.ticks / 1'000'000, 1)
                   : part == kNanosecond  ? 1
                                          : 0;
    for (size_t i = 0; i < rows; ++i) {
      // Skipping nulls also keeps whatever value lies under them from raising an overflow error.
      if (valid.present() && !valid[i]) continue;
      int64_t& result = results[i];
      // Short parts subtract the remainder of the local time: 08:17 UTC at +05:30 is 13:47 local,
      // so cutting to the hour takes off 47 minutes and gives 07:30 UTC. Days and longer parts are
      // cut as local days, then shifted back by the offset. Where a unit is coarser than the part,
      // the step is 1 tick and nothing changes. Overflow is possible near the earliest moments, as
      // when a nanosecond timestamp in 1677 is cut to its year.
      bool too_early = step ? __builtin_sub_overflow(moments[i], clock.time(moments[i]) % step, &result)
                            : __builtin_mul_overflow(truncate_day(part, clock.day(moments[i])),
                                                     kSecondsPerDay * clock.ticks, &result) ||
                                  __builtin_sub_overflow(result, clock.utc_offset, &result);
      if (too_early) return fail(kArithmeticOverflow, fmt::format("date_trunc() of {}", moments[i]));
    }
    return make_fixed(type, std::move(results), valid);
  };
  return Function{{utf8(), type}, type, run};
}

// From text, from a date, or from seconds since 1970.
Result<Function> choose_to_timestamp(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 1, 1));
  auto type = timestamp(TimeUnit::Nanosecond);
  TypeId from = arguments[0].type->id;
  if (is_integer(from)) {
    // Relabels the integers as seconds without changing them and leaves the scaling to nanoseconds
    // to the cast.
    auto run = [type](std::span<const Datum> values, size_t) {
      return cast(with_type(*values[0].array, timestamp(TimeUnit::Second)), type);
    };
    return Function{{int64()}, type, run};
  }
  if (is_floating(from) || is_decimal(from)) {
    auto run = [type](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
      FixedBuilder<int64_t> moments(type, rows);
      for (size_t i = 0; i < rows; ++i) {
        // Seconds to nanoseconds: 1.5 becomes 1500000000. The range check below excludes 2^63
        // itself, which a double can hold but an int64 can't, and a NaN fails both comparisons and
        // ends in the error.
        double value = std::round(values[0].array->as<double>()[i] * 1e9);
        if (values[0].array->is_null(i)) {
          moments.append_null();
        } else if (value >= -0x1p63 && value < 0x1p63) {
          moments.append(static_cast<int64_t>(value));
        } else {
          return fail(kArithmeticOverflow, "to_timestamp() of a moment too far from 1970");
        }
      }
      return std::move(moments).finish();
    };
    return Function{{float64()}, type, run};
  }
  if (!is_text(from) && from != TypeId::Null && from != TypeId::Timestamp && from != TypeId::Date32 &&
      from != TypeId::Date64)
    return unfit_argument(name, arguments[0]);
  // The declared parameter type already asks for nanosecond timestamps, so the argument is passed
  // on as it is.
  return Function{
      {type}, type, [](std::span<const Datum> values, size_t) { return Result<ArrayPtr>(values[0].array); }};
}

constexpr FunctionEntry kFunctions[] = {
    {"date_part", choose_part},
    {"date_trunc", choose_trunc},
    {"to_timestamp", choose_to_timestamp},
};

}  // namespace

std::span<const FunctionEntry> datetime_functions() { return kFunctions; }

}  // namespace tamber::platform
