// Parallel index builds: worker threads that each take batches from a shared input, within a memory budget.
#pragma once

#include "platform/engine/plan.h"

namespace tamber {

// Returns the next batch, or nullopt at the end and once another thread has failed.
using NextBatch = std::function<Result<std::optional<RecordBatch>>()>;

// Runs `work` on so many threads, and returns the first failure.
Result<> run_workers(const PlanNode& rows, const TaskContext& context, size_t threads,
                     const std::function<Result<>(const NextBatch& next)>& work);

// The memory that one worker has reserved from the execution's budget. Released by the destructor. Not thread-safe.
class MemoryReservation {
 public:
  explicit MemoryReservation(const TaskContext& context) : pool_(context.memory) {}
  ~MemoryReservation() { clear(); }
  MemoryReservation(const MemoryReservation&) = delete;

  // Returns false if the budget has not enough left; what was reserved before stays reserved.
  bool grow_to(size_t bytes) {
    if (!pool_ || bytes <= held_) return true;
    if (!pool_->reserve(bytes - held_)) return false;
    held_ = bytes;
    return true;
  }
  void shrink_to(size_t bytes) {
    if (pool_ && bytes < held_) pool_->release(std::exchange(held_, bytes) - bytes);
  }
  void clear() { shrink_to(0); }

 private:
  std::shared_ptr<MemoryPool> pool_;
  size_t held_ = 0;
};

}  // namespace tamber
