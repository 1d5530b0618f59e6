// The hash table of a hash join, over the key columns of rows in memory (the build side).
#pragma once

#include "platform/arrow/array.h"
#include "platform/base/hash.h"

namespace tamber {

// Finds rows by their key, which may have several columns of any type. Values compare as in SQL conditions: -0.0 equals
// 0.0, NaN equals NaN, and dictionary columns compare by value. A key with a null equals no other. Immutable; any
// thread may call find().
class KeyTable {
 public:
  // Batches that have only the key columns, with at most 2^32 - 1 rows in total.
  explicit KeyTable(std::vector<RecordBatch> keys);

  static constexpr uint32_t kNone = UINT32_MAX;
  struct Match {
    uint32_t row;    // in the batch that is looked up
    uint32_t known;  // the last row of this table with the same key, counted over all its batches
  };
  // One match for each row whose key this table has, in the order of the rows. The column types must be the same.
  std::vector<Match> find(const RecordBatch& keys) const;
  // The row before with the same key, or kNone. A list of all pairs could be too long for memory, since keys may repeat
  // on both sides.
  uint32_t previous(uint32_t known) const { return previous_[known]; }

 private:
  struct Slot {
    uint64_t key;
    uint32_t row = kNone;  // the last one with this key
  };
  size_t place_of(uint64_t key) const { return hash_.spread(key) >> shift_; }
  // The slot with this row's key, or else the free slot for it (linear probing).
  size_t find_slot(uint64_t key, const RecordBatch& keys, size_t row) const;

  std::vector<RecordBatch> keys_;
  std::vector<uint32_t> first_rows_;  // of each batch
  bool exact_ = false;                // the key is one number: slots hold it, not a hash
  Hasher hash_;
  int shift_ = 0;
  std::vector<Slot> slots_;  // a power of two, at most half full
  std::vector<uint32_t> previous_;
};

}  // namespace tamber
