// Fetching columns late: for the rows that are still wanted, and for no others.
#pragma once

#include "platform/engine/plan.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// Rows of a table by their addresses, column "_rowaddr" of the input. They keep their order; the columns of `late`, a
// part of the table's schema, come behind those that they have. Deleted rows are left out: an index may still name
// them. An address that is null gives nulls.
PlanNodePtr take_columns(const Dataset& dataset, PlanNodePtr input, SchemaPtr late);

// Adds the column "_rowid" to rows with a column "_rowaddr".
PlanNodePtr add_row_ids(const Dataset& dataset, PlanNodePtr input);

// The rows at these addresses, in their order, repeats included. Fails for a fragment that the table does not have;
// deleted rows are left out.
Result<RecordBatch> take_rows(const Dataset& dataset, std::span<const uint64_t> addresses, const Schema& projection);

// Rows by their ids, as _rowid gives them, in that order, repeats included. Ids that no row has any longer are left
// out. Columns of storage class blob, which no scan gives, are read for these rows alone.
Result<RecordBatch> take_rows_by_id(const Dataset& dataset, std::span<const uint64_t> ids, const Schema& projection,
                                    bool with_row_address = false);

// The ids of rows by their offsets in the table: a scan gives them in this order, from 0 on. Fails with kInvalidInput
// for one behind the last row.
Result<std::vector<uint64_t>> row_ids_at(const Dataset& dataset, std::span<const uint64_t> offsets);

}  // namespace tamber
