// Stable row ids to row addresses, and back.
#pragma once

#include "tamber-core/row_id_sequence.h"
#include "tamber-core/row_ids.h"

namespace tamber {

inline constexpr uint64_t kNoRow = UINT64_MAX;

// Where the rows of one version lie whose rows keep their ids: the only place that knows both. Users and index files
// speak of ids, all else of addresses. Deleted rows are still known. Immutable; any thread may use it.
class RowIdIndex {
 public:
  using Fragments = std::map<uint32_t, RowIdSequencePtr>;
  // kNotSupported when two rows have the same id.
  static Result<RowIdIndex> make(Fragments fragments);

  uint64_t address_of(uint64_t id) const;  // kNoRow when no row has it
  uint64_t id_of(uint64_t address) const;  // kNoRow when no row is there
  // Of those that there are.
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
