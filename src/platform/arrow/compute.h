// Compute kernels: functions from columns to columns. Each supports every type that its comment does not exclude,
// nested and dictionary types included. Results own fresh memory, or share their input's where nothing changed.
// Overflow is an error, and validated arrays (see check()) are never read out of bounds.
#pragma once

#include <functional>

#include "platform/arrow/array.h"

namespace tamber::platform {

// A column, or a scalar (`repeated`) that stands for every row. Kernels with two inputs take any mix; two scalars give
// a scalar.
struct Datum {
  ArrayPtr array;  // of length 1 when `repeated`
  bool repeated = false;

  static Datum value(ArrayPtr one) { return {std::move(one), true}; }
  // As a column: a scalar is repeated `rows` times.
  Result<ArrayPtr> expand(size_t rows) const;
};

// -- Selecting rows ------------------------------------------------------------------------------------------------

// Gathers the rows at these positions, in this order, repeats allowed. Positions must lie inside the column. With an
// array of any integer type as positions, a null position gives a null row.
Result<ArrayPtr> take(const Array& values, std::span<const uint32_t> rows);
Result<ArrayPtr> take(const Array& values, const Array& rows);
Result<RecordBatch> take(const RecordBatch& batch, std::span<const uint32_t> rows);

// Filter: the rows whose bit is set.
Result<ArrayPtr> filter(const Array& values, const Bitmap& keep);
Result<RecordBatch> filter(const RecordBatch& batch, const Bitmap& keep);
// Selection bitmap of a condition: set where it is true, clear where it is false or null.
Bitmap selected(const Array& condition);

// Concatenates arrays of one type. A single array is returned as it is. Different dictionaries are merged, with one
// entry for equal values; kKeyOverflow if the key type is too narrow for that. Overflow of 32-bit offsets fails.
Result<ArrayPtr> concat(std::span<const ArrayPtr> arrays);
// Concatenates batches under the given schema: columns by position, types equal; names, nullability and metadata may
// differ.
Result<RecordBatch> concat(const ArrowSchemaPtr& schema, std::span<const RecordBatch> batches);

// Gathers rows of several arrays of one type, in the order of `rows`.
struct RowRef {
  uint32_t array;
  uint32_t row;
};
Result<ArrayPtr> interleave(std::span<const ArrayPtr> arrays, std::span<const RowRef> rows);
Result<RecordBatch> interleave(std::span<const RecordBatch> batches, std::span<const RowRef> rows);

// -- Casts ---------------------------------------------------------------------------------------------------------

struct CastOptions {
  bool null_on_failure = false;  // else a value that does not fit is an error
};
// Type casts: numbers to numbers, text to and from everything printable, units of time, decimals, dictionaries to and
// from their values, lists to lists and structs to structs item by item. Half-precision rounds to nearest, ties to
// even.
Result<ArrayPtr> cast(const ArrayPtr& values, const TypePtr& to, CastOptions options = {});
bool can_cast(const DataType& from, const DataType& to);
// The members of structs in the order in which `type` names them, at any depth. Structs with other names stay as they
// are: cast() goes by position.
ArrayPtr order_members(const ArrayPtr& values, const DataType& type);

// -- Conditions ----------------------------------------------------------------------------------------------------

enum class Comparison { Equal, NotEqual, Less, LessOrEqual, Greater, GreaterOrEqual };

// Row by row, null if either side is. Both sides of one type, or dates, times and timestamps of any units. -0.0 equals
// 0.0; NaN equals itself and is greater than every other number. Text and binary compare by bytes; lists and structs
// for equality only.
Result<Datum> compare(Comparison how, const Datum& left, const Datum& right);
// Comparator for rows, with the same rules: negative, 0 or positive. Not for null rows. The columns must outlive it.
using RowOrder = std::function<int(size_t left, size_t right)>;
Result<RowOrder> row_order(const Array& left, const Array& right);

// Three-valued logic: false AND null is false, true OR null is true.
Result<Datum> logical_and(const Datum& left, const Datum& right);
Result<Datum> logical_or(const Datum& left, const Datum& right);
Result<Datum> logical_not(const Datum& value);
// IS NULL and IS NOT NULL; the result is never null.
Datum is_null(const Datum& value);
Datum is_not_null(const Datum& value);

// -- Arithmetic ----------------------------------------------------------------------------------------------------

enum class Arithmetic { Add, Subtract, Multiply, Divide, Remainder };

// Both sides of one numeric type, or timestamps and durations of one unit where that has a meaning. Integer overflow
// and integer division by zero are errors; floats follow IEEE. Null if either side is. Decimals support only Add and
// Subtract; callers cast them to floats for the rest.
Result<Datum> arithmetic(Arithmetic how, const Datum& left, const Datum& right);
Result<Datum> negate(const Datum& value);

// -- Sorting -------------------------------------------------------------------------------------------------------

struct SortKey {
  size_t column;
  bool descending = false;
  bool nulls_first = true;
};
// Comparator for rows of two batches by the sort keys, with nulls and direction: negative, 0 or positive.
Result<RowOrder> key_order(const RecordBatch& left, const RecordBatch& right, std::span<const SortKey> keys);
// Stable argsort: the positions of the rows in sorted order, as uint32_t. With `limit`, only the first ones (top-k),
// which is cheaper than a full sort.
Result<Buffer> sort_rows(const RecordBatch& batch, std::span<const SortKey> keys, std::optional<size_t> limit = {});

// Minimum and maximum of the valid values, as arrays of one row; null if there are none. NaN counts as the greatest
// number.
struct MinMax {
  ArrayPtr min, max;
};
Result<MinMax> min_max(const Array& values);

}  // namespace tamber::platform
