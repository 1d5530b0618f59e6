// Joined rows: scans read neighbouring small fragments as one batch, which stays in the cache. Programs that write
// single rows leave thousands of these fragments, and opening each of them takes longer than all else.
#pragma once

#include "tamber/dataset/fragment.h"

namespace tamber {

// Reads joined rows for one scan. Thread-safe.
class JoinedReader {
 public:
  // `projection` and `options`: as for FileFragment::open(). `looks_seldom`: see ScanOptions. Each read() fetches at
  // most `at_once` files of a bucket in parallel.
  JoinedReader(const Dataset& dataset, Schema projection, FragmentReadOptions options, bool looks_seldom,
               size_t at_once);

  // Whether the rows of this fragment's group should be read together. False if they turned out to be too large.
  bool can_join(const FileFragment& first) const;
  // All rows of fragments of one group, in their order. After a write, only the files that are new are read.
  Result<RecordBatch> read(std::span<const FileFragment> fragments) const;

 private:
  Schema projection_;
  FragmentReadOptions options_;
  size_t at_once_;
  uint64_t now_;  // 0: look at all files
  ArrowSchemaPtr columns_;
  std::string key_;
};

}  // namespace tamber
