// The deleted rows of a fragment.
#pragma once

#include "tamber-core/roaring.h"

namespace tamber {

// Offsets of the deleted rows. Remembers in which of the two kinds of deletion file they are stored: few as a list,
// many as a bitmap. A value, shared read-only once loaded.
class DeletionVector {
 public:
  enum class Form : uint8_t { None, List, Bitmap };

  DeletionVector() = default;
  DeletionVector(RoaringBitmap rows, Form form) : rows_(std::move(rows)), form_(form) {}

  // Adds a batch of offsets: a first one of 5000 or more makes a bitmap, a list becomes one when it has more than 5000.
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

// Finds rows by their position among those that are not deleted. Fast for
// ascending positions, since each search starts at the last answer. One user at a time; the deletions (null: none) must
// outlive it.
class LiveRowLocator {
 public:
  explicit LiveRowLocator(const DeletionVector* deletions) : deletions_(deletions) {}

  // The offset of the live row with `position` live rows before it.
  uint32_t locate(uint32_t position);

 private:
  const DeletionVector* deletions_;
  uint32_t last_ = 0;   // position asked for
  uint64_t left_ = 0;   // no answer for a later one lies below
  uint64_t ahead_ = 0;  // by how much the last answer exceeded its position
};

}  // namespace tamber
