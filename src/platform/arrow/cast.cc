/*
 * Converts arrays from one type to another. cast() asks can_cast whether the pair of types is
 * supported, then picks a helper by type; nested and dictionary types call cast() again for their
 * children or entries. Most helpers with fixed-width results hand a per-row function to
 * convert_rows, which decides whether a value that does not fit becomes null or fails the cast.
 * Where the validity or the bytes stay the same, the result shares them with the input instead of
 * copying. Text serves as the intermediate form for Decimal256 and for printing values.
 */
#include <fmt/format.h>

#include <charconv>
#include <cmath>

#include "platform/arrow/appender.h"
#include "platform/arrow/calendar.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/number.h"
#include "platform/arrow/text.h"
#include "platform/arrow/utf8.h"
#include "platform/base/ascii.h"

namespace tamber::platform {
namespace {

bool is_plain_number(TypeId id) { return is_integer(id) || is_floating(id); }
bool is_text_or_bytes(TypeId id) { return is_text(id) || is_bytes(id); }

std::unexpected<Error> unsupported(const DataType& from, const DataType& to) {
  return fail(kCast, fmt::format("Casting from {} to {} not supported", from.display(), to.display()));
}

std::unexpected<Error> misfit(const Array& values, size_t row, const DataType& to) {
  return fail(kCast, fmt::format("Can't cast value {} to type {}", value_text(values, row), to.display()));
}

// Runs convert(row, U& out) -> bool for each valid row.
template <class U, class Convert>
Result<ArrayPtr> convert_rows(const Array& values, const TypePtr& to, CastOptions options, Convert&& convert) {
  MutableBuffer out(values.length * sizeof(U));
  U* at = out.as<U>();
  bool any_failed = false;
  BitmapBuilder validity;
  for (size_t i = 0; i < values.length; ++i) {
    // Fresh memory is not cleared, so null rows get a defined value here.
    at[i] = U();
    bool valid = values.is_valid(i);
    bool fits = valid && convert(i, at[i]);
    if (valid && !fits) {
      if (!options.null_on_failure) return misfit(values, i, *to);
      // A validity bitmap is built only from the first failure on, starting with a copy of the
      // earlier rows' bits. Casting 5, 300, 7 to uint8 appends one set bit at row 1, then 0 and 1.
      if (!any_failed) {
        any_failed = true;
        values.validity.present() ? validity.append(values.validity.slice(0, i)) : validity.append(i, true);
      }
    }
    // Rows that were null before have `fits` false and so stay null.
    if (any_failed) validity.append(fits);
  }
  return make_fixed(to, values.length, std::move(out).freeze(),
                    any_failed ? std::move(validity).finish() : values.validity);
}

// Converts one value and returns false if an integer target cannot hold it. Floating targets
// accept everything, at the price of rounding.
template <class From, class To>
bool fit_number(From value, To& out) {
  auto wide = widened(value);
  if constexpr (std::is_same_v<To, Float16>) {
    out = Float16(static_cast<float>(wide));
  } else if constexpr (std::is_floating_point_v<To>) {
    out = static_cast<To>(wide);
  } else if constexpr (is_float_value<From>) {
    // Truncates. Both bounds are powers of two and therefore exact.
    auto whole = std::trunc(static_cast<double>(wide));
    // For int8 the limit is 128: 127.9 truncates to 127 and passes, 128 fails, -128.5 becomes -128
    // and passes. The comparisons are negated so that NaN fails too.
    double limit = std::ldexp(1.0, std::numeric_limits<To>::digits);
    if (!(whole < limit) || !(whole >= (std::is_signed_v<To> ? -limit : 0.0))) return false;
    out = static_cast<To>(whole);
  } else {
    if (!std::in_range<To>(wide)) return false;
    out = static_cast<To>(wide);
  }
  return true;
}

// Whether no value of From can fail in fit_number, judged by value bits and sign: int32 to int64
// (31 and 63 bits) qualifies, while uint32 to int32 and int8 to uint16 do not.
template <class From, class To>
constexpr bool always_fits = is_float_value<To> ||
                             (!is_float_value<From> &&
                              std::numeric_limits<From>::digits <= std::numeric_limits<To>::digits &&
                              (std::is_signed_v<To> || !std::is_signed_v<From>));

Result<ArrayPtr> cast_numbers(const Array& values, const TypePtr& to, CastOptions options) {
  // Stands as the answer if visit_number does not call the lambda for one of the types.
  Result<ArrayPtr> result = unsupported(*values.type, *to);
  visit_number(*values.type, [&]<class From>(From) {
    visit_number(*to, [&]<class To>(To) {
      auto from = values.as<From>();
      if constexpr (always_fits<From, To>) {
        MutableBuffer out(values.length * sizeof(To));
        // Null slots are converted as well; that is harmless because no conversion can fail here
        // and the validity is reused.
        for (size_t i = 0; i < from.size(); ++i) fit_number(from[i], out.as<To>()[i]);
        result = make_fixed(to, values.length, std::move(out).freeze(), values.validity);
      } else {
        result = convert_rows<To>(values, to, options, [&](size_t i, To& out) { return fit_number(from[i], out); });
      }
    });
  });
  return result;
}

// Dates and timestamps share one kind, as they count from the same day; times of day and durations
// are kinds of their own. Other types have kind 0 and match nothing, not even each other.
bool same_kind_of_time(TypeId from, TypeId to) {
  auto kind = [](TypeId id) {
    switch (id) {
      case TypeId::Date32:
      case TypeId::Date64:
      case TypeId::Timestamp: return 1;
      case TypeId::Time32:
      case TypeId::Time64: return 2;
      case TypeId::Duration: return 3;
      default: return 0;
    }
  };
  return kind(from) && kind(from) == kind(to);
}

// Reads the count behind a date, time or duration, stored in 4 or 8 bytes.
int64_t integer_at(const Array& values, size_t i) {
  return *byte_width(*values.type) == 4 ? values.as<int32_t>()[i] : values.as<int64_t>()[i];
}

// Rescales by the ratio of both types' ticks per day, so one rule covers days, dates in
// milliseconds and the four units. Milliseconds to seconds is 86'400'000 / 86'400, a division by
// 1000.
Result<ArrayPtr> cast_times(const Array& values, const TypePtr& to, CastOptions options) {
  int64_t from_ticks = ticks_per_day(*values.type), to_ticks = ticks_per_day(*to);
  bool to_date = to->id == TypeId::Date32;  // Date64 can have a time: `apache-arrow` up to 15 made it of a Date
  auto convert = [&](size_t i, int64_t& out) {
    int64_t value = integer_at(values, i);
    // With to_ticks at 1, -1 ms becomes day -1; truncation would give day 0.
    if (to_date) {
      // Round down to whole days, also before 1970.
      return !__builtin_mul_overflow(floor_divide(value, from_ticks), to_ticks, &out);
    }
    // Finer units can overflow: in nanoseconds a Date32 fits only up to day 106'751, in the year
    // 2262.
    if (to_ticks >= from_ticks) return !__builtin_mul_overflow(value, to_ticks / from_ticks, &out);
    // Date64 rounds down, the others towards zero: -1500 µs becomes -2 ms as Date64 but -1 ms as a
    // timestamp.
    out = to->id == TypeId::Date64 ? floor_divide(value, from_ticks / to_ticks) : value / (from_ticks / to_ticks);
    return true;
  };
  if (*byte_width(*to) == 8) return convert_rows<int64_t>(values, to, options, convert);
  // Computes in 64 bits first, so that a result too large for 32 bits counts as a failure instead
  // of wrapping.
  return convert_rows<int32_t>(values, to, options, [&](size_t i, int32_t& out) {
    int64_t wide = 0;
    if (!convert(i, wide) || !std::in_range<int32_t>(wide)) return false;
    out = static_cast<int32_t>(wide);
    return true;
  });
}

// Whether the unscaled value has at most `precision` digits: 3 admits -999 to 999.
bool fits_precision(Int128 value, int precision) {
  Int128 limit = power_of_ten(precision);
  return value < limit && value > -limit;
}

// Each value as text.
Result<ArrayPtr> printed(const Array& values) {
  // Offsets of 64 bits keep the size of the text from being a limit here; cast_bytes narrows them
  // when the target needs it.
  BytesBuilder<int64_t> texts(large_utf8());
  for (size_t i = 0; i < values.length; ++i)
    if (values.is_null(i))
      texts.append_null();
    else
      TRY(texts.append(value_text(values, i)));
  return std::move(texts).finish();
}

std::string_view trimmed(std::string_view text) {
  while (!text.empty() && (text.front() == ' ' || text.front() == '\t')) text.remove_prefix(1);
  while (!text.empty() && (text.back() == ' ' || text.back() == '\t')) text.remove_suffix(1);
  return text;
}

// Parses the whole text or fails: "12abc" stops before the end and is refused. from_chars accepts
// neither surrounding blanks nor a plus sign, so these are removed first.
template <class T>
bool parse_number(std::string_view text, T& out) {
  text = trimmed(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), out);
  return error == std::errc() && end == text.data() + text.size() && !text.empty();
}

// Handles pairs with a decimal on at least one side, in three parts: Decimal256 through text, then
// anything to Decimal128, then Decimal128 to plain numbers. The later parts rely on Decimal256
// having been dealt with.
Result<ArrayPtr> cast_decimals(const Array& values, const TypePtr& to, CastOptions options) {
  const DataType& from = *values.type;
  if (from.id == TypeId::Decimal256 || to->id == TypeId::Decimal256) {
    // Decimal256 is rare, so it is converted through text.
    if (to->id == TypeId::Decimal256)
      return convert_rows<Int256>(values, to, options, [&](size_t i, Int256& out) {
        auto parsed = parse_decimal(value_text(values, i), to->precision, to->scale);
        if (parsed) out = *parsed;
        return parsed.has_value();
      });
    // Decimal128 and floating targets are reached by parsing the printed values, which leads back
    // through cast() to parse_text.
    if (!is_integer(to->id)) return cast(TRY(printed(values)), to, options);
    Result<ArrayPtr> result = unsupported(from, *to);
    visit_number(*to, [&]<class To>(To) {
      if constexpr (std::is_integral_v<To>)
        result = convert_rows<To>(values, to, options, [&](size_t i, To& out) {
          std::string whole = value_text(values, i);
          // Cuts the fraction off, as integers truncate: "12.75" becomes "12". Without a point,
          // find() returns npos and min() keeps the full length.
          whole.resize(std::min(whole.find('.'), whole.size()));
          // "-0.5" is cut to "-0", whose minus sign from_chars refuses for unsigned types.
          return parse_number(whole == "-0" ? "0" : whole, out);
        });
    });
    return result;
  }
  if (to->id == TypeId::Decimal128) {
    if (from.id == TypeId::Decimal128) {
      int shift = to->scale - from.scale;
      // 10^38 is the largest power of ten an Int128 holds. On a longer upward shift a nonzero
      // value still reaches 10^38 and fails the precision check.
      Int128 factor = power_of_ten(std::min(std::abs(shift), 38));
      return convert_rows<Int128>(values, to, options, [&](size_t i, Int128& out) {
        Int128 value = values.as<Int128>()[i];
        if (shift >= 0) {
          if (__builtin_mul_overflow(value, factor, &out)) return false;
        } else {
          // Rounds half away from zero: 1.25 at scale 2 is 125, and to scale 1 it becomes (125 +
          // 5) / 10 = 13, or 1.3. For -125 the half is subtracted, giving -13.
          out = (value + (value < 0 ? -factor / 2 : factor / 2)) / factor;
        }
        // The product may fit in 128 bits and still have more digits than the target type allows.
        return fits_precision(out, to->precision);
      });
    }
    Result<ArrayPtr> result = unsupported(from, *to);
    visit_number(from, [&]<class From>(From) {
      result = convert_rows<Int128>(values, to, options, [&](size_t i, Int128& out) {
        auto value = widened(values.as<From>()[i]);
        if constexpr (is_float_value<From>) {
          double scaled = std::round(static_cast<double>(value) * std::pow(10.0, to->scale));
          // The bound lies just below 2^127, beyond which the conversion to Int128 would be
          // undefined. NaN fails the negated comparison as well.
          if (!(std::abs(scaled) < 1.7e38)) return false;
          out = static_cast<Int128>(scaled);
        } else if (to->scale >= 0) {
          // The integer 7 at scale 2 is stored as 700.
          if (__builtin_mul_overflow(Int128(value), power_of_ten(to->scale), &out)) return false;
        } else {
          // A negative scale drops digits by truncation: 1250 at scale -2 is stored as 12.
          out = value / power_of_ten(-to->scale);
        }
        return fits_precision(out, to->precision);
      });
    });
    return result;
  }
  Result<ArrayPtr> result = unsupported(from, *to);
  visit_number(*to, [&]<class To>(To) {
    result = convert_rows<To>(values, to, options, [&](size_t i, To& out) {
      Int128 value = values.as<Int128>()[i];
      if constexpr (is_float_value<To>) {
        return fit_number(static_cast<double>(value) / std::pow(10.0, from.scale), out);
      } else {
        // Truncates towards zero: 1299 at scale 2 is 12.99 and becomes 12.
        Int128 whole = value / power_of_ten(from.scale);
        // A negative scale multiplies instead: 5 at scale -2 stands for 500.
        if (from.scale < 0 && __builtin_mul_overflow(value, power_of_ten(-from.scale), &whole)) return false;
        // Compared as Int128, before the narrowing could change the value.
        if (whole < std::numeric_limits<To>::min() || whole > std::numeric_limits<To>::max()) return false;
        out = static_cast<To>(whole);
        return true;
      }
    });
  });
  return result;
}

// Ignores case and surrounding blanks; any other word gives nullopt, which parse_text treats as a
// value that does not fit.
std::optional<bool> parse_boolean(std::string_view text) {
  std::string lower = ascii_lower(trimmed(text));
  for (auto yes : {"true", "t", "yes", "y", "on", "1"})
    if (lower == yes) return true;
  for (auto no : {"false", "f", "no", "n", "off", "0"})
    if (lower == no) return false;
  return std::nullopt;
}

// Adapts a parser that returns an optional int64_t to convert_rows, with the width of the target's
// storage. For 4-byte types a parsed value outside int32_t counts as a failure.
template <class Parse>
Result<ArrayPtr> parse_integers(const Array& values, const TypePtr& to, CastOptions options, Parse parse) {
  auto convert = [&]<class T>(size_t i, T& out) {
    std::optional<int64_t> parsed = parse(values.text(i));
    if (!parsed || !std::in_range<T>(*parsed)) return false;
    out = static_cast<T>(*parsed);
    return true;
  };
  return *byte_width(*to) == 4 ? convert_rows<int32_t>(values, to, options, convert)
                               : convert_rows<int64_t>(values, to, options, convert);
}

// Reads text or binary values as the target type. Types with a syntax of their own are handled in
// the switch; what is left goes to visit_number, and a type it does not visit stays unsupported.
Result<ArrayPtr> parse_text(const Array& values, const TypePtr& to, CastOptions options) {
  switch (to->id) {
    case TypeId::Boolean: {
      BitmapBuilder bits(values.length);
      ValidityBuilder validity;
      for (size_t i = 0; i < values.length; ++i) {
        // Null rows and unreadable text both end as nullopt, so the next line checks validity
        // again to let only the latter fail the cast.
        auto parsed = values.is_valid(i) ? parse_boolean(values.text(i)) : std::nullopt;
        if (values.is_valid(i) && !parsed && !options.null_on_failure) return misfit(values, i, *to);
        bits.append(parsed.value_or(false));
        validity.append(parsed.has_value());
      }
      return make_boolean(std::move(bits).finish(), std::move(validity).finish());
    }
    case TypeId::Date32: return parse_integers(values, to, options, [](auto text) { return parse_date(text); });
    case TypeId::Date64:
      return parse_integers(values, to, options, [](auto text) -> std::optional<int64_t> {
        auto days = parse_date(text);
        // Date64 counts milliseconds: day 1 becomes 86'400'000.
        return days ? std::optional(*days * kSecondsPerDay * 1000) : std::nullopt;
      });
    case TypeId::Time32:
    case TypeId::Time64:
      return parse_integers(values, to, options, [&](auto text) { return parse_time(text, to->unit); });
    case TypeId::Timestamp:
      return parse_integers(values, to, options, [&](auto text) { return parse_timestamp(text, to->unit); });
    case TypeId::Decimal128:
      return convert_rows<Int128>(values, to, options, [&](size_t i, Int128& out) {
        auto parsed = parse_decimal(values.text(i), to->precision, to->scale);
        // The parsed decimal is wider than the target's storage, so it has to narrow to 128 bits
        // as well as parse.
        auto narrow = parsed ? parsed->narrow() : std::nullopt;
        if (narrow) out = *narrow;
        return narrow.has_value();
      });
    case TypeId::Decimal256:
      return convert_rows<Int256>(values, to, options, [&](size_t i, Int256& out) {
        auto parsed = parse_decimal(values.text(i), to->precision, to->scale);
        if (parsed) out = *parsed;
        return parsed.has_value();
      });
    case TypeId::FixedSizeBinary: {
      MutableBuffer bytes;
      for (size_t i = 0; i < values.length; ++i) {
        auto text = values.is_valid(i) ? values.text(i) : std::string_view();
        if (values.is_valid(i) && text.size() != static_cast<size_t>(to->size)) return misfit(values, i, *to);
        // A null row still takes up its full width, because row i is found at i * size.
        values.is_valid(i) ? bytes.append(text) : bytes.pad(to->size);
      }
      return make_fixed(to, values.length, std::move(bytes).freeze(), values.validity);
    }
    default: break;
  }
  Result<ArrayPtr> result = unsupported(*values.type, *to);
  visit_number(*to, [&]<class To>(To) {
    result = convert_rows<To>(values, to, options, [&](size_t i, To& out) {
      if constexpr (std::is_same_v<To, Float16>) {
        // Parsed as a float first and then rounded to half precision.
        float wide = 0;
        if (!parse_number(values.text(i), wide)) return false;
        out = Float16(wide);
        return true;
      } else {
        return parse_number(values.text(i), out);
      }
    });
  });
  return result;
}

// Between the types of text and binary, and from fixed-size binary: the same bytes with other offsets.
Result<ArrayPtr> cast_bytes(const Array& values, const TypePtr& to) {
  // Whether the target has 64-bit offsets.
  bool wide = layout_of(*to) == Layout::Bytes64;
  if (is_text(to->id) && !is_text(values.type->id))
    for (size_t i = 0; i < values.length; ++i)
      if (values.is_valid(i) && !is_utf8(values.text(i)))
        return fail(kCast, fmt::format("row {} of the binary column is not UTF-8", i));
  // Equal layouts, such as Utf8 and Binary, differ in nothing but the type, so the buffers are
  // shared.
  if (layout_of(*values.type) == layout_of(*to)) return with_type(values, to);
  if (layout_of(*values.type) == Layout::Fixed) {
    // Fixed-size values have no offsets, so they are made up: a size of 16 gives 0, 16, 32 and so
    // on. The result is a large binary array over the same bytes, which the call below brings to
    // the target type.
    std::vector<int64_t> ends(values.length + 1);
    for (size_t i = 0; i < ends.size(); ++i) ends[i] = static_cast<int64_t>(i * values.type->size);
    auto large =
        make_bytes(large_binary(), values.length, Buffer::adopt(std::move(ends)), values.values, values.validity);
    return cast_bytes(*large, to);
  }
  if (wide) {
    auto offsets = values.offsets<int32_t>();
    return make_bytes(to, values.length, Buffer::adopt(std::vector<int64_t>(offsets.begin(), offsets.end())),
                      values.bytes, values.validity);
  }
  auto offsets = values.offsets<int64_t>();
  // Offsets of a slice may start far from 0. Subtracting the first lets 5'000'000'000 and
  // 5'000'000'010 become 0 and 10, so only the span of bytes has to fit in 32 bits, not the
  // position; the bytes are sliced to match.
  int64_t first = offsets[0];
  if (offsets.back() - first > INT32_MAX) return batch_too_large();
  std::vector<int32_t> narrow(offsets.size());
  for (size_t i = 0; i < narrow.size(); ++i) narrow[i] = static_cast<int32_t>(offsets[i] - first);
  return make_bytes(to, values.length, Buffer::adopt(std::move(narrow)),
                    values.bytes.slice(first, offsets.back() - first), values.validity);
}

// Casts the items as one array first and then fits the list structure around them. That keeps each
// item at its index, so existing offsets remain valid for the new items.
Result<ArrayPtr> cast_lists(const Array& values, const TypePtr& to, CastOptions options) {
  const TypePtr& item = to->item()->type;
  auto items = TRY(cast(values.children[0], item, options));
  size_t rows = values.length;
  if (values.type->id == TypeId::FixedSizeList) {
    size_t size = values.type->size;
    if (to->id == TypeId::FixedSizeList) {
      // Each row has the same number of items, so different sizes cannot be reconciled.
      if (values.type->size != to->size) return unsupported(*values.type, *to);
      return make_fixed_list(to, rows, std::move(items), values.validity);
    }
    if (to->id == TypeId::List && rows * size > INT32_MAX) return unsupported(*values.type, *to);
    std::vector<int64_t> ends(rows + 1);
    // Lists of size 3 get the offsets 0, 3, 6 and so on, one more than there are rows.
    for (size_t i = 0; i <= rows; ++i) ends[i] = static_cast<int64_t>(i * size);
    Buffer offsets = to->id == TypeId::LargeList ? Buffer::adopt(std::move(ends))
                                                 : Buffer::adopt(std::vector<int32_t>(ends.begin(), ends.end()));
    return make_list(to, rows, std::move(offsets), std::move(items), values.validity);
  }
  // The start of row i in the items, or the end of the last row for i == rows.
  auto at = [&](size_t i) -> int64_t {
    return values.type->id == TypeId::List ? values.offsets<int32_t>()[i] : values.offsets<int64_t>()[i];
  };
  if (to->id == TypeId::FixedSizeList) {
    // Variable lists may leave gaps or have other lengths, so the items are copied row by row
    // until every row fills exactly `size` places.
    ColumnAppender out(item);
    ValidityBuilder validity;
    for (size_t i = 0; i < rows; ++i) {
      bool fits = values.is_valid(i) && at(i + 1) - at(i) == to->size;
      if (!fits && values.is_valid(i) && !options.null_on_failure)
        return fail(kCast, fmt::format("Cannot cast to FixedSizeList({}): value at index {} has length {}", to->size, i,
                                       at(i + 1) - at(i)));
      // Rows that are null or do not fit get `size` null items, which keeps the following rows at
      // their multiples of the size.
      if (fits)
        TRY(out.append(*items, at(i), to->size));
      else
        out.append_nulls(to->size);
      validity.append(fits);
    }
    return make_fixed_list(to, rows, std::move(out).finish(), std::move(validity).finish());
  }
  // The offsets have the right width already and are shared.
  if (values.type->id == to->id) return make_list(to, rows, values.values, std::move(items), values.validity);
  if (to->id == TypeId::LargeList) {
    std::vector<int64_t> ends(rows + 1);
    for (size_t i = 0; i <= rows; ++i) ends[i] = at(i);
    return make_list(to, rows, Buffer::adopt(std::move(ends)), std::move(items), values.validity);
  }
  // The last offset is the largest, so checking it covers the others.
  if (at(rows) > INT32_MAX) return unsupported(*values.type, *to);
  std::vector<int32_t> ends(rows + 1);
  for (size_t i = 0; i <= rows; ++i) ends[i] = static_cast<int32_t>(at(i));
  return make_list(to, rows, Buffer::adopt(std::move(ends)), std::move(items), values.validity);
}

// Pairs the fields by position, ignoring names; order_members is what matches them by name.
Result<ArrayPtr> cast_structs(const Array& values, const TypePtr& to, CastOptions options) {
  if (values.children.size() != to->fields.size()) return unsupported(*values.type, *to);
  std::vector<ArrayPtr> children;
  for (size_t i = 0; i < values.children.size(); ++i)
    children.push_back(TRY(cast(values.children[i], to->fields[i]->type, options)));
  return make_struct(to, values.length, std::move(children), values.validity);
}

// Casts each dictionary entry once and then looks the rows up by key, so repeated values cost no
// further conversion. Entries that no row uses are cast too, and can make the cast fail.
Result<ArrayPtr> decode_dictionary(const Array& values, const TypePtr& to, CastOptions options) {
  auto entries = TRY(cast(values.dictionary, to, options));
  return take(*entries, *make_fixed(values.type->key, values.length, values.values, values.validity));
}

// Numbers distinct values in the order of their first appearance: "b", "a", null, "b" gives the
// keys 0, 1, null, 0. `firsts` holds the row where each entry came first, here 0 and 1, and take()
// builds the dictionary from those rows.
Result<ArrayPtr> encode_dictionary(const Array& values, const TypePtr& to) {
  std::unordered_map<std::string, int64_t, Hasher> keys;
  std::vector<uint32_t> firsts;
  FixedBuilder<int64_t> rows(int64(), values.length);
  std::string bytes;
  for (size_t i = 0; i < values.length; ++i) {
    if (values.is_null(i)) {
      rows.append_null();
      continue;
    }
    bytes.clear();
    append_row_key(values, i, bytes, FloatKey::Bits);
    // The number of entries so far is the next key. If the value is known, emplace leaves the map
    // alone and returns the existing key.
    auto [entry, is_new] = keys.emplace(bytes, firsts.size());
    if (is_new) firsts.push_back(static_cast<uint32_t>(i));
    rows.append(entry->second);
  }
  // Keys are counted in 64 bits and narrowed once at the end; a failure there is reported as an
  // overflow of the key type.
  auto narrow = cast(std::move(rows).finish(), to->key);
  if (!narrow) return fail(kKeyOverflow, to->display());
  return make_dictionary(to, values.length, (*narrow)->values, TRY(take(values, firsts)), (*narrow)->validity);
}

}  // namespace

