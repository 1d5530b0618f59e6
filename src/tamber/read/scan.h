// Table scan: the source of nearly every query plan. Reads the fragments of a table in parallel.
#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"
#include "tamber-io/row_selection.h"
#include "tamber-io/scheduler.h"
#include "tamber/dataset/dataset.h"
#include "tamber/read/find.h"

namespace tamber {

// A good number of rows for a batch of these columns, on a local disk or `remote`.
uint32_t rows_of_batch(const Schema& schema, bool remote);

struct ScanOptions {
  SchemaPtr projection;                             // a part of the table's schema
  FragmentList fragments = {};                      // default: all of the version
  std::optional<RowRange> rows = {};                // LIMIT pushdown: counts live rows over all fragments
  std::shared_ptr<const CandidateRows> found = {};  // reads only these; default: what indexes find for the condition
  uint64_t limit = UINT64_MAX;                      // only so many rows are needed, the first ones
  // Rows in a batch. Batches of long values have fewer, so that none takes much more than 64 MiB.
  std::optional<uint32_t> batch_size = {};      // default: by the width of the columns
  std::optional<uint32_t> max_batch_size = {};  // upper limit for that default
  bool with_row_id = false;
  bool with_row_address = false;
  // Returns deleted rows, too, with null as id and address. Not with `rows` or `found`.
  bool keep_deleted = false;
  bool use_indexes = true;                       // to find the rows of the condition
  bool fresh = false;                            // reads all files, not what the cache keeps of small ones
  std::optional<uint64_t> io_buffer_bytes = {};  // prefetch limit for remote stores
};

// Returns rows in the order of the fragments, and within them in stored order. Fragments are opened from the first pull
// on, some ahead of their rows. Counts "iops", "requests" and "bytes_read".
PlanNodePtr scan_fragments(const Dataset& dataset, ScanOptions options);

// Scan with predicate pushdown: only rows for which the condition, over the table's columns, _rowid and _rowaddr, is
// true. Other columns than those of the condition are read for these rows alone. The projection may be empty, to count
// rows.
Result<PlanNodePtr> scan_where(const Dataset& dataset, ScanOptions options, const ExpressionPtr& condition);

// The rows whose addresses a plan returns in _rowaddr.
Result<RowIdTreeMap> collect_rows(const PlanNode& plan, const TaskContext& context);

// Adds what a scheduler has read to the metrics, which may be null.
void count_reads(Counters* counters, const ScanScheduler& scheduler);

}  // namespace tamber
