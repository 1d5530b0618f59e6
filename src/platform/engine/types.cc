/*
 * Chooses the type to which two operands are converted, and parses type names. common_type() and
 * arithmetic_type() first unwrap dictionaries, then hand over to a helper for integers, numbers,
 * moments or lists; a null result means that the operands don't go together, and list items go
 * back through common_type(). parse_type() runs a TypeReader, which consumes its text from the
 * front and gives null on the first error.
 */
#include "platform/engine/types.h"

#include <algorithm>
#include <charconv>

#include "platform/arrow/calendar.h"

namespace tamber::platform {
namespace {

// The digits that an integer type may need.
int digits(TypeId id) {
  switch (id) {
    case TypeId::Int8:
    case TypeId::UInt8: return 3;
    case TypeId::Int16:
    case TypeId::UInt16: return 5;
    case TypeId::Int32:
    case TypeId::UInt32: return 10;
    case TypeId::Int64: return 19;
    default: return 20;
  }
}

// With equal signedness the wider type wins. Otherwise the signed type must be strictly wider than
// the unsigned one to hold its values: Int64 and UInt32 give Int64, but Int8 and UInt16 give
// Int32. Null if UInt64 meets a signed type, as no integer here holds both ranges; callers choose
// their own fallback.
TypePtr common_integer(const TypePtr& left, const TypePtr& right) {
  size_t a = *byte_width(*left), b = *byte_width(*right);
  if (is_signed_integer(left->id) == is_signed_integer(right->id)) return a >= b ? left : right;
  bool left_signed = is_signed_integer(left->id);
  size_t signed_width = left_signed ? a : b, unsigned_width = left_signed ? b : a;
  if (signed_width > unsigned_width) return left_signed ? left : right;
  return unsigned_width == 1 ? int16() : unsigned_width == 2 ? int32() : unsigned_width == 4 ? int64() : nullptr;
}

TypePtr common_number(const TypePtr& left, const TypePtr& right) {
  if (is_integer(left->id) && is_integer(right->id)) {
    auto integer = common_integer(left, right);
    // 20 digits hold all of UInt64 and Int64.
    return integer ? integer : decimal128(20, 0);
  }
  if (is_floating(left->id) || is_floating(right->id)) {
    // A float32 holds integers of up to 24 bits exactly.
    auto fits_float32 = [](const TypePtr& type) {
      // Int16 and Float32 give Float32, while Int32 and Float32 give Float64. Decimals don't fit
      // either, so a decimal beside a float becomes Float64.
      return type->id == TypeId::Float16 || type->id == TypeId::Float32 ||
             (is_integer(type->id) && *byte_width(*type) <= 2);
    };
    return fits_float32(left) && fits_float32(right) ? float32() : float64();
  }
  // Must follow the check for floats, so that Decimal256 beside a float still has a type.
  if (left->id == TypeId::Decimal256 || right->id == TypeId::Decimal256) return nullptr;
  auto whole = [](const TypePtr& type) {
    return is_decimal(type->id) ? type->precision - type->scale : digits(type->id);
  };
  int scale = std::max(left->scale, right->scale);
  // Keeps the most digits on each side of the point, up to the 38 that Decimal128 has.
  // Decimal128(10, 2) and Decimal128(8, 4) have 8 and 4 whole digits, which gives Decimal128(12,
  // 4).
  return decimal128(std::min(38, std::max(whole(left), whole(right)) + scale), scale);
}

TypePtr common_moment(const TypePtr& left, const TypePtr& right) {
  auto is_date = [](const TypePtr& type) { return type->id == TypeId::Date32 || type->id == TypeId::Date64; };
  auto is_time = [](const TypePtr& type) { return type->id == TypeId::Time32 || type->id == TypeId::Time64; };
  if (is_date(left) && is_date(right)) return date64();
  // The finer unit, so that no ticks are rounded: seconds and nanoseconds give nanoseconds.
  auto unit = ticks_per_second(left->unit) >= ticks_per_second(right->unit) ? left->unit : right->unit;
  // Time32 exists only for seconds and milliseconds, Time64 only for the finer units. The
  // comparison relies on TimeUnit being ordered from coarse to fine.
  if (is_time(left) && is_time(right)) return unit >= TimeUnit::Microsecond ? time64(unit) : time32(unit);
  // If both have a time zone, the left one wins.
  if (left->id == TypeId::Timestamp && right->id == TypeId::Timestamp)
    return timestamp(unit, left->timezone ? left->timezone : right->timezone);
  if (left->id == TypeId::Timestamp && is_date(right)) return left;
  if (is_date(left) && right->id == TypeId::Timestamp) return right;
  if (left->id == TypeId::Duration && right->id == TypeId::Duration) return duration(unit);
  return nullptr;
}

TypePtr common_list(const TypePtr& left, const TypePtr& right) {
  auto item = common_type(left->item()->type, right->item()->type);
  if (!item) return nullptr;
  // Only equal fixed sizes can stay fixed. Sizes 2 and 3 give a List, or a fixed size beside a
  // LargeList gives a LargeList.
  if (left->id == TypeId::FixedSizeList && right->id == TypeId::FixedSizeList && left->size == right->size)
    return fixed_size_list(item_field(item), left->size);
  bool is_large = left->id == TypeId::LargeList || right->id == TypeId::LargeList;
  return is_large ? large_list(item_field(item)) : list(item_field(item));
}

// Recursive descent parser for type names.
class TypeReader {
 public:
  explicit TypeReader(std::string_view text) : rest_(text) {}

