// What a scan does with a condition.
#pragma once

#include "platform/engine/expression.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

// Reads what a condition needs of every row, and all else only of the rows that it finds: none of it where it finds
// none. Immutable; any thread may use it.
class RowFilter {
 public:
  // Gives these columns of a table, then _rowid and _rowaddr where they are wanted.
  static Result<std::shared_ptr<const RowFilter>> make(const Schema& table, const ExpressionPtr& condition,
                                                       SchemaPtr projection, bool with_row_id, bool with_row_address);

  // A fragment's columns for the condition, and the others if there are any.
  struct Readers {
    FragmentReader first;
    std::optional<FragmentReader> rest;
  };
  // The options tell how to read; which columns, the filter knows.
  Result<Readers> open(const FileFragment& fragment, FragmentReadOptions options) const;

  // Those of a fragment's rows that are to be found, from a batch that the first reader gave for them.
  Result<RecordBatch> find(const RecordBatch& batch, const RowSelection& rows,
                           const std::optional<FragmentReader>& rest) const;

  // How many rows make a good piece of work.
  uint32_t batch_size(bool remote) const;
  std::string display() const { return condition_->display(); }
  const ExpressionPtr& condition() const { return condition_->source(); }

 private:
  struct Source {
    bool first;
    size_t column;
  };

  BoundExpressionPtr condition_;
  Schema first_, rest_;
  bool first_id_ = false, first_address_ = false, with_row_id_ = false, with_row_address_ = false;
  ArrowSchemaPtr schema_;
  std::vector<Source> sources_;  // of each column that comes out
};

}  // namespace tamber
