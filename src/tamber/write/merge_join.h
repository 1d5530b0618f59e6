// The hash join of a merge insert: finds the rows of a table to replace and to delete.
#pragma once

#include "platform/arrow/compute.h"
#include "platform/engine/expression.h"
#include "tamber/write/key_table.h"
#include "tamber/write/merge_insert.h"

namespace tamber {

// The new rows. Only the columns that the join needs are in memory: the key, and those that `update_if` reads. All
// columns are read again when the rows are written.
struct MergeSource {
  Rows& rows;
  Schema columns;                     // with the table's field ids, in the order of the rows
  std::vector<size_t> keys;           // positions of the key's columns
  bool whole = false;                 // whether the rows have all columns of the table
  std::vector<size_t> compared = {};  // positions of the columns that `update_if` reads

  // Set by load():
  size_t num_rows = 0;
  std::vector<RecordBatch> key_values = {}, compared_values = {};
  std::vector<RowRef> places = {};  // batch and offset of each row; empty if single rows are never looked up

  static Result<MergeSource> make(const Schema& table, Rows& rows, const MergeInsertOptions& options);
  Result<> load(bool shares_dictionaries);  // see FileFormat
  // Reads all rows, with the columns typed like the table's.
  Result<BatchStreamPtr> read() const;
};

// Hash join between the new rows (build side) and the table (probe side). Reads only the key columns and those that the
// conditions name. Any thread may call match().
class MergeJoin {
 public:
  // Loads the source. It and the options must outlive the join.
  static Result<std::shared_ptr<MergeJoin>> make(const Dataset& dataset, MergeSource& source,
                                                 const MergeInsertOptions& options);
  MergeJoin(const MergeSource& source, const MergeInsertOptions& options)
      : source_(source), options_(options), keys_(source.key_values), matched_(source.num_rows) {}

  const KeyTable& keys() const { return keys_; }
  // Whether the table has the key of this new row. Complete once all rows of the table went through match().
  bool matched(uint32_t row) const { return matched_[row] != 0; }
  uint64_t num_updates() const { return num_updates_; }

  // The output: a new row and the address of the row that it replaces, or kNone and the address of a row to delete.
  static constexpr uint32_t kNone = UINT32_MAX;
  static const ArrowSchemaPtr& output();
  // `batch`: rows of the table, with these columns() and their addresses.
  Result<RecordBatch> match(const RecordBatch& batch);
  const SchemaPtr& columns() const { return columns_; }
  // The condition for rows that may be deleted; null if there is none.
  const ExpressionPtr& removed() const { return removed_; }

 private:
  uint32_t mark(uint32_t last);
  Result<std::vector<KeyTable::Match>> find_updates(const RecordBatch& batch,
                                                    const std::vector<KeyTable::Match>& matches);
  Result<std::vector<uint32_t>> find_lost(const RecordBatch& batch, const std::vector<KeyTable::Match>& matches) const;
  Result<RecordBatch> pair(const RecordBatch& batch, const std::vector<KeyTable::Match>& matches) const;

  const MergeSource& source_;
  const MergeInsertOptions& options_;
  KeyTable keys_;
  std::vector<std::atomic<uint32_t>> matched_;  // not 0 for new rows whose key the table has
  std::atomic<uint64_t> num_updates_ = 0;       // pairs of an old row and a new one
  SchemaPtr columns_;
  ArrowSchemaPtr pairs_;
  ExpressionPtr removed_;
  BoundExpressionPtr update_if_, remove_if_;
};

// Runs the join over the table. The result has the columns of MergeJoin::output(), in the order of the table.
Result<BatchStreamPtr> run_join(const Dataset& dataset, const MergeSource& source, const MergeInsertOptions& options,
                                const std::shared_ptr<MergeJoin>& join);

}  // namespace tamber
