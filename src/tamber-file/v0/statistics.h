// Zone maps of format 0.x: the number of nulls, the minimum and the maximum of each field in each batch. NaN is
// ignored.
#pragma once

#include "platform/arrow/appender.h"
#include "tamber-core/schema.h"

namespace tamber::v0 {

// Computes zone maps for all fields with an ordered type, also those inside of structs.
class Statistics {
 public:
  // `ids`: the fields to include, with their children; nullopt: all.
  explicit Statistics(const Schema& schema, const std::optional<std::vector<int32_t>>& ids = {});

  Result<> add(std::span<const Field> fields, std::span<const ArrayPtr> columns);

  // Returns a row for each batch. Columns as for FileReader::open_statistics(). Long texts are truncated, and a
  // truncated maximum is rounded up, so that it is still an upper bound. A null minimum or maximum means that there is
  // no bound.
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
