// take, filter, concat and interleave. Fixed-width values have specialized loops (SIMD), since scans spend their time
// here; everything else is appended in runs of rows by a ColumnAppender.
#include <fmt/format.h>
#include <immintrin.h>

#include "platform/arrow/appender.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/dictionaries.h"

namespace tamber::platform {
namespace {

// Packed, since wide values may be unaligned: a vector of four floats is one value of 16 bytes, aligned to 4.
struct [[gnu::packed]] Bytes16 {
  uint64_t words[2];
};
struct [[gnu::packed]] Bytes32 {
  uint64_t words[4];
};

// Calls visit with a value of `width` bytes if there is a specialized loop for that width; otherwise returns false.
template <class Visit>
bool visit_value(size_t width, Visit&& visit) {
  // The value passed is only a tag: its type makes the width a compile-time constant in the
  // visitor's loop.
  switch (width) {
    case 1: visit(uint8_t()); return true;
    case 2: visit(uint16_t()); return true;
    case 4: visit(uint32_t()); return true;
    case 8: visit(uint64_t()); return true;
    case 16: visit(Bytes16()); return true;
    case 32: visit(Bytes32()); return true;
    default: return false;
  }
}

// Copies the values at the given positions, which may repeat and come in any order. Used for the
// values of fixed-width columns, for dictionary keys and for whole rows of plain fixed-size lists.
Buffer gather(const uint8_t* values, size_t width, std::span<const uint32_t> rows) {
  MutableBuffer out(rows.size() * width);
  bool done = visit_value(width, [&]<class T>(T) {
    auto* from = reinterpret_cast<const T*>(values);
    T* to = out.as<T>();
    for (size_t i = 0; i < rows.size(); ++i) to[i] = from[rows[i]];
  });
  // Widths without a loop of their own, such as the 12 bytes of three floats, are copied one by
  // one. With a width of 0 there is nothing to copy.
  if (!done && width > 0)
    for (size_t i = 0; i < rows.size(); ++i) std::memcpy(out.data() + i * width, values + rows[i] * width, width);
  return std::move(out).freeze();
}

Bitmap gather(const Bitmap& bits, std::span<const uint32_t> rows) {
  // No bitmap means no nulls, so the result needs none either.
  if (!bits.present()) return {};
  BitmapBuilder out(rows.size());
  for (size_t i = 0; i < rows.size(); i += 64) {
    uint64_t word = 0;
    size_t count = std::min<size_t>(64, rows.size() - i);
    // Output bits are collected in a register and appended 64 at a time. For rows 5 and 2, with
    // bit 5 set and bit 2 clear, the word is 0b01.
    for (size_t j = 0; j < count; ++j) word |= uint64_t(bits[rows[i + j]]) << j;
    out.append_word(word, count);
  }
  return std::move(out).finish();
}

// Works in two passes: the first computes the new offsets and the total size, the second copies
// the bytes into a buffer of exactly that size.
template <class Offset>
Result<ArrayPtr> take_bytes(const Array& values, std::span<const uint32_t> rows) {
  auto offsets = values.offsets<Offset>();
  MutableBuffer ends((rows.size() + 1) * sizeof(Offset));
  Offset* end = ends.as<Offset>();
  // Summed in 64 bits even for 32-bit offsets, since repeated rows can make the result larger than
  // the input. Taking a value of 1 MiB 2048 times gives 2^31 bytes, one more than int32_t holds.
  // The ends may have wrapped by then, but they are dropped with the error.
  uint64_t size = 0;
  end[0] = 0;
  for (size_t i = 0; i < rows.size(); ++i) {
    size += offsets[rows[i] + 1] - offsets[rows[i]];
    end[i + 1] = static_cast<Offset>(size);
  }
  if (size > static_cast<uint64_t>(std::numeric_limits<Offset>::max())) return batch_too_large();
  MutableBuffer bytes(size);
  const uint8_t* from = values.bytes.data();
  uint8_t* to = bytes.data();
  for (uint32_t row : rows) {
    size_t length = offsets[row + 1] - offsets[row];
    // memcpy needs valid pointers even for a length of 0, so empty values are skipped.
    if (length) std::memcpy(to, from + offsets[row], length);
    to += length;
  }
  return make_bytes(values.type, rows.size(), std::move(ends).freeze(), std::move(bytes).freeze(),
                    gather(values.validity, rows));
}

// The row width of a fixed-size list of plain values, such as an embedding: each row is handled as one wide value.
std::optional<size_t> plain_row_width(const Array& values) {
  // An empty result sends the caller to the general path by runs or positions.
  if (layout_of(*values.type) != Layout::FixedList) return std::nullopt;
  const Array& items = *values.children[0];
  auto width = byte_width(*values.type);
  // Items with a validity bitmap are excluded, because plain_rows() builds the new child without
  // one and their nulls would be lost. Nulls of whole rows are fine: they travel in the list's own
  // bitmap.
  return layout_of(*items.type) == Layout::Fixed && !items.validity.present() ? width : std::nullopt;
}

// Turns rows that were moved as wide values back into a list array. Only the type of `values` is
// used; the child gets `rows` times the list size as its length.
ArrayPtr plain_rows(const Array& values, size_t rows, Buffer bytes, Bitmap validity) {
  auto items = make_fixed(values.type->item()->type, rows * values.type->size, std::move(bytes));
  return make_fixed_list(values.type, rows, std::move(items), std::move(validity));
}

// Appends runs of consecutive rows together.
Result<ArrayPtr> take_runs(const Array& values, std::span<const uint32_t> rows) {
  ColumnAppender out(values.type);
  out.reserve(rows.size());
  // Rows 4, 5, 6, 9 make two appends: three rows from 4 and one from 9. A repeated or descending
  // position starts a new run.
  for (size_t i = 0; i < rows.size();) {
    size_t end = i + 1;
    while (end < rows.size() && rows[end] == rows[end - 1] + 1) ++end;
    TRY(out.append(values, rows[i], end - i));
    i = end;
  }
  return std::move(out).finish();
}

// Lookup table for compress8(): for each 8-bit mask the positions of its set bits, lowest first, then zeros.
struct KeptRows {
  // The alignment keeps each entry of 8 bytes within one cache line.
  alignas(64) uint8_t of8[256][8] = {};
  constexpr KeptRows() {
    // Mask 0b00100110 gives 1, 2, 5, 0, 0, 0, 0, 0.
    for (int mask = 0; mask < 256; ++mask)
      for (int row = 0, at = 0; row < 8; ++row)
        if (mask >> row & 1) of8[mask][at++] = static_cast<uint8_t>(row);
  }
};
constexpr KeptRows kKept;

// Stream compaction: moves the selected ones of eight values to the front. Always writes eight values, so callers leave
// room at the end.
inline void compress8(const uint8_t* from, uint8_t* to, uint8_t mask, uint8_t) {
  __m128i rows = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(kKept.of8[mask]));
  __m128i values = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
  _mm_storel_epi64(reinterpret_cast<__m128i*>(to), _mm_shuffle_epi8(values, rows));
}
inline void compress8(const uint16_t* from, uint16_t* to, uint8_t mask, uint16_t) {
  __m128i rows = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(kKept.of8[mask]));
  // The shuffle moves bytes, so each position r becomes the pair 2r, 2r + 1: value 3 is bytes 6
  // and 7.
  __m128i doubled = _mm_add_epi8(rows, rows);
  __m128i bytes = _mm_unpacklo_epi8(doubled, _mm_add_epi8(doubled, _mm_set1_epi8(1)));
  __m128i values = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
  _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_shuffle_epi8(values, bytes));
}
inline void compress8(const uint32_t* from, uint32_t* to, uint8_t mask, uint32_t) {
  // This permutation takes 32-bit positions and crosses the 128-bit lanes, which the AVX2 byte
  // shuffle cannot do, so the table's bytes are widened first.
  __m256i rows = _mm256_cvtepu8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(kKept.of8[mask])));
  __m256i values = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from));
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), _mm256_permutevar8x32_epi32(values, rows));
}
// AVX2 has no permutation of 64-bit values by variable positions, so the values move as pairs of
// 32-bit halves. The mask must be below 16: the table then names only positions 0 to 3, and its
// first four suffice.
inline void compress4(const uint64_t* from, uint64_t* to, uint8_t mask) {
  __m256i rows = _mm256_cvtepu8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(kKept.of8[mask])));
  // Each row as two halves: 2r, 2r + 1.
  __m256i doubled = _mm256_slli_epi64(_mm256_cvtepu32_epi64(_mm256_castsi256_si128(rows)), 1);
  // Position 3 becomes 6 in the lower and 7 in the upper half of its 64-bit lane.
  __m256i halves = _mm256_or_si256(doubled, _mm256_slli_epi64(_mm256_add_epi64(doubled, _mm256_set1_epi64x(1)), 32));
  __m256i values = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from));
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), _mm256_permutevar8x32_epi32(values, halves));
}
inline void compress8(const uint64_t* from, uint64_t* to, uint8_t mask, uint64_t) {
  compress4(from, to, mask & 15);
  // Must come second: it begins right after the values kept from the first four and overwrites the
  // surplus of that store. It starts at most four values in, so both together stay within eight.
  compress4(from + 4, to + std::popcount(unsigned(mask & 15)), mask >> 4);
}

