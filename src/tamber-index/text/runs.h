// The first half of building a text index: all cores turn rows into postings, in sorted runs that fit into the memory
// budget. The second half merges the runs.
#pragma once

#include "tamber-index/scratch.h"
#include "tamber-index/text/posting_buffer.h"
#include "tamber-index/workers.h"

namespace tamber {

// Collects the postings of some rows, for one run. Not thread-safe.
class RunBuilder {
 public:
  virtual ~RunBuilder() = default;
  // The indexed column, then _rowid.
  virtual Result<> add(const RecordBatch& rows) = 0;
  virtual size_t memory() const = 0;
  virtual bool empty() const = 0;
  // Can be called once, as the last function.
  virtual Result<PostingSourcePtr> write_run(const std::optional<PostingBuffer::File>& file) = 0;
};

// Sorted runs, with the memory and the files that they take.
struct PostingRuns {
  std::optional<ScratchFolder> scratch;  // created when the memory budget is used up
  std::vector<std::unique_ptr<MemoryReservation>> memory;
  std::vector<PostingSourcePtr> sources;
};

// `make` returns a new builder; any thread may call it. `max_memory` limits each builder, beside the budget.
Result<PostingRuns> build_runs(const PlanNode& rows, const TaskContext& context, uint64_t max_memory,
                               const std::function<Result<std::unique_ptr<RunBuilder>>()>& make);

}  // namespace tamber
