// Late materialization: reads the columns of a predicate first, and the others only for the rows that pass.
#pragma once

#include "platform/engine/expression.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

// A predicate with the columns that a scan returns. Immutable; thread-safe.
class RowFilter {
 public:
  // Returns the columns of `projection`, a part of the table's schema, then _rowid and _rowaddr if they are wanted.
  static Result<std::shared_ptr<const RowFilter>> make(const Schema& table, const ExpressionPtr& condition,
                                                       SchemaPtr projection, bool with_row_id, bool with_row_address);

  // Readers of one fragment: for the predicate's columns, and for the others if there are any. Or one for all columns,
  // if opening the fragment fetches it whole.
  struct Readers {
    FragmentReader first;
    std::optional<FragmentReader> rest;
  };
  // Of the options, those that choose columns are ignored.
  Result<Readers> open(const FileFragment& fragment, FragmentReadOptions options) const;

  // The rows that pass, with all columns. `batch` is what the first reader returned for `rows`. May leave out those
  // behind the first `limit`.
  Result<RecordBatch> find(const RecordBatch& batch, const RowSelection& rows,
                           const std::optional<FragmentReader>& rest, uint64_t limit) const;

  // The same for a batch with all columns(), _rowid and _rowaddr, of small fragments.
  Result<RecordBatch> find_in(const RecordBatch& batch, uint64_t limit) const;
  const Schema& columns() const { return all_; }
  bool with_row_id() const { return first_id_ || with_row_id_; }
  bool with_row_address() const { return first_address_ || with_row_address_; }

  // A good number of rows for a batch.
  uint32_t batch_size(bool remote) const;
  std::string display() const { return condition_->display(); }
  const ExpressionPtr& condition() const { return condition_->source(); }

 private:
  // Which rows pass. Uses all cores, and may leave out those behind the first `limit`.
  Result<Bitmap> test(const RecordBatch& batch, uint64_t limit) const;

  struct Source {
    bool first;  // the reader
    size_t column;
  };

  BoundExpressionPtr condition_;
  Schema first_, rest_, all_;
  ArrowSchemaPtr tested_;   // the columns that the condition is bound to
  bool ends_early_ = true;  // whether testing a part of the rows takes less time
  bool first_id_ = false, first_address_ = false, with_row_id_ = false, with_row_address_ = false;
  ArrowSchemaPtr schema_;
  std::vector<Source> sources_;  // of each column that is returned
};

}  // namespace tamber