// Copies the kept values to the front of `to`, one mask word of 64 rows at a time. Words that keep
// nothing or everything take shortcuts; mixed ones go through compress8() in eight parts. `to`
// needs room for eight values past the last kept one if they are at most 8 bytes wide.
template <class T>
void filter_values(const T* from, const Bitmap& keep, T* to) {
  size_t rows = keep.length(), i = 0;
  // Whole words only, since eight values are read at a time.
  for (; i + 64 <= rows; i += 64) {
    uint64_t word = keep.word(i);
    if (word == 0) continue;
    if (word == ~uint64_t(0)) {
      std::memcpy(to, from + i, 64 * sizeof(T));
      to += 64;
      continue;
    }
    if constexpr (sizeof(T) <= 8) {
      // Prefix sums of the bit counts, for all eight parts at once, so that no part depends on the one before.
      uint64_t counts = word - (word >> 1 & 0x5555555555555555);
      // Two-bit counts are added to four-bit ones here, and to one count per byte in the next
      // step.
      counts = (counts & 0x3333333333333333) + (counts >> 2 & 0x3333333333333333);
      // The multiplication adds each byte to all higher ones, so byte k holds the number of kept
      // rows in parts 0 to k. The sums are at most 64 and never carry into the next byte.
      counts = ((counts + (counts >> 4)) & 0x0F0F0F0F0F0F0F0F) * 0x0101010101010101;
      // Shifting by a byte gives the number kept before each part, with 0 for the first. Parts
      // that keep 3, 0 and 5 rows have sums 3, 3, 8 and so start at 0, 3, 3.
      uint64_t before = counts << 8;
#pragma GCC unroll 8
      // The order matters: each store writes surplus values behind its kept ones, and the
      // following part's store has to overwrite them.
      for (int part = 0; part < 8; ++part)
        compress8(from + i + part * 8, to + (before >> part * 8 & 0xFF), uint8_t(word >> part * 8), T());
      // The top byte is the sum over all eight parts.
      to += counts >> 56;
    } else {
      // Values wider than 8 bytes are copied one by one; `word & word - 1` clears the lowest set
      // bit.
      for (; word; word &= word - 1) *to++ = from[i + std::countr_zero(word)];
    }
  }
  // The remaining rows, fewer than 64. If the length is a multiple of 64, `i` equals it here and
  // the loop relies on word() giving zero bits past the end.
  for (uint64_t word = keep.word(i); word; word &= word - 1) *to++ = from[i + std::countr_zero(word)];
}