// Decides by the types alone, so a single value can still fail later. The order of the tests
// matters: dictionaries are replaced by their value type first, and nested types are settled
// before the plain ones. A pair allowed here needs a branch in cast() that handles it.
bool can_cast(const DataType& from, const DataType& to) {
  if (from == to || from.id == TypeId::Null) return true;
  if (from.id == TypeId::Dictionary) return can_cast(*from.value, to);
  if (to.id == TypeId::Dictionary) return can_cast(from, *to.value);
  if (is_list(from.id) && is_list(to.id))
    return can_cast(*from.item()->type, *to.item()->type) &&
           (from.id != TypeId::FixedSizeList || to.id != TypeId::FixedSizeList || from.size == to.size);
  if (from.id == TypeId::Struct && to.id == TypeId::Struct) {
    if (from.fields.size() != to.fields.size()) return false;
    for (size_t i = 0; i < from.fields.size(); ++i)
      if (!can_cast(*from.fields[i]->type, *to.fields[i]->type)) return false;
    return true;
  }
  // Other pairs with a nested type can only be printed as text.
  if (is_nested(from.id) || is_nested(to.id)) return is_text(to.id);
  if (is_text(to.id)) return true;
  if (is_text(from.id))
    return to.id != TypeId::Null && to.id != TypeId::Duration &&
           !(to.id >= TypeId::IntervalYearMonth && to.id <= TypeId::IntervalMonthDayNano);
  if (is_bytes(to.id)) return is_bytes(from.id) || from.id == TypeId::FixedSizeBinary;
  if (is_bytes(from.id)) return to.id == TypeId::FixedSizeBinary;
  if (is_numeric(from.id) && is_numeric(to.id)) return true;
  if (from.id == TypeId::Boolean) return is_numeric(to.id) && !is_decimal(to.id);
  if (to.id == TypeId::Boolean) return is_plain_number(from.id);
  if (same_kind_of_time(from.id, to.id)) return true;
  // Dates and times convert to and from their integer count.
  return (is_temporal(from.id) && is_integer(to.id)) || (is_integer(from.id) && is_temporal(to.id));
}

