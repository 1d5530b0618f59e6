/*
 * Finishes a batch that was read from a fragment. It first works out which offset in the fragment
 * each row has, then marks the live rows in a bitmap, filters the batch by it, and last fills the
 * id and address columns. Offsets and bitmap both refer to the batch before filtering, so the
 * columns are filled by walking the old row positions even when rows were dropped.
 */
#include "tamber-table/row_columns.h"

#include <fmt/format.h>

#include "platform/arrow/batch.h"
#include "tamber-core/projection.h"
#include "tamber-core/row_ids.h"

namespace tamber {
namespace {

// The offsets of a batch's rows in the fragment. Most batches are a contiguous range, which needs no list.
struct Offsets {
  uint64_t first = 0;
  Buffer list = {};

  uint32_t operator[](size_t i) const {
    return list.data() ? list.as<uint32_t>()[i] : static_cast<uint32_t>(first + i);
  }
};

// A bitmap of live rows; absent if no row of the batch is deleted.
Bitmap live_rows(const DeletionVector& deletions, const Offsets& offsets, size_t rows) {
  // Visits just the deleted offsets within the range, so a batch without any allocates nothing.
  if (!offsets.list.data()) {
    std::vector<uint64_t> words;
    deletions.rows().for_each(offsets.first, offsets.first + rows, [&](uint32_t offset) {
      if (words.empty()) words.assign((rows + 63) / 64, ~uint64_t(0));
      size_t row = offset - offsets.first;
      // With first = 10, deleted offset 11 is row 1 and clears bit 1 of word 0. Bits past `rows`
      // in the last word stay set.
      words[row / 64] &= ~(uint64_t(1) << row % 64);
    });
    return words.empty() ? Bitmap() : Bitmap(Buffer::adopt(std::move(words)), 0, rows);
  }
  // A list can be unordered and repeat offsets, so each row is looked up by itself.
  BitmapBuilder bits(rows);
  bool any = false;
  for (size_t i = 0; i < rows; ++i) {
    bool deleted = deletions.contains(offsets[i]);
    any |= deleted;
    bits.append(!deleted);
  }
  return any ? std::move(bits).finish() : Bitmap();
}

}  // namespace

Result<RecordBatch> drop_deleted_rows(const RecordBatch& batch, const RowSelection& rows, const RowColumns& columns) {
  bool has_deletions = columns.deletions && !columns.deletions->empty();
  if (!columns.with_row_id && !columns.with_row_address && !has_deletions) return batch;

  Offsets offsets;
  if (auto range = rows.get_if<RowSelection::Range>()) {
    offsets.first = range->begin.value_or(0);
  } else {
    offsets.list = TRY(rows.to_offsets());
    // The offsets are indexed by batch row below, so a shorter list would be read past its end.
    if (offsets.list.size() / sizeof(uint32_t) != batch.num_rows)
      return fail(kInternal, fmt::format("{} rows were read instead of {}", batch.num_rows,
                                         offsets.list.size() / sizeof(uint32_t)));
  }

  Bitmap live;
  if (has_deletions) live = live_rows(*columns.deletions, offsets, batch.num_rows);
  bool drop = live.present() && !columns.keep_deleted;
  RecordBatch result = drop ? TRY(filter(batch, live)) : batch;
  if (!columns.with_row_id && !columns.with_row_address) return result;

  auto column_of = [&](const RowIdSequence* ids) {
    MutableBuffer names(result.num_rows * sizeof(uint64_t));
    auto* next = names.as<uint64_t>();
    // Calls name_of with fragment offsets, in batch order. For a range from 10 with 11 and 13
    // dropped, it visits rows 0 and 2 and passes 10 and 12.
    auto name_all = [&](auto&& name_of) {
      if (drop)
        live.for_each_set([&](size_t i) { *next++ = name_of(offsets[i]); });
      else
        for (size_t i = 0; i < batch.num_rows; ++i) *next++ = name_of(offsets[i]);
    };
    if (!ids)
      name_all([fragment = columns.fragment_id](uint32_t row) { return row_address(fragment, row); });
    else if (drop || offsets.list.data())
      name_all([reader = RowIdSequence::Reader(*ids)](uint32_t row) mutable { return reader[row]; });
    else
      ids->copy(offsets.first, {next, batch.num_rows});
    // If deleted rows were kept, `live` makes their values null. After a drop it no longer matches
    // the shorter column, which has no nulls anyway.
    return make_fixed(uint64(), result.num_rows, std::move(names).freeze(), drop ? Bitmap() : live);
  };
  ArrayPtr addresses, ids;
  // Also needed without stable ids, because _rowid then uses the same array.
  if (columns.with_row_address || !columns.ids) addresses = column_of(nullptr);
  if (columns.with_row_id && columns.ids) ids = column_of(columns.ids.get());
  if (columns.with_row_id) result = TRY(with_column(result, row_id_field(), ids ? ids : addresses));
  if (columns.with_row_address) result = TRY(with_column(result, row_address_field(), addresses));
  return result;
}

}  // namespace tamber
