// What compactions and deletions did to rows since an index named them.
#pragma once

#include "tamber-core/row_id_index.h"

namespace tamber {

using RowSet = std::shared_ptr<const RowIdTreeMap>;

// Fragments whose rows were written anew, in the same order.
struct Compaction {
  struct Fragment {
    uint32_t id = 0;
    uint32_t num_rows = 0;
  };
  RowIdTreeMap kept = {};  // the rows that were not deleted, one by one, by their old addresses
  std::vector<Fragment> written = {};
};

// What became of the rows that an index names. Each is where it was, or moved, or gone: deleted, or in a fragment that
// is not the index's any longer. Immutable; any thread may use it.
class RowMoves {
 public:
  // Compactions in their order, and the rows that are the index's after them.
  RowMoves(std::vector<Compaction> compactions, RowSet live);
  // An index of rows that keep their ids has these for names. `live_ids` are those of the live rows.
  RowMoves(RowIdIndexPtr ids, RowSet live, RowSet live_ids)
      : ids_(std::move(ids)), live_(std::move(live)), live_names_(std::move(live_ids)) {}
  // These compactions and then those of `next`, whose rows are left.
  RowMoves then(const RowMoves& next) const;

  uint64_t now(uint64_t row) const;  // kNoRow when it is gone
  RowIdTreeMap now(const RowIdTreeMap& rows) const;
  // Whatever an index may call those of today's rows, older or younger than the compactions; null stands for all.
  RowSet before(const RowSet& rows) const;
  const RowSet& live() const { return live_; }  // today's rows that are the index's

  friend size_t memory_size(const RowMoves& moves);  // without these

 private:
  // Rows that were kept and rows that were written correspond by their places, counted from 0 over all fragments.
  class Step;

  std::vector<std::shared_ptr<const Step>> steps_;
  RowIdIndexPtr ids_;  // null where addresses are the names
  RowSet live_;
  RowSet live_names_;  // null when they have many
};
using RowMovesPtr = std::shared_ptr<const RowMoves>;

}  // namespace tamber