// Puts struct members into the order of `type` by name, at every level it can match, without
// casting values. Members {b, a} against {a, b} take child 1 and then child 0. If a name is
// missing, that level is returned as it was.
ArrayPtr order_members(const ArrayPtr& values, const DataType& type) {
  const DataType& from = *values->type;
  bool lists = is_list(from.id) && is_list(type.id), structs = from.id == TypeId::Struct && type.id == from.id;
  if (from == type || !(lists || structs) || from.fields.size() != type.fields.size()) return values;
  // Copies the array object only; the input keeps its own list of children, while their data is
  // shared.
  auto ordered = std::make_shared<Array>(*values);
  auto fields = from.fields;
  std::vector<bool> taken(fields.size());
  for (size_t i = 0; i < fields.size(); ++i) {
    size_t at = 0;
    if (structs)
      while (at < fields.size() && (taken[at] || from.fields[at]->name != type.fields[i]->name)) ++at;
    if (at == fields.size()) return values;
    taken[at] = true;
    ordered->children[i] = order_members(values->children[at], *type.fields[i]->type);
    // Keeps the source field but gives it the type of the reordered child, which may have changed
    // further down.
    fields[i] = from.fields[at]->with_type(ordered->children[i]->type);
  }
  DataType ordered_type = from;
  ordered_type.fields = std::move(fields);
  ordered->type = std::make_shared<const DataType>(std::move(ordered_type));
  return ordered;
}

