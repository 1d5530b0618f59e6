// The stable row ids of one fragment.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "tamber-core/roaring.h"

namespace tamber {

// The stable row id of each row of a fragment, in row order, deleted rows included. Run-length encoded: rows that were
// written together are one run of consecutive ids.
class RowIdSequence {
 public:
  RowIdSequence() = default;
  RowIdSequence(uint64_t begin, uint64_t end) { append(begin, end - begin, false); }

  uint64_t size() const { return size_; }

  // Copies the ids of consecutive rows, from row `begin` on.
  void copy(uint64_t begin, std::span<uint64_t> into) const;

  // Looks up ids by row. Fast for rows near each other, since it remembers the last run. Not thread-safe; the sequence
  // must outlive it.
  class Reader {
   public:
    explicit Reader(const RowIdSequence& ids) : ids_(ids) {}
    uint64_t operator[](uint32_t row) {
      if (row - begin_ >= count_) find(row);
      return first_ + (row - begin_);
    }

   private:
    void find(uint32_t row);
    const RowIdSequence& ids_;
    uint32_t begin_ = 0;
    uint64_t count_ = 0, first_ = 0;
  };

  // Calls visit(first id, first row, number of rows) for each run.
  template <class Visit>
  void for_each_run(Visit&& visit) const {
    for (size_t i = 0; i < runs_.size(); ++i) visit(runs_[i].id, runs_[i].row, end_of(i) - runs_[i].row);
  }

  // Appends the ids of the rows [begin, end) of another fragment, when these rows move here.
  void append(const RowIdSequence& other, uint64_t begin, uint64_t end);
  // The ids that remain when rows are removed for good.
  RowIdSequence without(const RoaringBitmap& rows) const;

  bool operator==(const RowIdSequence&) const = default;

 private:
  // Runs with the same `segment` number are stored as one segment; ids missing between them belong to removed rows.
  // Segments must not overlap in ids: other programs refuse such tables.
  struct Run {
    uint64_t id;
    uint32_t row;
    uint32_t segment;
    bool operator==(const Run&) const = default;
  };

  uint64_t end_of(size_t run) const { return run + 1 < runs_.size() ? runs_[run + 1].row : size_; }
  size_t run_of(uint64_t row) const;
  // The segment that contains both this row and the one before, if its ids are not ascending.
  std::optional<uint32_t> unordered_segment_across(uint64_t row) const;
  void append(uint64_t id, uint64_t count, bool same_segment);

  std::vector<Run> runs_;
  uint64_t size_ = 0;

  friend Result<RowIdSequence> read_row_ids(std::string_view bytes);
  friend std::string write_row_ids(const RowIdSequence& ids);
  friend size_t memory_size(const RowIdSequence& ids) { return sizeof ids + ids.runs_.size() * sizeof(Run); }
};
using RowIdSequencePtr = std::shared_ptr<const RowIdSequence>;

// The stored form. Reading validates it.
Result<RowIdSequence> read_row_ids(std::string_view bytes);
std::string write_row_ids(const RowIdSequence& ids);

}  // namespace tamber
