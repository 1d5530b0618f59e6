// The memory budget: what the parts of this library may take of the process that it lives in.
//
// Each part has a limit that suits a large machine, and on a small one, or in a small container, a share of what there
// is: memory_limits.h has the table. Who reaches his writes to disk, writes earlier or evicts; nobody waits for
// memory or fails for want of it, and whoever holds next to nothing may always take a little.
#pragma once

#include <atomic>
#include <cstddef>
#include <memory>

namespace tamber::platform {

// A counter of bytes with a limit. Any thread may use it.
class MemoryPool {
 public:
  explicit MemoryPool(size_t limit) : MemoryPool(limit, nullptr) {}
  // What goes beyond an eighth of the limit is taken from `shared` too, which must outlive this.
  MemoryPool(size_t limit, MemoryPool* shared) : limit_(limit), own_(shared ? limit / 8 : limit), shared_(shared) {}

  // False when the limit does not allow it; then nothing is taken.
  bool reserve(size_t bytes);
  void release(size_t bytes);
  size_t used() const { return used_; }

 private:
  size_t beyond_own(size_t used) const { return used > own_ ? used - own_ : 0; }

  const size_t limit_, own_;
  MemoryPool* const shared_;
  std::atomic<size_t> used_ = 0;
};

// For the rows that one query or one index build collects before it writes them to disk. All these pools share one.
std::shared_ptr<MemoryPool> query_memory();
std::shared_ptr<MemoryPool> index_build_memory();
// For the rows of one data file that wait for a page of their column. These pools share another one.
std::shared_ptr<MemoryPool> writer_memory();

}  // namespace tamber::platform
