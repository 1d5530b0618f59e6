// The limits of the memory budget: a table for those who keep to them.
#pragma once

#include <cstddef>
#include <string>

namespace tamber::platform {

// The memory of the machine, or of the container (cgroup v1 and v2) that the process runs in when that has less.
size_t machine_memory();
// The same, read below another root directory.
size_t read_machine_memory(const std::string& root);

// Replaces the machine's memory for as long as the object lives. For tests; limits that were used before may stay.
class ScopedMachineMemory {
 public:
  explicit ScopedMachineMemory(size_t bytes);
  ~ScopedMachineMemory();
  ScopedMachineMemory(const ScopedMachineMemory&) = delete;

 private:
  const size_t before_;
};

// What suits a large machine, and on a small one its share of what there is.
struct MemoryLimit {
  size_t most;
  size_t divisor;  // of the machine's memory
  size_t bytes() const;
};
inline constexpr MemoryLimit kCacheLimit{size_t(1) << 30, 8};          // without TAMBER_CACHE_SIZE
inline constexpr MemoryLimit kSortLimit{size_t(100) << 20, 16};        // of a query, without TAMBER_MEM_POOL_SIZE
inline constexpr MemoryLimit kIndexBuildLimit{size_t(160) << 20, 16};  // of one index
inline constexpr MemoryLimit kAllSortsLimit{size_t(8) << 30, 8};       // of all queries and index builds
inline constexpr MemoryLimit kReadAheadLimit{size_t(32) << 20, 32};    // of one scan, for batches that wait
inline constexpr MemoryLimit kWriterLimit{size_t(64) << 20, 32};       // of one data file that is being written
inline constexpr MemoryLimit kAllWritersLimit{size_t(256) << 20, 16};  // of all
inline constexpr MemoryLimit kKeptBlocksLimit{size_t(512) << 20, 16};  // released, and kept to be used again

}  // namespace tamber::platform
