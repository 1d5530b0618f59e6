// Compaction: merges small fragments, and rewrites those with many deleted rows.
#pragma once

#include "tamber/write/index.h"

namespace tamber {

struct CompactionOptions {
  uint64_t target_rows_per_fragment = 1 << 20;
  uint64_t max_rows_per_group = 1024;  // rows of a batch; only for files of version 0.x
  // Also rewrites fragments if more than this share of their rows is deleted. With 0, no file of the new version has a
  // value that was deleted or replaced, or of a dropped column: indexes are optimized, too. Cleanup removes older
  // files. Columns that were added one by one are joined, since such tables are copied anyway.
  bool materialize_deletions = true;
  float materialize_deletions_threshold = 0.1f;
  std::optional<uint64_t> num_threads = {};  // tasks that run at the same time; default: 2
  std::optional<uint64_t> max_bytes_per_file = {};
  std::optional<uint32_t> batch_size = {};
  // Doesn't rewrite the indexes, but records where rows moved (fragment reuse index). Makes compaction cheaper, and
  // searches with these indexes slower.
  bool defer_index_remap = false;
  // The caller's own way to write the indexes anew whose rows moved, for one of a type that is not known here.
  std::function<decltype(tamber::remap_indexes)> remap_indexes = {};
};

// Consecutive fragments that are rewritten together. Each index covers all of them or none.
struct CompactionTask {
  std::vector<Fragment> fragments;
};
// `done`: ids of fragments to leave alone. `apart`: of those that are not joined with others.
Result<std::vector<CompactionTask>> plan_compaction(const Dataset& dataset, const CompactionOptions& options,
                                                    const RoaringBitmap& done = {}, const RoaringBitmap& apart = {});

struct CompactionMetrics {
  uint64_t fragments_removed = 0, fragments_added = 0;
  uint64_t files_removed = 0, files_added = 0;  // data files and deletion files
};

struct Compacted {
  Dataset dataset;  // the same version if there was nothing to do
  CompactionMetrics metrics;
};
// Rows keep their order within a task, and indexes are updated in the same version. So queries return the same results,
// except that deleted rows no longer count in full-text scores. Rows that others delete meanwhile stay deleted.
// Fragments that others change in other ways are copied again. If that goes on for some seconds, they are left for the
// next time; but with a threshold of 0, compaction fails in the end with kCommitConflict.
Result<Compacted> compact_files(const Dataset& dataset, const CompactionOptions& options = {});

}  // namespace tamber
