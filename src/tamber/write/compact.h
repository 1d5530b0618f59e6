// Compaction: the rows of fragments that are too small, or have lost many rows, go into few full ones.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

struct CompactionOptions {
  uint64_t target_rows_per_fragment = 1 << 20;
  uint64_t max_rows_per_group = 1024;  // files of version 0.x: the rows of a batch
  // Fragments are also written anew when a larger share of their rows than this is deleted.
  bool materialize_deletions = true;
  float materialize_deletions_threshold = 0.1f;
  std::optional<uint64_t> num_threads = {};  // groups of fragments that are rewritten at the same time; 2
  std::optional<uint64_t> max_bytes_per_file = {};
  std::optional<uint32_t> batch_size = {};
  // Leaves indexes as they are, with a record of what moved. Cheaper now, and dearer whenever one of them is asked.
  bool defer_index_remap = false;
};

// Neighbours that are rewritten together. Every index has the rows of all of them or of none.
struct CompactionTask {
  std::vector<Fragment> fragments;
};
Result<std::vector<CompactionTask>> plan_compaction(const Dataset& dataset, const CompactionOptions& options);

struct CompactionMetrics {
  uint64_t fragments_removed = 0, fragments_added = 0;
  uint64_t files_removed = 0, files_added = 0;  // with columns or deleted rows
};

struct Compacted {
  Dataset dataset;  // the same version when there was nothing to do
  CompactionMetrics metrics;
};
// Changes no answer but for the scores of texts, in which deleted ones no longer count: rows keep their order within a
// group, and indexes follow them in the same version.
// kRetryableCommitConflict when others changed these fragments or their indexes meanwhile.
Result<Compacted> compact_files(const Dataset& dataset, const CompactionOptions& options = {});

}  // namespace tamber