  TypePtr whole() {
    auto type = read();
    // Leftover text makes the name invalid, even a trailing blank.
    return rest_.empty() ? type : nullptr;
  }

 private:
  // Stops before a blank, parenthesis or comma, and is empty if one of them (other than a leading
  // blank) comes next. Callers must reject an empty word where they need one.
  std::string_view word() {
    skip_blanks();
    size_t end = 0;
    while (end < rest_.size() && !std::string_view(" (),").contains(rest_[end])) ++end;
    auto found = rest_.substr(0, end);
    rest_.remove_prefix(end);
    return found;
  }
  bool take(char c) {
    skip_blanks();
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  void skip_blanks() {
    while (rest_.starts_with(' ')) rest_.remove_prefix(1);
  }
  std::optional<int> number() {
    auto text = word();
    int value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The number must fill the whole word, so "3x" fails, as does a value that overflows int. A
    // minus sign is accepted, so callers check the range.
    return error == std::errc() && end == text.data() + text.size() && !text.empty() ? std::optional(value)
                                                                                     : std::nullopt;
  }
  std::optional<TimeUnit> unit() {
    constexpr std::string_view kNames[] = {"Second", "Millisecond", "Microsecond", "Nanosecond"};
    auto found = std::ranges::find(kNames, word());
    // The index becomes the enumerator, so kNames must keep the order of TimeUnit.
    return found == std::end(kNames) ? std::nullopt : std::optional(static_cast<TimeUnit>(found - kNames));
  }

  TypePtr read() {
    // Limits for untrusted type names: nesting, and the size of a single row.
    if (++depth_ > kMaxNesting) return nullptr;
    auto type = read_nested();
    --depth_;
    // Checked at each level on the way out. An item thus has at most 2^20 slots when slots()
    // multiplies it by an int size, which can't overflow 64 bits.
    return type && slots(*type) <= kMaxSlots ? type : nullptr;
  }

  // Values that one row takes at least.
  static int64_t slots(const DataType& type) {
    if (type.id == TypeId::FixedSizeBinary) return type.size / 8;
    // Nested fixed sizes multiply: 1000 lists of 1000 Int8 take 1,000,000 slots and pass, 2000 of
    // them don't. Other lists count as 1, since a row may be empty.
    return type.id == TypeId::FixedSizeList ? type.size * slots(*type.item()->type) : 1;
  }

  TypePtr read_nested() {
    auto name = word();
    // Relies on the order of TypeId. Decimals and the ids from Time32 to just before Binary are
    // skipped, so their names can match only in with_arguments().
    for (auto id = TypeId::Null; id <= TypeId::LargeUtf8; id = static_cast<TypeId>(static_cast<int>(id) + 1))
      if (!is_decimal(id) && (id < TypeId::Time32 || id >= TypeId::Binary) && simple_type(id)->display() == name)
        return simple_type(id);
    if (!take('(')) return nullptr;
    auto type = with_arguments(name);
    // with_arguments() leaves the closing parenthesis of the type itself to this line.
    return type && take(')') ? type : nullptr;
  }

  TypePtr with_arguments(std::string_view name) {
    if (name == "Decimal128" || name == "Decimal256") {
      auto precision = number();
      auto scale = take(',') ? number() : std::nullopt;
      int most = name == "Decimal128" ? 38 : 76;
      if (!precision || !scale || *precision < 1 || *precision > most || std::abs(*scale) > most) return nullptr;
      return name == "Decimal128" ? decimal128(*precision, *scale) : decimal256(*precision, *scale);
    }
    if (name == "FixedSizeBinary") {
      auto width = number();
      return width && *width >= 0 ? fixed_size_binary(*width) : nullptr;
    }
    if (name == "Dictionary") {
      auto key = read();
      auto value = take(',') ? read() : nullptr;
      // plain_type() unwraps a single level, so a dictionary's values must not be a dictionary
      // again.
      bool is_plain = value && !is_nested(value->id) && value->id != TypeId::Dictionary;
      return key && is_integer(key->id) && is_plain ? dictionary(key, value) : nullptr;
    }
    if (name == "List" || name == "LargeList" || name == "FixedSizeList") {
      // The 0 only lets the other lists pass the next check.
      auto size = name == "FixedSizeList" ? number() : 0;
      if (!size || *size < 0 || (name == "FixedSizeList" && !take(','))) return nullptr;
      auto item = read();
      if (!item) return nullptr;
      if (name == "FixedSizeList") return fixed_size_list(item_field(item), *size);
      return name == "List" ? list(item_field(item)) : large_list(item_field(item));
    }
    auto time_unit = unit();
    if (!time_unit) return nullptr;
    bool is_fine = *time_unit >= TimeUnit::Microsecond;
    if (name == "Time32") return is_fine ? nullptr : time32(*time_unit);
    if (name == "Time64") return is_fine ? time64(*time_unit) : nullptr;
    if (name == "Duration") return duration(*time_unit);
    if (name != "Timestamp" || !take(',')) return nullptr;
    auto zone = word();
    if (zone == "None") return timestamp(*time_unit);
    if (zone != "Some" || !take('(')) return nullptr;
    zone = word();
    // A lone quote both starts and ends with one; the length check rejects it before size() - 2
    // would wrap.
    if (zone.size() < 2 || !zone.starts_with('"') || !zone.ends_with('"') || !take(')')) return nullptr;
    return timestamp(*time_unit, std::string(zone.substr(1, zone.size() - 2)));
  }

  static constexpr int kMaxNesting = 100;
  static constexpr int64_t kMaxSlots = 1 << 20;

  std::string_view rest_;
  int depth_ = 0;
};

}  // namespace

// Returns a reference into its argument, which must outlive the result.
const TypePtr& plain_type(const TypePtr& type) { return type->id == TypeId::Dictionary ? type->value : type; }

TypePtr common_type(const TypePtr& dictionary_or_left, const TypePtr& dictionary_or_right) {
  const TypePtr& left = plain_type(dictionary_or_left);
  const TypePtr& right = plain_type(dictionary_or_right);
  TypeId a = left->id, b = right->id;
  // Null has no values to convert, so the other type is taken as it is.
  if (*left == *right || b == TypeId::Null) return left;
  if (a == TypeId::Null) return right;
  if (is_numeric(a) && is_numeric(b)) return common_number(left, right);
  if (is_temporal(a) && is_temporal(b)) return common_moment(left, right);
  if (is_text(a) && is_text(b)) return large_utf8();
  auto reads_as = [](TypeId text, TypeId moment) {
    return is_text(text) && is_temporal(moment) && moment != TypeId::Duration;
  };
  if (reads_as(a, b)) return right;
  if (reads_as(b, a)) return left;
  auto holds_bytes = [](TypeId id) { return is_bytes(id) || id == TypeId::FixedSizeBinary; };
  // Fixed widths that differ, such as 4 and 8, end up here and become Binary.
  if (holds_bytes(a) && holds_bytes(b))
    return a == TypeId::LargeBinary || b == TypeId::LargeBinary ? large_binary() : binary();
  if (is_list(a) && is_list(b)) return common_list(left, right);
  return nullptr;
}

TypePtr arithmetic_type(const TypePtr& dictionary_or_left, const TypePtr& dictionary_or_right, bool is_sum) {
  const TypePtr& left = plain_type(dictionary_or_left);
  const TypePtr& right = plain_type(dictionary_or_right);
  auto is_number = [](const TypePtr& type) { return is_numeric(type->id) || type->id == TypeId::Null; };
  if (is_number(left) && is_number(right)) {
    if (left->id == TypeId::Null && right->id == TypeId::Null) return int64();
    if (is_integer(left->id) && is_integer(right->id)) {
      auto integer = common_integer(left, right);
      // Unlike in common_type(), UInt64 with a signed type stays an integer here instead of
      // becoming a decimal.
      return integer ? integer : int64();
    }
    // A Null operand takes the other's type, so Null and Int32 with a decimal-free result give
    // Int32.
    auto type = common_number(left->id == TypeId::Null ? right : left, right->id == TypeId::Null ? left : right);
    // Decimals are kept only for sums; other arithmetic on them is done in Float64.
    return type && is_decimal(type->id) && !is_sum ? float64() : type;
  }
  return is_sum && (is_temporal(left->id) || is_temporal(right->id)) ? common_moment(left, right) : nullptr;
}

TypePtr parse_type(std::string_view text) { return TypeReader(text).whole(); }

}  // namespace tamber::platform
