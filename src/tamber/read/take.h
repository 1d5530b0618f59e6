// Fetches rows by address or id: random access, and the late materialization of columns after a search or a sort.
#pragma once

#include "platform/engine/plan.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// What a batch of rows that a search found may take in memory.
inline constexpr uint64_t kMaxFoundBytes = 64 << 20;

// Appends the columns of `late`, a part of the table's schema, to rows with a column "_rowaddr". Keeps their order, and
// drops rows that are deleted, since an index may still return them. If an address is null, so are the columns. Large
// values come in smaller batches than those of the input.
PlanNodePtr take_columns(const Dataset& dataset, PlanNodePtr input, SchemaPtr late);

// Appends the column "_rowid" to rows with a column "_rowaddr".
PlanNodePtr add_row_ids(const Dataset& dataset, PlanNodePtr input);

// The rows at these addresses as one batch, in their order, repeats included, without deleted rows. Fails if the table
// has no such fragment.
Result<RecordBatch> take_rows(const Dataset& dataset, std::span<const uint64_t> addresses, const Schema& projection);

// Rows by their ids, the values of _rowid, in that order, repeats included. Skips ids of rows that no longer exist.
// Supports columns of storage class blob, which scans don't.
Result<RecordBatch> take_rows_by_id(const Dataset& dataset, std::span<const uint64_t> ids, const Schema& projection,
                                    bool with_row_address = false);

// The ids of rows by their position in the table: 0 is the first row that a scan returns. Fails with kInvalidInput for
// a position behind the last row.
Result<std::vector<uint64_t>> row_ids_at(const Dataset& dataset, std::span<const uint64_t> offsets);

}  // namespace tamber
