// Kernels: functions from columns to columns. Each works on every type that its comment does not exclude, nested and
// dictionary types included, and is written once for each memory layout. Results own fresh memory, or share their
// input's where nothing changed. Failures are values; nothing wraps or reads out of bounds for checked arrays.
#pragma once

#include <functional>

#include "platform/arrow/array.h"

namespace tamber::platform {

// A column, or one value that stands for every row. Kernels with two inputs take any mix; the result of two values is
// again one value.
struct Datum {
  ArrayPtr array;  // of length 1 when `repeated`
  bool repeated = false;

  static Datum value(ArrayPtr one) { return {std::move(one), true}; }
  // The column of `rows` rows that this stands for.
  Result<ArrayPtr> expand(size_t rows) const;
};

// -- Choosing rows -------------------------------------------------------------------------------------------------

// The rows at these positions, in their order, repeats allowed. Positions must lie inside the column. With an array of
// any integer type as positions, a null position gives a null row.
Result<ArrayPtr> take(const Array& values, std::span<const uint32_t> rows);
Result<ArrayPtr> take(const Array& values, const Array& rows);
Result<RecordBatch> take(const RecordBatch& batch, std::span<const uint32_t> rows);

// The rows whose bit is set.
Result<ArrayPtr> filter(const Array& values, const Bitmap& keep);
Result<RecordBatch> filter(const RecordBatch& batch, const Bitmap& keep);
// A condition's result as a selection: true rows stay, false and null ones go.
Bitmap selected(const Array& condition);

// One after the other; all of one type. A single array comes back as it is. Dictionaries that differ are merged, equal
// values into one entry; kKeyOverflow when the key type cannot address them all. 32-bit offsets that would overflow are
// an error.
Result<ArrayPtr> concat(std::span<const ArrayPtr> arrays);
// Under the given schema: columns by position, types equal; names, nullability and metadata may differ.
Result<RecordBatch> concat(const ArrowSchemaPtr& schema, std::span<const RecordBatch> batches);

// Rows picked from several arrays of one type, in the order of `rows`.
struct RowOf {
  uint32_t array;
  uint32_t row;
};
Result<ArrayPtr> interleave(std::span<const ArrayPtr> arrays, std::span<const RowOf> rows);
Result<RecordBatch> interleave(std::span<const RecordBatch> batches, std::span<const RowOf> rows);

// -- Types ---------------------------------------------------------------------------------------------------------

struct CastOptions {
  bool null_on_failure = false;  // else a value that does not fit is an error
};
// Numbers to numbers, text to and from everything printable, units of time, decimals, dictionaries to and from their
// values, lists to lists and structs to structs item by item. Half-precision rounds to nearest, ties to even.
Result<ArrayPtr> cast(const ArrayPtr& values, const TypePtr& to, CastOptions options = {});
bool can_cast(const DataType& from, const DataType& to);

// -- Conditions ----------------------------------------------------------------------------------------------------

enum class Comparison { Equal, NotEqual, Less, LessOrEqual, Greater, GreaterOrEqual };

// Row by row, null when either side is. Both sides of one type, or dates, times and moments of any units. -0.0 equals
// 0.0; NaN equals itself and is greater than every other number. Text and binary compare by bytes; lists and structs
// for equality only.
Result<Datum> compare(Comparison how, const Datum& left, const Datum& right);
// A total order of rows under the same rules: negative, 0 or positive. Rows must be valid, and the columns outlive it.
using RowOrder = std::function<int(size_t left, size_t right)>;
Result<RowOrder> row_order(const Array& left, const Array& right);

// Three-valued: false AND null is false, true OR null is true.
Result<Datum> logical_and(const Datum& left, const Datum& right);
Result<Datum> logical_or(const Datum& left, const Datum& right);
Result<Datum> logical_not(const Datum& value);
// Never null themselves.
Datum is_null(const Datum& value);
Datum is_not_null(const Datum& value);

// -- Arithmetic ----------------------------------------------------------------------------------------------------

enum class Arithmetic { Add, Subtract, Multiply, Divide, Remainder };

// Both sides of one numeric type, or moments and durations of one unit where that has a meaning. Integer overflow and
// integer division by zero are errors; floats follow IEEE. Null when either side is. Decimals are added and subtracted
// only; their products are computed with as floats by who needs them.
Result<Datum> arithmetic(Arithmetic how, const Datum& left, const Datum& right);
Result<Datum> negate(const Datum& value);

// -- Order ---------------------------------------------------------------------------------------------------------

struct SortKey {
  size_t column;
  bool descending = false;
  bool nulls_first = true;
};
// The order of two batches' rows under the keys, nulls and direction included: negative, 0 or positive.
Result<RowOrder> key_order(const RecordBatch& left, const RecordBatch& right, std::span<const SortKey> keys);
// Positions of the rows in sorted order as uint32_t, stable; only the first `limit` of them when given, which costs less
// than sorting all.
Result<Buffer> sort_rows(const RecordBatch& batch, std::span<const SortKey> keys, std::optional<size_t> limit = {});

// Least and greatest valid value as arrays of one row; a null when there is none. NaN counts as the greatest number.
struct MinMax {
  ArrayPtr min, max;
};
Result<MinMax> min_max(const Array& values);

}  // namespace tamber::platform
