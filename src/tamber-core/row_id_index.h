// Maps stable row ids to row addresses and back.
#pragma once

#include "tamber-core/row_id_sequence.h"
#include "tamber-core/row_ids.h"

namespace tamber {

inline constexpr uint64_t kNoRow = UINT64_MAX;

// The row ids of one table version, for tables with stable row ids. This is the only place that knows both: users and
// index files use ids, everything else uses addresses. Deleted rows are included. Immutable; any thread may use it.
class RowIdIndex {
 public:
  using Fragments = std::map<uint32_t, RowIdSequencePtr>;
  // Fails with kNotSupported if two rows have the same id.
  static Result<RowIdIndex> make(Fragments fragments);

  uint64_t address_of(uint64_t id) const;  // kNoRow if no row has this id
  uint64_t id_of(uint64_t address) const;  // kNoRow if there is no row
  // Ids and addresses without a row are left out.
  RowIdTreeMap addresses_of(const RowIdTreeMap& ids) const;
  RowIdTreeMap ids_of(const RowIdTreeMap& addresses) const;

 private:
  struct Run {
    uint64_t id, address, count;
  };
  std::vector<Run> runs_;  // by id
  Fragments fragments_;

  friend size_t memory_size(const RowIdIndex& ids) {
    size_t size = sizeof ids + ids.runs_.size() * sizeof(Run);
    for (const auto& fragment : ids.fragments_) size += sizeof fragment + memory_size(*fragment.second);
    return size;
  }
};
using RowIdIndexPtr = std::shared_ptr<const RowIdIndex>;

}  // namespace tamber