// `num_kept` must be the number of set bits in `keep`, since it alone sizes the output.
Buffer filter_values(const uint8_t* values, size_t width, const Bitmap& keep, size_t num_kept) {
  // compress8() writes eight values of up to 8 bytes from wherever it starts, so its last store
  // can reach 64 bytes past the kept ones. The slice at the end cuts this room off.
  MutableBuffer out(num_kept * width + 64);
  bool done =
      visit_value(width, [&]<class T>(T) { filter_values(reinterpret_cast<const T*>(values), keep, out.as<T>()); });
  if (!done && width > 0) {
    uint8_t* to = out.data();
    keep.for_each_set([&](size_t i) {
      std::memcpy(to, values + i * width, width);
      to += width;
    });
  }
  return std::move(out).freeze().slice(0, num_kept * width);
}

Bitmap filter_bits(const Bitmap& bits, const Bitmap& keep, size_t num_kept) {
  if (!bits.present()) return {};
  BitmapBuilder out(num_kept);
  for (size_t i = 0; i < keep.length(); i += 64) {
    uint64_t mask = keep.word(i);
    if (!mask) continue;
    uint64_t word = bits.word(i), packed = 0;
    size_t count = 0;
    // Packs the bits under the mask together. Mask 0b1101 over word 0b0100 picks bits 0, 2 and 3,
    // which are 0, 1, 0, and gives 0b010 with a count of 3.
    for (uint64_t left = mask; left; left &= left - 1) packed |= (word >> std::countr_zero(left) & 1) << count++;
    out.append_word(packed, count);
  }
  return std::move(out).finish();
}

