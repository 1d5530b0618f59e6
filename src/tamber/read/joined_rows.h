// Joined rows: scans read neighbouring small fragments as one batch, which stays in the cache. Programs that write
// single rows leave thousands of these fragments, and opening each of them takes longer than all else.
#pragma once

#include "tamber/dataset/fragment.h"

namespace tamber {

// Reads joined rows for one query. Thread-safe.
class JoinedReader {
 public:
  // `projection` and `options`: as for FileFragment::open(). `batch_rows`: the most rows of a batch.
  JoinedReader(const Dataset& dataset, Schema projection, FragmentReadOptions options, uint64_t batch_rows = 65'536);

  // Whether a fragment has so few rows that they should be joined. Only recorded sizes count, since the files are
  // opened later.
  bool is_small(const FileFragment& fragment) const;
  // How many of these fragments of one group, from the first on, should be read together. None if their rows turned out
  // to be too large. Files of a bucket must be in memory: scans fetch them ahead, in order, and only up to their limit.
  size_t count_joinable(std::span<const FileFragment> fragments) const;
  // All rows of fragments of one group, in their order. After a write, only the files that are new are read.
  Result<RecordBatch> read(std::span<const FileFragment> fragments) const;

 private:
  Schema projection_;
  FragmentReadOptions options_;
  std::chrono::seconds now_;
  std::chrono::seconds trusted_;   // for how long files aren't looked at again
  bool repeats_;                   // whether the cache remembers a read of these columns
  uint64_t max_rows_, max_bytes_;  // of a fragment
  uint64_t unread_ = 0;            // bytes of each row's vectors that aren't read
  ArrowSchemaPtr columns_;
  std::string key_;
};

}  // namespace tamber
