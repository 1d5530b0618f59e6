// The memory budget: how much of the process's memory each part of this library may use. memory_limits.h lists the
// limits.
//
// When a part reaches its limit, it spills to disk, writes earlier or evicts. Nothing waits for memory or fails because
// of the budget: each pool has a small reserve of its own, however much others use.
#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <utility>

namespace tamber::platform {

// Counts reserved bytes up to a limit. Allocates nothing itself. Thread-safe.
class MemoryPool {
 public:
  explicit MemoryPool(size_t limit) : MemoryPool(limit, nullptr) {}
  // Also reserves from `shared`, for everything beyond an eighth of the limit. `shared` must outlive this pool.
  MemoryPool(size_t limit, MemoryPool* shared) : limit_(limit), own_(shared ? limit / 8 : limit), shared_(shared) {}

  // Returns false, and reserves nothing, if a limit would be exceeded.
  bool reserve(size_t bytes);
  void release(size_t bytes);
  size_t used() const { return used_; }
  size_t limit() const { return limit_; }

 private:
  size_t beyond_own(size_t used) const { return used > own_ ? used - own_ : 0; }

  const size_t limit_, own_;
  MemoryPool* const shared_;
  std::atomic<size_t> used_ = 0;
};

// Memory that is reserved in a pool until the destructor runs (RAII). Without a pool there is no limit. Not
// thread-safe.
class MemoryReservation {
 public:
  explicit MemoryReservation(std::shared_ptr<MemoryPool> pool) : pool_(std::move(pool)) {}
  MemoryReservation(const MemoryReservation&) = delete;
  ~MemoryReservation() { resize(0); }

  // Returns false, and changes nothing, if the pool has not enough left.
  bool resize(size_t bytes) {
    if (pool_ && bytes > bytes_ && !pool_->reserve(bytes - bytes_)) return false;
    if (pool_ && bytes < bytes_) pool_->release(bytes_ - bytes);
    bytes_ = bytes;
    return true;
  }
  bool grow(size_t bytes) { return resize(bytes_ + bytes); }

 private:
  const std::shared_ptr<MemoryPool> pool_;
  size_t bytes_ = 0;
};

// A new pool for one query or one index build: for rows that it collects before it spills them. All of these share a
// parent pool.
std::shared_ptr<MemoryPool> query_memory();
std::shared_ptr<MemoryPool> index_build_memory();
// A new pool for one data file that is being written: for rows that are buffered until their page is full. These share
// another parent pool.
std::shared_ptr<MemoryPool> writer_memory();

}  // namespace tamber::platform
