// Joined rows: scans read neighbouring small fragments as one batch, which stays in the cache. Programs that write
// single rows leave thousands of these fragments, and opening each of them takes longer than all else.
#pragma once

#include "tamber/dataset/fragment.h"

namespace tamber {

// Reads joined rows for one scan. Thread-safe.
class JoinedReader {
 public:
  // `projection` and `options`: as for FileFragment::open().
  JoinedReader(const Dataset& dataset, Schema projection, FragmentReadOptions options);

  // Whether the cache remembers a scan for these columns.
  bool repeats() const { return repeats_; }
  // How many of these fragments of one group, from the first on, should be read together. None if their rows turned out
  // to be too large. Files of a bucket must be in memory: scans fetch them ahead, in order, and only up to their limit.
  size_t count_joinable(std::span<const FileFragment> fragments) const;
  // All rows of fragments of one group, in their order. After a write, only the files that are new are read.
  Result<RecordBatch> read(std::span<const FileFragment> fragments) const;

 private:
  Schema projection_;
  FragmentReadOptions options_;
  std::chrono::seconds now_;
  std::chrono::seconds trusted_;  // for how long files aren't looked at again
  bool repeats_;
  ArrowSchemaPtr columns_;
  std::string key_;
};

}  // namespace tamber
