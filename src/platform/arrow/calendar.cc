/*
 * Converts between counts of days or ticks and ISO 8601 text. The parsers trim the text, let one
 * Reader consume it through read_date and read_time, and accept it only if nothing is left over.
 * Times are read in nanoseconds and reduced to the caller's unit at the end. Printing goes the
 * other way: floor division splits a timestamp into a day and a non-negative time of day, and each
 * part is formatted on its own.
 */
#include "platform/arrow/calendar.h"

#include <fmt/format.h>

namespace tamber::platform {
namespace {

// Reads the text from front to back.
struct Reader {
  std::string_view left;

  bool skip(char c) {
    if (!left.starts_with(c)) return false;
    left.remove_prefix(1);
    return true;
  }
  // Takes digits greedily up to `most`; with fewer than `least` it returns nullopt and leaves the
  // text untouched. With (1, 2), "123" gives 12 and leaves "3".
  std::optional<int> digits(size_t least, size_t most) {
    int value = 0;
    size_t count = 0;
    while (count < most && count < left.size() && left[count] >= '0' && left[count] <= '9')
      value = value * 10 + (left[count++] - '0');
    if (count < least) return std::nullopt;
    left.remove_prefix(count);
    return value;
  }
};

int days_in_month(int64_t year, int month) {
  constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  bool leap = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
  return days[month - 1] + (month == 2 && leap);
}

std::optional<int64_t> read_date(Reader& in) {
  bool negative = in.skip('-');
  auto year = in.digits(4, 6);
  if (!year || !in.skip('-')) return std::nullopt;
  auto month = in.digits(1, 2);
  if (!month || !in.skip('-')) return std::nullopt;
  auto day = in.digits(1, 2);
  int64_t signed_year = negative ? -int64_t(*year) : *year;
  // The month must be checked before days_in_month, which indexes its table with it.
  if (!day || *month < 1 || *month > 12 || *day < 1 || *day > days_in_month(signed_year, *month)) return std::nullopt;
  return days_from_civil(signed_year, *month, *day);
}

// Returns nanoseconds since midnight.
std::optional<int64_t> read_time(Reader& in) {
  auto hour = in.digits(1, 2);
  if (!hour || !in.skip(':')) return std::nullopt;
  auto minute = in.digits(2, 2);
  int second = 0;
  int64_t fraction = 0;
  if (minute && in.skip(':')) {
    auto read = in.digits(2, 2);
    if (!read) return std::nullopt;
    second = *read;
    if (in.skip('.')) {
      int64_t unit = 1'000'000'000;
      bool any = false;
      while (!in.left.empty() && in.left[0] >= '0' && in.left[0] <= '9') {
        // The first digit counts 100'000'000 ns, so ".5" gives 500'000'000. After nine digits the
        // unit is 0, and further digits are consumed without effect.
        unit /= 10;
        fraction += (in.left[0] - '0') * unit;
        in.left.remove_prefix(1);
        any = true;
      }
      if (!any) return std::nullopt;
    }
  }
  if (!minute || *hour > 23 || *minute > 59 || second > 59) return std::nullopt;
  return (int64_t(*hour) * 3600 + *minute * 60 + second) * 1'000'000'000 + fraction;
}

std::string_view trimmed(std::string_view text) {
  while (!text.empty() && text.front() == ' ') text.remove_prefix(1);
  while (!text.empty() && text.back() == ' ') text.remove_suffix(1);
  return text;
}

}  // namespace

CivilDate civil_from_days(int64_t days) {
  // Years that begin in March put the leap day last; eras of 400 years all have the same length.
  days += 719'468;
  int64_t era = floor_divide(days, 146'097);
  auto day_of_era = static_cast<unsigned>(days - era * 146'097);
  // Day 0 is shifted to 719'468, which is day 135'080 of era 4. The leap-day corrections make that
  // (135'080 - 92 + 3) / 365 = year 369 of the era, and the next lines find day 306, January 1;
  // with 1600 and the January carry the year is 1970.
  unsigned year_of_era = (day_of_era - day_of_era / 1460 + day_of_era / 36'524 - day_of_era / 146'096) / 365;
  unsigned day_of_year = day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100);
  unsigned shifted = (5 * day_of_year + 2) / 153;
  int month = static_cast<int>(shifted < 10 ? shifted + 3 : shifted - 9);
  return {year_of_era + era * 400 + (month <= 2), month, static_cast<int>(day_of_year - (153 * shifted + 2) / 5 + 1)};
}

int64_t days_from_civil(int64_t year, int month, int day) {
  // January and February belong to the year that began in the previous March, matching
  // civil_from_days.
  year -= month <= 2;
  int64_t era = floor_divide(year, 400);
  int64_t year_of_era = year - era * 400;
  int64_t day_of_year = (153 * (month > 2 ? month - 3 : month + 9) + 2) / 5 + day - 1;
  return era * 146'097 + year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year - 719'468;
}

int64_t ticks_per_second(TimeUnit unit) {
  // Indexed by the enum's value, so the order here must match TimeUnit's.
  constexpr int64_t units[] = {1, 1'000, 1'000'000, 1'000'000'000};
  return units[static_cast<size_t>(unit)];
}

int64_t ticks_per_day(const DataType& type) {
  switch (type.id) {
    case TypeId::Date32: return 1;
    case TypeId::Date64: return kSecondsPerDay * 1000;
    case TypeId::Timestamp:
    case TypeId::Duration:
    case TypeId::Time32:
    case TypeId::Time64: return kSecondsPerDay * ticks_per_second(type.unit);
    default: return 0;
  }
}

std::string date_text(int64_t days) {
  auto [year, month, day] = civil_from_days(days);
  // The sign is written apart because a width of 4 would count it: year -1 must become "-0001",
  // not "-001".
  return year < 0 ? fmt::format("-{:04}-{:02}-{:02}", -year, month, day)
                  : fmt::format("{:04}-{:02}-{:02}", year, month, day);
}

std::string time_text(int64_t time, TimeUnit unit) {
  int64_t seconds = floor_divide(time, ticks_per_second(unit));
  // Scaled to nanoseconds so that one set of tests picks the shortest of 3, 6 or 9 digits: 1500 ms
  // is 1 s and 500'000'000 ns, printed as ".500".
  int64_t nanoseconds = floor_remainder(time, ticks_per_second(unit)) * (1'000'000'000 / ticks_per_second(unit));
  auto text = fmt::format("{:02}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60);
  if (nanoseconds % 1'000) return text + fmt::format(".{:09}", nanoseconds);
  if (nanoseconds % 1'000'000) return text + fmt::format(".{:06}", nanoseconds / 1'000);
  if (nanoseconds) return text + fmt::format(".{:03}", nanoseconds / 1'000'000);
  return text;
}

std::string timestamp_text(int64_t value, TimeUnit unit, bool utc) {
  int64_t day = kSecondsPerDay * ticks_per_second(unit);
  // Second -1 is day -1 with remainder 86'399, hence 1969-12-31T23:59:59.
  return date_text(floor_divide(value, day)) + "T" + time_text(floor_remainder(value, day), unit) + (utc ? "Z" : "");
}

std::optional<int64_t> parse_date(std::string_view text) {
  Reader in{trimmed(text)};
  auto days = read_date(in);
  return in.left.empty() ? days : std::nullopt;
}

std::optional<int64_t> parse_time(std::string_view text, TimeUnit unit) {
  Reader in{trimmed(text)};
  auto time = read_time(in);
  if (!time || !in.left.empty()) return std::nullopt;
  return *time / (1'000'000'000 / ticks_per_second(unit));
}

std::optional<int64_t> parse_timestamp(std::string_view text, TimeUnit unit) {
  Reader in{trimmed(text)};
  auto days = read_date(in);
  if (!days) return std::nullopt;
  int64_t time = 0, offset = 0;
  if (!in.left.empty()) {
    if (!in.skip('T') && !in.skip('t') && !in.skip(' ')) return std::nullopt;
    auto read = read_time(in);
    if (!read) return std::nullopt;
    time = *read;
    in.left = trimmed(in.left);
    // Noted before skip() consumes the sign.
    bool behind = in.left.starts_with('-');
    if (!in.skip('Z') && !in.skip('z') && (in.skip('+') || in.skip('-'))) {
      auto hours = in.digits(2, 2);
      in.skip(':');
      // The minutes may be omitted: "+02", "+0200" and "+02:00" give the same offset.
      auto minutes = in.left.empty() ? std::optional(0) : in.digits(2, 2);
      if (!hours || !minutes || *hours > 23 || *minutes > 59) return std::nullopt;
      offset = (*hours * 3600 + *minutes * 60) * (behind ? -1 : 1);
    }
    if (!in.left.empty()) return std::nullopt;
  }
  int64_t value = 0;
  // The offset is subtracted to reach UTC: 12:00+02:00 is 10:00. Years have at most six digits, so
  // the seconds fit in 64 bits and only the scaling to ticks and the addition can overflow.
  if (__builtin_mul_overflow(*days * kSecondsPerDay - offset, ticks_per_second(unit), &value) ||
      __builtin_add_overflow(value, time / (1'000'000'000 / ticks_per_second(unit)), &value))
    return std::nullopt;
  return value;
}

}  // namespace tamber::platform
