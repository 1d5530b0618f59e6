// The limits of the memory budget, in one table.
#pragma once

#include <cstddef>

namespace tamber::platform {

// A limit for large machines, and a share of the memory on small ones.
struct MemoryLimit {
  size_t most;
  size_t divisor;  // of the machine's memory
  size_t bytes() const;
};
inline constexpr MemoryLimit kCacheLimit{size_t(1) << 30, 8};          // the cache, without TAMBER_CACHE_SIZE
inline constexpr MemoryLimit kSortLimit{size_t(100) << 20, 16};        // a query, without TAMBER_MEM_POOL_SIZE
inline constexpr MemoryLimit kIndexBuildLimit{size_t(160) << 20, 16};  // an index build
inline constexpr MemoryLimit kTrainingLimit{size_t(8) << 30, 8};       // the vectors that a vector index learns from
inline constexpr MemoryLimit kAllSortsLimit{size_t(8) << 30, 8};       // all queries and index builds together
inline constexpr MemoryLimit kReadAheadLimit{size_t(32) << 20, 32};    // prefetched batches of a scan
inline constexpr MemoryLimit kFoundRowsLimit{size_t(256) << 20, 24};   // wide rows of a batch that pass a filter
inline constexpr MemoryLimit kWriterLimit{size_t(64) << 20, 32};       // a data file that is being written
inline constexpr MemoryLimit kAllWritersLimit{size_t(256) << 20, 16};  // all of them together
inline constexpr MemoryLimit kNewColumnsLimit{size_t(256) << 20, 8};   // new columns of small fragments in a bucket
inline constexpr MemoryLimit kKeptBlocksLimit{size_t(512) << 20, 16};  // free blocks kept for reuse (blocks.h)

}  // namespace tamber::platform