std::vector<uint32_t> rows_of(const Bitmap& keep, size_t num_kept) {
  std::vector<uint32_t> rows;
  rows.reserve(num_kept);
  keep.for_each_set([&](size_t i) { rows.push_back(static_cast<uint32_t>(i)); });
  return rows;
}

// Filters one column, choosing the method by layout. `rows` is a cache shared by the columns of a
// batch: the first column that needs positions fills it, later ones reuse it, and it stays empty
// if none does.
Result<ArrayPtr> filter_column(const Array& values, const Bitmap& keep, size_t num_kept,
                               std::optional<std::vector<uint32_t>>& rows) {
  Layout layout = layout_of(*values.type);
  if (layout == Layout::Null) return make_nulls(values.type, num_kept);
  if (layout == Layout::Bits)
    return make_boolean(filter_bits(values.bits, keep, num_kept), filter_bits(values.validity, keep, num_kept));
  if (layout == Layout::Fixed || layout == Layout::Dictionary) {
    // The copy carries over the type and, for a dictionary column, the dictionary; only the keys
    // are filtered, so entries without a row may remain.
    auto result = std::make_shared<Array>(values);
    result->length = num_kept;
    result->values = filter_values(values.values.data(), *byte_width(*values.type), keep, num_kept);
    result->validity = filter_bits(values.validity, keep, num_kept);
    return result;
  }
  if (auto width = plain_row_width(values))
    return plain_rows(values, num_kept, filter_values(values.children[0]->values.data(), *width, keep, num_kept),
                      filter_bits(values.validity, keep, num_kept));
  // Other columns need row positions, computed once per batch.
  if (!rows) rows = rows_of(keep, num_kept);
  return take(values, *rows);
}

// Returns a bare error, which converts to the Result of an array as well as of a batch.
std::unexpected<Error> differing_types(const DataType& first, const DataType& other) {
  return fail(kInvalidArgument,
              fmt::format("It is not possible to concatenate arrays of different data types ({}, {}).", first.display(),
                          other.display()));
}

}  // namespace

Result<ArrayPtr> Datum::expand(size_t rows) const {
  if (!repeated) return array;
  // A repeated value stands in row 0, so that row is taken `rows` times.
  return take(*array, std::vector<uint32_t>(rows, 0));
}