// Tries the special cases from the outside in, and later branches rely on earlier ones having
// returned. Null arrays come first, since they convert to nulls of any type, and the plain numbers
// come last.
Result<ArrayPtr> cast(const ArrayPtr& values, const TypePtr& to, CastOptions options) {
  const DataType& from = *values->type;
  if (from == *to) return values;
  if (!can_cast(from, *to)) return unsupported(from, *to);
  if (from.id == TypeId::Null) return make_nulls(to, values->length);
  if (to->id == TypeId::Dictionary) {
    // A dictionary as the source is decoded by this call, so going from one dictionary type to
    // another means decoding and encoding again.
    auto plain = TRY(cast(values, to->value, options));
    return encode_dictionary(*plain, to);
  }
  if (from.id == TypeId::Dictionary) return decode_dictionary(*values, to, options);
  if (is_list(from.id) && is_list(to->id)) return cast_lists(*values, to, options);
  if (from.id == TypeId::Struct && to->id == TypeId::Struct) return cast_structs(*values, to, options);
  if (is_text_or_bytes(to->id)) {
    if (is_text_or_bytes(from.id) || from.id == TypeId::FixedSizeBinary) return cast_bytes(*values, to);
    // can_cast lets binary targets through only from text and binary sources, so printing happens
    // for text targets alone.
    return cast_bytes(*TRY(printed(*values)), to);
  }
  if (is_text_or_bytes(from.id)) return parse_text(*values, to, options);
  if (from.id == TypeId::Boolean) {
    // Widens the bits to bytes of 0 and 1, so the numeric casts need no case for booleans.
    std::vector<uint8_t> bytes(values->length);
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = values->bits[i];
    return cast(make_fixed(uint8(), std::move(bytes), values->validity), to, options);
  }
  if (to->id == TypeId::Boolean) {
    BitmapBuilder bits(values->length);
    visit_number(from, [&]<class T>(T) {
      // Any value other than zero is true, NaN included. Null rows get a bit as well, hidden by
      // the shared validity.
      for (T value : values->as<T>()) bits.append(widened(value) != 0);
    });
    return make_boolean(std::move(bits).finish(), values->validity);
  }
  // Must precede the numeric cast, which would copy the count without adjusting its unit.
  if (same_kind_of_time(from.id, to->id)) return cast_times(*values, to, options);
  if (is_decimal(from.id) || is_decimal(to->id)) return cast_decimals(*values, to, options);
  // Also covers dates and times to and from integers, where the count is taken over as a number.
  return cast_numbers(*values, to, options);
}

}  // namespace tamber::platform
