// Deletion vector: the deleted rows (tombstones) of a fragment.
#pragma once

#include "tamber-core/roaring.h"

namespace tamber {

// The offsets of the deleted rows, and the form in which a deletion file stores them: few as a list, many as a bitmap.
// A value, shared read-only once loaded.
class DeletionVector {
 public:
  enum class Form : uint8_t { None, List, Bitmap };

  DeletionVector() = default;
  DeletionVector(RoaringBitmap rows, Form form) : rows_(std::move(rows)), form_(form) {}

  // Adds offsets. The form becomes a bitmap if the first batch has 5000 offsets or more, or if a list grows beyond
  // 5000.
  void extend(std::span<const uint32_t> offsets);

  bool contains(uint32_t offset) const { return rows_.contains(offset); }
  // Whether the first `count` rows are all deleted.
  bool covers(uint64_t count) const { return rows_.contains_range(0, count); }
  uint64_t size() const { return rows_.size(); }
  bool empty() const { return rows_.empty(); }
  const RoaringBitmap& rows() const { return rows_; }
  Form form() const { return form_; }

 private:
  RoaringBitmap rows_;
  Form form_ = Form::None;
};

inline size_t memory_size(const DeletionVector& deletions) { return sizeof deletions + memory_size(deletions.rows()); }

// Finds the offset of the n-th live (not deleted) row. Fast for ascending positions, since each search starts at the
// last answer. Not thread-safe. The deletions (null: none) must outlive it.
class LiveRowLocator {
 public:
  explicit LiveRowLocator(const DeletionVector* deletions) : deletions_(deletions) {}

  // The offset of the live row that has `position` live rows before it.
  uint32_t locate(uint32_t position);

 private:
  const DeletionVector* deletions_;
  uint32_t last_ = 0;   // the last position that was asked for
  uint64_t left_ = 0;   // lower bound for the answers to later positions
  uint64_t ahead_ = 0;  // difference between the last answer and its position
};

}  // namespace tamber