// Positions are not compared with the column's length here; callers must keep them below it. The
// overload that takes an Array checks them first.
Result<ArrayPtr> take(const Array& values, std::span<const uint32_t> rows) {
  switch (layout_of(*values.type)) {
    case Layout::Null: return make_nulls(values.type, rows.size());
    case Layout::Bits: return make_boolean(gather(values.bits, rows), gather(values.validity, rows));
    case Layout::Fixed:
    case Layout::Dictionary: {
      auto result = std::make_shared<Array>(values);
      result->length = rows.size();
      result->values = gather(values.values.data(), *byte_width(*values.type), rows);
      result->validity = gather(values.validity, rows);
      return result;
    }
    case Layout::Bytes32: return take_bytes<int32_t>(values, rows);
    case Layout::Bytes64: return take_bytes<int64_t>(values, rows);
    case Layout::FixedList:
      if (auto width = plain_row_width(values))
        return plain_rows(values, rows.size(), gather(values.children[0]->values.data(), *width, rows),
                          gather(values.validity, rows));
      return take_runs(values, rows);
    case Layout::List32:
    case Layout::List64: return take_runs(values, rows);
    case Layout::Struct: {
      std::vector<ArrayPtr> children;
      // Children are taken at the same positions even under null rows, so their lengths match the
      // parent's.
      for (const auto& child : values.children) children.push_back(TRY(take(*child, rows)));
      return make_struct(values.type, rows.size(), std::move(children), gather(values.validity, rows));
    }
  }
  return fail(kInternal, "no such layout");
}

Result<ArrayPtr> take(const Array& values, const Array& rows) {
  if (!is_integer(rows.type->id))
    return fail(kInvalidArgument, "Take only supported for integers, got " + rows.type->display());
  // Null positions stay 0: they take row 0 for now, and the validity set at the end hides it.
  std::vector<uint32_t> positions(rows.length);
  bool inside = visit_width(*byte_width(*rows.type), [&]<class T>(T) {
    auto from = rows.as<T>();
    for (size_t i = 0; i < rows.length; ++i) {
      // The value under a null is arbitrary and must not fail the range test.
      if (rows.is_null(i)) continue;
      // The second test keeps the cast to 32 bits lossless in columns of more than 2^32 rows.
      if (from[i] >= values.length || from[i] > UINT32_MAX) return false;
      positions[i] = static_cast<uint32_t>(from[i]);
    }
    return true;
  });
  if (!inside) return fail(kInvalidArgument, "a position lies outside of the column");
  if (rows.null_count() == 0) return take(values, positions);
  // An empty column has no row 0 to stand in for null positions. Since other positions have failed
  // the range test by now, all rows are null.
  if (values.length == 0) return make_nulls(values.type, rows.length);
  auto taken = TRY(take(values, positions));
  // Rows of the Null type are null already and need no bitmap.
  if (taken->type->id == TypeId::Null) return taken;
  // A row is valid only if both its position and the value found there are.
  return with_validity(*taken, bitmap_and(taken->validity, rows.validity));
}

Result<RecordBatch> take(const RecordBatch& batch, std::span<const uint32_t> rows) {
  // The row count comes from `rows`, so a batch without columns has one too.
  RecordBatch result{batch.schema, rows.size(), {}};
  for (const auto& column : batch.columns) result.columns.push_back(TRY(take(*column, rows)));
  return result;
}

Result<ArrayPtr> filter(const Array& values, const Bitmap& keep) {
  std::optional<std::vector<uint32_t>> rows;
  return filter_column(values, keep, keep.count(), rows);
}

Result<RecordBatch> filter(const RecordBatch& batch, const Bitmap& keep) {
  size_t num_kept = keep.count();
  if (num_kept == batch.num_rows) return batch;
  std::optional<std::vector<uint32_t>> rows;
  RecordBatch result{batch.schema, num_kept, {}};
  for (const auto& column : batch.columns) result.columns.push_back(TRY(filter_column(*column, keep, num_kept, rows)));
  return result;
}

// A null condition counts as false: true, null, false selects only the first row.
Bitmap selected(const Array& condition) { return bitmap_and(condition.bits, condition.validity); }

Result<ArrayPtr> concat(std::span<const ArrayPtr> arrays) {
  if (arrays.empty()) return fail(kCompute, "concat requires input of at least one array");
  // A single array is returned as it is, with its dictionary unchanged.
  if (arrays.size() == 1) return arrays[0];
  size_t rows = 0;
  for (const auto& array : arrays) {
    if (*array->type != *arrays[0]->type) return differing_types(*arrays[0]->type, *array->type);
    rows += array->length;
  }
  // Each call starts a new appender, since a failed attempt may already have appended some parts.
  auto join = [&](std::span<const ArrayPtr> parts) -> Result<ArrayPtr> {
    ColumnAppender out(parts[0]->type);
    out.reserve(rows);
    for (const auto& part : parts) TRY(out.append(*part, 0, part->length));
    return std::move(out).finish();
  };
  // Dictionaries are first merged as they are; compacting is left for when the keys run out. Two
  // int8 dictionaries of 100 distinct entries need 200 keys, but there are only 128.
  auto joined = join(arrays);
  // The keys may be wide enough for the entries in use.
  if (!joined && joined.error().is(kKeyOverflow))
    return join(TRY(compact_dictionaries({arrays.begin(), arrays.end()})));
  return joined;
}

