// A hash table over the key columns of rows in memory: one side of a join.
#pragma once

#include "platform/arrow/array.h"

namespace tamber {

// Finds rows by their keys, which may be of any type. Values are equal as conditions have it: -0.0 is 0.0, NaN is NaN,
// dictionaries count by what their keys mean. A row with a null in its key is equal to none. Immutable; any thread may
// look rows up.
class KeyTable {
 public:
  // Batches of nothing but the key's columns, with at most 2^32 - 1 rows together.
  explicit KeyTable(std::vector<RecordBatch> keys);

  static constexpr uint32_t kNone = UINT32_MAX;
  struct Match {
    uint32_t row;    // of the batch that is looked up
    uint32_t known;  // the last one of this table with the same key, counted over its batches
  };
  // One for each row whose key is here, in their order. The columns' types are those of the table.
  std::vector<Match> find(const RecordBatch& keys) const;
  // The one before with the same key, or kNone. Keys may repeat on both sides, so all pairs may be too many to keep.
  uint32_t previous(uint32_t known) const { return previous_[known]; }

 private:
  struct Slot {
    uint64_t key;
    uint32_t row = kNone;  // the last one with this key
  };
  size_t place_of(uint64_t key) const { return (key * 0x9E3779B97F4A7C15) >> shift_; }
  // The slot of a row's key, or the free one where it belongs.
  size_t find_slot(uint64_t key, const RecordBatch& keys, size_t row) const;

  std::vector<RecordBatch> keys_;
  std::vector<uint32_t> first_rows_;  // of each batch
  bool exact_ = false;                // equal numbers in the slots are equal keys
  int shift_ = 0;
  std::vector<Slot> slots_;  // a power of two, at most half of them taken
  std::vector<uint32_t> previous_;
};

}  // namespace tamber
