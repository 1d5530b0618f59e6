// What a file of the 0.x format records of its batches: how many values of a field are null, and between which bounds
// the others lie. NaN is in no bounds.
#pragma once

#include "platform/arrow/appender.h"
#include "tamber-core/schema.h"

namespace tamber::v0 {

// Gathers them batch by batch, for fields with an order and members of structs that have one.
class Statistics {
 public:
  // Of these fields and all that is in them; of all when no ids are given.
  explicit Statistics(const Schema& schema, const std::optional<std::vector<int32_t>>& ids = {});

  Result<> add(std::span<const Field> fields, std::span<const ArrayPtr> columns);

  // A row for each batch, and for each field a column that is named by its id: a struct of "null_count", "min_value"
  // and "max_value". Long texts are cut, and their maximum raised to what no text of the batch reaches. A null is no
  // bound.
  Result<RecordBatch> finish() &&;

 private:
  struct Column {
    std::vector<int64_t> null_counts;
    platform::ColumnAppender min, max;
  };
  void prepare(std::span<const Field> fields, const std::vector<int32_t>* ids);

  std::map<int32_t, Column> columns_;  // by field id
};

}  // namespace tamber::v0
