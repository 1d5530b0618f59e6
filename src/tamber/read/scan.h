// The source of nearly every read: fragments of a table, side by side.
#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"
#include "tamber-io/row_selection.h"
#include "tamber-io/scheduler.h"
#include "tamber/dataset/dataset.h"
#include "tamber/read/find.h"

namespace tamber {

// How many rows of these columns make one batch a good piece of work, near or `remote`.
uint32_t rows_of_batch(const Schema& schema, bool remote);

struct ScanOptions {
  SchemaPtr projection;                             // a part of the table's schema
  FragmentList fragments = {};                      // all of the version's when not given
  std::optional<RowRange> rows = {};                // of those not deleted, counted over the fragments
  std::shared_ptr<const CandidateRows> found = {};  // no others are looked at; what indexes find when not given
  std::optional<uint32_t> batch_size = {};          // what suits the columns' width when not given
  std::optional<uint32_t> most_rows = {};           // of a batch, when its size is not given
  bool with_row_id = false;
  bool with_row_address = false;
  bool keep_deleted = false;                     // deleted rows too, without id and address; not with `rows` or `found`
  bool use_indexes = true;                       // to find the rows of a condition
  std::optional<uint64_t> io_buffer_bytes = {};  // how much is read ahead over a network
};

// Rows in the order of the fragments and within them. Nothing is opened before the first batch is asked for; fragments
// are opened ahead of their rows. Counts "iops", "requests" and "bytes_read".
PlanNodePtr scan_fragments(const Dataset& dataset, ScanOptions options);

// Those of the rows for which a condition over the table's columns, _rowid and _rowaddr is true. Only what the
// condition reads is read of every row. The projection may be empty, to count rows.
Result<PlanNodePtr> scan_where(const Dataset& dataset, ScanOptions options, const ExpressionPtr& condition);

// Adds what was read through a scheduler to these; null when nobody counts.
void count_reads(Counters* counters, const ScanScheduler& scheduler);

}  // namespace tamber
