// Row address remapping: what compactions and deletions did to rows since an index was written.
#pragma once

#include "tamber-core/row_id_index.h"

namespace tamber {

using RowSet = std::shared_ptr<const RowIdTreeMap>;

// A compaction: the live rows of old fragments were rewritten into new ones, in the same order.
struct Compaction {
  struct Fragment {
    uint32_t id = 0;
    uint32_t num_rows = 0;
  };
  RowIdTreeMap kept = {};  // old addresses of the rows that were kept
  std::vector<Fragment> written = {};
};

// Maps the rows in an index to present row addresses. A row may have stayed, moved, or gone: deleted, or in a fragment
// that the index doesn't cover any more. Immutable; any thread may use it.
class RowMoves {
 public:
  // `compactions`: oldest first. `live`: the present rows that the index covers.
  RowMoves(std::vector<Compaction> compactions, RowSet live);
  // For an index that refers to rows by stable id. `live_ids`: the ids of the live rows.
  RowMoves(RowIdIndexPtr ids, RowSet live, RowSet live_ids)
      : ids_(std::move(ids)), live_(std::move(live)), live_names_(std::move(live_ids)) {}
  // Applies these compactions first, then those of `next`, whose live rows are kept.
  RowMoves then(const RowMoves& next) const;

  uint64_t now(uint64_t row) const;  // present address; kNoRow if the row is gone
  RowIdTreeMap now(const RowIdTreeMap& rows) const;
  // The reverse mapping, for prefilters: all addresses or ids under which an index may know these rows, whether it was
  // written before or after a compaction. Null means all rows.
  RowSet before(const RowSet& rows) const;
  const RowSet& live() const { return live_; }  // the present rows that the index covers
  // Whether present addresses may have another order than the rows in the index.
  bool may_reorder() const { return ids_ || !steps_.empty(); }

  friend size_t memory_size(const RowMoves& moves);  // not counting live()

 private:
  // One compaction. The n-th row kept is the n-th row written, counted over all fragments.
  class Step;

  std::vector<std::shared_ptr<const Step>> steps_;
  RowIdIndexPtr ids_;  // null if the index refers to rows by address
  RowSet live_;
  RowSet live_names_;  // the names of all live rows in the index; null if a compaction gave them several
};
using RowMovesPtr = std::shared_ptr<const RowMoves>;

}  // namespace tamber