Result<RecordBatch> concat(const ArrowSchemaPtr& schema, std::span<const RecordBatch> batches) {
  RecordBatch result{schema, 0, {}};
  for (const auto& batch : batches) {
    // Checked for all batches before the loop below indexes their columns.
    if (batch.columns.size() != schema->fields.size())
      return fail(kInvalidArgument, fmt::format("batches of {} and {} columns cannot be joined", schema->fields.size(),
                                                batch.columns.size()));
    result.num_rows += batch.num_rows;
  }
  for (size_t i = 0; i < schema->fields.size(); ++i) {
    const TypePtr& type = schema->fields[i]->type;
    // The overload for arrays rejects an empty input, so columns without rows are made here from
    // the schema.
    if (batches.empty()) {
      result.columns.push_back(make_nulls(type, 0));
      continue;
    }
    // Names and nullability within nested types may differ between batches; their layout may not.
    std::vector<ArrayPtr> parts;
    for (const auto& batch : batches) {
      const Array& part = *batch.columns[i];
      if (*part.type != *type && !same_layout(*part.type, *type)) return differing_types(*type, *part.type);
      // The array overload demands equal types, so parts that differ only in such details get the
      // schema's type first.
      parts.push_back(*part.type == *type ? batch.columns[i] : retyped(part, type));
    }
    result.columns.push_back(TRY(concat(parts)));
  }
  return result;
}

Result<ArrayPtr> interleave(std::span<const ArrayPtr> arrays, std::span<const RowRef> rows) {
  if (arrays.empty()) return fail(kInvalidArgument, "interleave requires input of at least one array");
  for (const auto& array : arrays)
    if (*array->type != *arrays[0]->type) return differing_types(*arrays[0]->type, *array->type);
  ColumnAppender out(arrays[0]->type);
  out.reserve(rows.size());
  // Appends runs, as take_runs() does, but a change of array also ends one: (0, 4), (0, 5), (1, 6)
  // make two appends.
  for (size_t i = 0; i < rows.size();) {
    size_t end = i + 1;
    while (end < rows.size() && rows[end].array == rows[i].array && rows[end].row == rows[end - 1].row + 1) ++end;
    auto appended = out.append(*arrays[rows[i].array], rows[i].row, end - i);
    if (!appended && appended.error().is(kKeyOverflow)) {
      // Merged dictionaries keep entries that none of these rows uses. concat() can do without them.
      std::vector<ArrayPtr> parts;
      // Starts over with all rows, one slice each, and drops what `out` has gathered so far.
      for (RowRef row : rows) parts.push_back(arrays[row.array]->slice(row.row, 1));
      return concat(parts);
    }
    TRY(std::move(appended));
    i = end;
  }
  return std::move(out).finish();
}

Result<RecordBatch> interleave(std::span<const RecordBatch> batches, std::span<const RowRef> rows) {
  if (batches.empty()) return fail(kInvalidArgument, "Cannot interleave zero RecordBatches");
  RecordBatch result{batches[0].schema, rows.size(), {}};
  for (size_t i = 0; i < batches[0].columns.size(); ++i) {
    // Holds column i of every batch in batch order, so a RowRef's array number serves as the batch
    // number.
    std::vector<ArrayPtr> column;
    for (const auto& batch : batches) {
      if (i >= batch.columns.size()) return fail(kInvalidArgument, "batches differ in their columns");
      column.push_back(batch.columns[i]);
    }
    result.columns.push_back(TRY(interleave(column, rows)));
  }
  return result;
}

}  // namespace tamber::platform
