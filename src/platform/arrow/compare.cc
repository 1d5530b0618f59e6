/*
 * Turns two columns, or a column and a scalar, into a bitmap of answers with a separate validity
 * bitmap, and builds comparators for single pairs of rows. compare() first settles columns of type
 * Null, null scalars and dictionaries and moves a lone scalar to the right, so the kernels it
 * calls need to handle a repeated right side only. Those kernels also compute a bit for null rows,
 * which means nothing until the validity is attached. AND and OR instead carry true and false as
 * two words per 64 rows, and a row in neither is null.
 */
#include <fmt/format.h>
#include <immintrin.h>

#include "platform/arrow/calendar.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/number.h"

namespace tamber::platform {
namespace {

// Total order of floats: -0.0 equals 0.0, NaN equals itself and is greater than every number. Branch-free, so that the
// compiler can vectorize loops over it.
template <class T>
bool same(T a, T b) {
  // x != x holds only for NaN, so the second half makes two NaNs equal.
  if constexpr (std::is_floating_point_v<T>)
    return (a == b) | ((a != a) & (b != b));
  else
    return a == b;
}
template <class T>
bool less(T a, T b) {
  // The second half puts a number before NaN. With NaN on the left both halves are false, so
  // nothing comes after it.
  if constexpr (std::is_floating_point_v<T>)
    return (a < b) | ((a == a) & (b != b));
  else
    return a < b;
}

template <Comparison how, class T>
bool holds(T a, T b) {
  // Negating less() works only because the order is total: 1 <= NaN becomes !less(NaN, 1), which
  // is true, where the plain operator would give false.
  switch (how) {
    case Comparison::Equal: return same(a, b);
    case Comparison::NotEqual: return !same(a, b);
    case Comparison::Less: return less(a, b);
    case Comparison::LessOrEqual: return !less(b, a);
    case Comparison::Greater: return less(b, a);
    case Comparison::GreaterOrEqual: return !less(a, b);
  }
}

// Calls visit with the comparison as a constant.
template <class Visit>
auto with_comparison(Comparison how, Visit&& visit) {
  switch (how) {
    case Comparison::Equal: return visit.template operator()<Comparison::Equal>();
    case Comparison::NotEqual: return visit.template operator()<Comparison::NotEqual>();
    case Comparison::Less: return visit.template operator()<Comparison::Less>();
    case Comparison::LessOrEqual: return visit.template operator()<Comparison::LessOrEqual>();
    case Comparison::Greater: return visit.template operator()<Comparison::Greater>();
    // Handled after the switch, so that every path returns a value.
    case Comparison::GreaterOrEqual: break;
  }
  return visit.template operator()<Comparison::GreaterOrEqual>();
}

// The comparison that gives the same answer with the sides swapped: 3 < x becomes x > 3. Equal and
// NotEqual are symmetric and stay.
Comparison mirrored(Comparison how) {
  switch (how) {
    case Comparison::Less: return Comparison::Greater;
    case Comparison::LessOrEqual: return Comparison::GreaterOrEqual;
    case Comparison::Greater: return Comparison::Less;
    case Comparison::GreaterOrEqual: return Comparison::LessOrEqual;
    default: return how;
  }
}

bool holds(Comparison how, int order) {
  switch (how) {
    case Comparison::Equal: return order == 0;
    case Comparison::NotEqual: return order != 0;
    case Comparison::Less: return order < 0;
    case Comparison::LessOrEqual: return order <= 0;
    case Comparison::Greater: return order > 0;
    case Comparison::GreaterOrEqual: return order >= 0;
  }
  return false;
}

// A bitmap of test(i) for every row. 64 results are first stored as bytes, which the compiler vectorizes, and then
// packed into one word.
template <class Test>
Bitmap test_rows(size_t rows, Test&& test) {
  BitmapBuilder bits(rows);
  // _mm256_load_si256 needs this alignment.
  alignas(32) uint8_t answers[64];
  size_t i = 0;
  for (; i + 64 <= rows; i += 64) {
    // movemask gathers the top bit of each byte, so a true row must set it. The test runs on null
    // rows too and has to cope with them.
    for (size_t j = 0; j < 64; ++j) answers[j] = test(i + j) ? 0xFF : 0;
    auto half = [&](int at) {
      return static_cast<uint32_t>(_mm256_movemask_epi8(_mm256_load_si256(reinterpret_cast<__m256i*>(answers + at))));
    };
    // Row i lands in bit 0 and row i + 63 in bit 63. The cast to uint32_t in half() keeps a set
    // bit 31 from being sign-extended over the upper rows.
    bits.append_word(half(0) | uint64_t(half(32)) << 32, 64);
  }
  // The remainder goes bit by bit: of 130 rows, two words cover 128 and this loop the other 2.
  for (; i < rows; ++i) bits.append(test(i));
  return std::move(bits).finish();
}

template <class T>
Bitmap compare_numbers(Comparison how, const Array& left, const Array& right, bool right_repeated, size_t rows) {
  const T* a = reinterpret_cast<const T*>(left.values.data());
  const T* b = reinterpret_cast<const T*>(right.values.data());
  return with_comparison(how, [&]<Comparison kHow>() {
    if (right_repeated) {
      // The scalar is widened once, outside the loop, and captured by value.
      auto value = widened(*b);
      return test_rows(rows, [=](size_t i) { return holds<kHow>(widened(a[i]), value); });
    }
    return test_rows(rows, [=](size_t i) { return holds<kHow>(widened(a[i]), widened(b[i])); });
  });
}

template <class Offset>
Bitmap compare_text(Comparison how, const Array& left, const Array& right, bool right_repeated, size_t rows) {
  TextColumn<Offset> a(left), b(right);
  // Equality needs no order, so it is tested with == instead of the sign of compare().
  if (how == Comparison::Equal || how == Comparison::NotEqual) {
    bool wanted = how == Comparison::Equal;
    return test_rows(rows, [&](size_t i) { return (a[i] == b[right_repeated ? 0 : i]) == wanted; });
  }
  return test_rows(rows, [&](size_t i) { return holds(how, a[i].compare(b[right_repeated ? 0 : i])); });
}

// 128 bits, since most timestamps in seconds overflow 64 bits in nanoseconds.
Bitmap compare_moments(Comparison how, const Array& left, const Array& right, bool right_repeated, size_t rows) {
  auto scaled = [](const Array& values, size_t i, int64_t by) {
    return Int128(*byte_width(*values.type) == 4 ? values.as<int32_t>()[i] : values.as<int64_t>()[i]) * by;
  };
  // Each side is multiplied by the other's ticks per day, which brings both to one unit without a
  // division that would lose precision. With 1 tick a day on the left and 86,400 on the right, a
  // left 2 becomes 172,800 and equals a right 172,800, which is multiplied by 1.
  int64_t left_ticks = ticks_per_day(*left.type), right_ticks = ticks_per_day(*right.type);
  return test_rows(rows, [&](size_t i) {
    Int128 a = scaled(left, i, right_ticks), b = scaled(right, right_repeated ? 0 : i, left_ticks);
    return holds(how, a < b ? -1 : a > b);
  });
}

std::unexpected<Error> incomparable(const DataType& left, const DataType& right) {
  return fail(kInvalidArgument,
              fmt::format("Invalid comparison operation: {} and {}", left.display(), right.display()));
}

Result<Bitmap> compare_values(Comparison how, const Array& left, const Array& right, bool right_repeated, size_t rows) {
  std::optional<Bitmap> result;
  // The lambda fills the result only for the types that visit_number() handles; the others go on
  // to the switch.
  if (visit_number(*left.type,
                   [&]<class T>(T) { result = compare_numbers<T>(how, left, right, right_repeated, rows); }))
    return *std::move(result);
  auto at = [right_repeated](size_t i) { return right_repeated ? 0 : i; };
  switch (left.type->id) {
    case TypeId::Boolean:
      // The difference of two bits is -1, 0 or 1, so false comes before true.
      return test_rows(rows, [&](size_t i) { return holds(how, left.bits[i] - right.bits[at(i)]); });
    case TypeId::Utf8:
    case TypeId::Binary: return compare_text<int32_t>(how, left, right, right_repeated, rows);
    case TypeId::LargeUtf8:
    case TypeId::LargeBinary: return compare_text<int64_t>(how, left, right, right_repeated, rows);
    case TypeId::FixedSizeBinary:
      return test_rows(rows, [&](size_t i) { return holds(how, left.text(i).compare(right.text(at(i)))); });
    case TypeId::Decimal128: return compare_numbers<Int128>(how, left, right, right_repeated, rows);
    case TypeId::Decimal256: return compare_numbers<Int256>(how, left, right, right_repeated, rows);
    default: break;
  }
  // The types left over have no order here, so they are compared for equality only.
  if (how != Comparison::Equal && how != Comparison::NotEqual) return incomparable(*left.type, *right.type);
  bool wanted = how == Comparison::Equal;
  return test_rows(rows, [&](size_t i) { return equal_rows(left, i, right, at(i)) == wanted; });
}

// One bitmap of zeros serves as both values and validity.
Datum all_null(size_t rows, bool repeated) {
  BitmapBuilder none(rows);
  none.append(rows, false);
  Bitmap bits = std::move(none).finish();
  return {make_boolean(bits, bits), repeated};
}

// Three-valued logic for 64 rows at a time: one word has the rows that are true, one those that are false.
struct Truth {
  explicit Truth(const Datum& value) : array(*value.array), repeated(value.repeated) {
    // 1 for true, -1 for false and 0 for null.
    if (repeated) one = array.is_null(0) ? 0 : array.bits[0] ? 1 : -1;
  }
  std::pair<uint64_t, uint64_t> word(size_t i) const {
    if (repeated) return {one > 0 ? ~uint64_t(0) : 0, one < 0 ? ~uint64_t(0) : 0};
    // Without a validity bitmap, all rows count as valid. The mask leaves a null row clear in both
    // words.
    uint64_t bits = array.bits.word(i), valid = array.validity.present() ? array.validity.word(i) : ~uint64_t(0);
    return {bits & valid, ~bits & valid};
  }
  const Array& array;
  bool repeated;
  int one = 0;
};

template <class Combine>
Result<Datum> combine_truth(const Datum& left, const Datum& right, Combine&& combine) {
  if (left.array->type->id != TypeId::Boolean || right.array->type->id != TypeId::Boolean)
    return fail(kInvalidArgument, fmt::format("AND and OR take conditions, not {} and {}", left.array->type->display(),
                                              right.array->type->display()));
  bool repeated = left.repeated && right.repeated;
  // Two columns are taken to have the same length.
  size_t rows = repeated ? 1 : left.repeated ? right.array->length : left.array->length;
  Truth a(left), b(right);
  // Without nulls on either side each row is in exactly one of the two words, so the validity
  // would be all ones and is left out.
  bool nullable = (left.repeated ? a.one == 0 : left.array->validity.present()) ||
                  (right.repeated ? b.one == 0 : right.array->validity.present());
  BitmapBuilder bits(rows), valid(nullable ? rows : 0);
  for (size_t i = 0; i < rows; i += 64) {
    auto [yes, no] = combine(a.word(i), b.word(i));
    // The last word may be partial. The inversion in word() and an all-ones scalar can set bits
    // past the end, and the count leaves them out.
    size_t count = std::min<size_t>(64, rows - i);
    bits.append_word(yes, count);
    if (nullable) valid.append_word(yes | no, count);
  }
  return Datum{make_boolean(std::move(bits).finish(), nullable ? std::move(valid).finish() : Bitmap()), repeated};
}

}  // namespace

Result<Datum> compare(Comparison how, const Datum& left, const Datum& right) {
  const Array& a = *left.array;
  const Array& b = *right.array;
  bool repeated = left.repeated && right.repeated;
  size_t rows = repeated ? 1 : left.repeated ? b.length : a.length;
  // This precedes the type test, so that a column of type Null can be compared with any type.
  if (a.type->id == TypeId::Null || b.type->id == TypeId::Null) return all_null(rows, repeated);
  bool moments = *a.type != *b.type && ticks_per_day(*a.type) && ticks_per_day(*b.type);
  if (*a.type != *b.type && !moments) return incomparable(*a.type, *b.type);
  if ((left.repeated && a.is_null(0)) || (right.repeated && b.is_null(0))) return all_null(rows, repeated);
  // The swapped call has a column on the left, so it cannot get here again.
  if (left.repeated && !right.repeated) return compare(mirrored(how), right, left);
  if (a.type->id == TypeId::Dictionary) {
    Datum value = right.repeated ? Datum::value(TRY(cast(right.array, b.type->value))) : Datum();
    // Worthwhile only while the dictionary is no longer than the column: 10 entries under 1,000
    // rows take 10 comparisons, and each row then picks its answer by its key.
    if (right.repeated && a.dictionary->length <= a.length) {
      // Compare the dictionary's entries instead of the rows.
      auto answers = TRY(compare(how, {a.dictionary}, value));
      // The keys are viewed as a plain integer array with the column's validity, so a null key
      // gives a null answer.
      return Datum{TRY(take(*answers.array, *make_fixed(a.type->key, a.length, a.values, a.validity))), repeated};
    }
    // One key may stand for different values in two dictionaries, so both sides are decoded rather
    // than compared by key.
    Datum plain{TRY(cast(left.array, a.type->value)), left.repeated};
    return compare(how, plain, right.repeated ? value : Datum{TRY(cast(right.array, b.type->value))});
  }
  auto bits =
      moments ? compare_moments(how, a, b, right.repeated, rows) : TRY(compare_values(how, a, b, right.repeated, rows));
  // A scalar on the right is known to be valid by now, so the left side's validity alone decides.
  return Datum{make_boolean(std::move(bits), right.repeated ? a.validity : bitmap_and(a.validity, b.validity)),
               repeated};
}

Result<RowOrder> row_order(const Array& left, const Array& right) {
  if (*left.type != *right.type) return incomparable(*left.type, *right.type);
  std::optional<RowOrder> order;
  // The argument only carries the type T, so that decimals can share this lambda with the types of
  // visit_number().
  auto by_value = [&]<class T>(T) {
    // The comparator keeps raw pointers into the buffers and does not own the arrays.
    order = [a = reinterpret_cast<const T*>(left.values.data()), b = reinterpret_cast<const T*>(right.values.data())](
                size_t i, size_t j) {
      auto x = widened(a[i]), y = widened(b[j]);
      // Asking less() both ways gives 0 for two NaNs, as well as for -0.0 and 0.0.
      return less(x, y) ? -1 : less(y, x) ? 1 : 0;
    };
  };
  if (visit_number(*left.type, by_value)) return *std::move(order);
  switch (left.type->id) {
    case TypeId::Decimal128: by_value(Int128()); return *std::move(order);
    case TypeId::Decimal256: by_value(Int256()); return *std::move(order);
    case TypeId::Boolean: return [&left, &right](size_t i, size_t j) { return left.bits[i] - right.bits[j]; };
    case TypeId::Utf8:
    case TypeId::Binary:
      return [a = TextColumn<int32_t>(left), b = TextColumn<int32_t>(right)](size_t i, size_t j) {
        return a[i].compare(b[j]);
      };
    case TypeId::LargeUtf8:
    case TypeId::LargeBinary:
      return [a = TextColumn<int64_t>(left), b = TextColumn<int64_t>(right)](size_t i, size_t j) {
        return a[i].compare(b[j]);
      };
    case TypeId::FixedSizeBinary:
      return [&left, &right](size_t i, size_t j) { return left.text(i).compare(right.text(j)); };
    case TypeId::Dictionary: {
      // Rows are ordered by the entries behind their keys, so the two dictionaries may differ in
      // content and order. The inner comparator is copied into the outer one.
      auto entries = TRY(row_order(*left.dictionary, *right.dictionary));
      return visit_width(*byte_width(*left.type), [&]<class T>(T) -> RowOrder {
        return [entries, a = left.as<T>(), b = right.as<T>()](size_t i, size_t j) { return entries(a[i], b[j]); };
      });
    }
    default: return incomparable(*left.type, *right.type);
  }
}

Result<Datum> logical_and(const Datum& left, const Datum& right) {
  // One false decides, while true needs both sides. For true, false, null against a null scalar,
  // no row is in the first word and only the second row in the second, giving null, false, null.
  return combine_truth(left, right, [](auto a, auto b) { return std::pair(a.first & b.first, a.second | b.second); });
}

Result<Datum> logical_or(const Datum& left, const Datum& right) {
  // The mirror image of AND: true, false, null against a null scalar gives true, null, null.
  return combine_truth(left, right, [](auto a, auto b) { return std::pair(a.first | b.first, a.second & b.second); });
}

Result<Datum> logical_not(const Datum& value) {
  const Array& array = *value.array;
  if (array.type->id != TypeId::Boolean)
    return fail(kInvalidArgument, "NOT takes a condition, not " + array.type->display());
  BitmapBuilder bits(array.length);
  // Bits of null rows are flipped as well, which does no harm because the validity is passed on
  // unchanged.
  for (size_t i = 0; i < array.length; i += 64)
    bits.append_word(~array.bits.word(i), std::min<size_t>(64, array.length - i));
  return Datum{make_boolean(std::move(bits).finish(), array.validity), value.repeated};
}

Datum is_not_null(const Datum& value) {
  Bitmap valid = logical_validity(*value.array);
  // An absent bitmap means that there are no nulls. Here the validity becomes the values of the
  // result, so it has to be written out as ones.
  if (!valid.present()) {
    BitmapBuilder all(value.array->length);
    all.append(value.array->length, true);
    valid = std::move(all).finish();
  }
  return {make_boolean(std::move(valid)), value.repeated};
}

// logical_not() fails only for a type other than Boolean, which is_not_null() never returns, so
// the result can be dereferenced unchecked.
Datum is_null(const Datum& value) { return *logical_not(is_not_null(value)); }

}  // namespace tamber::platform
