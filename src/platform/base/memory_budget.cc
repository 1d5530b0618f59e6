/*
 * Counts reservations in atomics, without a lock, in pools of two levels. A pool raises its own
 * counter first, then passes what lies beyond its own share to the parent, and takes both back if
 * the parent is full. The factories at the end make a new pool per call, below a parent that lives
 * as long as the process.
 */
#include "platform/base/memory_budget.h"

#include <algorithm>
#include <cstdint>

#include "platform/base/machine.h"
#include "platform/base/memory_limits.h"
#include "platform/base/settings.h"

namespace tamber::platform {
namespace {

MemoryPool& sorting_memory() {
  static auto* pool = new MemoryPool(std::max(kAllSortsLimit.bytes(), kQueryMemory.value_or(0)));
  return *pool;
}

}  // namespace

size_t MemoryLimit::bytes() const { return std::min(most, machine_memory() / divisor); }

bool MemoryPool::reserve(size_t bytes) {
  size_t used = used_;
  do {
    // Subtracting keeps the test right where used + bytes would overflow.
    if (bytes > limit_ || used > limit_ - bytes) return false;
  } while (!used_.compare_exchange_weak(used, used + bytes));
  // With a limit of 800, of which 100 are its own, going from 50 to 300 takes 200 from the parent.
  size_t shared = shared_ ? beyond_own(used + bytes) - beyond_own(used) : 0;
  if (shared == 0) return true;
  // The sum is below zero for a moment if another thread subtracts what it releases before we add this.
  size_t all = shared_->used_ += shared;
  if (all <= shared_->limit_ || all > SIZE_MAX / 2) return true;
  release(bytes);
  return false;
}

void MemoryPool::release(size_t bytes) {
  size_t used = used_.fetch_sub(bytes);
  if (shared_) shared_->release(beyond_own(used) - beyond_own(used - bytes));
}

std::shared_ptr<MemoryPool> query_memory() {
  return std::make_shared<MemoryPool>(kQueryMemory.value_or(kSortLimit.bytes()), &sorting_memory());
}

std::shared_ptr<MemoryPool> index_build_memory() {
  size_t limit = std::min(kIndexBuildLimit.bytes(), kQueryMemory.value_or(SIZE_MAX));
  return std::make_shared<MemoryPool>(limit, &sorting_memory());
}

std::shared_ptr<MemoryPool> writer_memory() {
  static auto* all = new MemoryPool(kAllWritersLimit.bytes());
  return std::make_shared<MemoryPool>(kWriterLimit.bytes(), all);
}

}  // namespace tamber::platform
