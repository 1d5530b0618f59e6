// Rows that several threads take in, each for itself, while an index is built.
#pragma once

#include "platform/engine/plan.h"

namespace tamber {

// Gives the next batch, or says that there is none; also once another thread has failed.
using NextBatch = std::function<Result<std::optional<RecordBatch>>()>;

// Runs the work on as many threads as there are cores, and returns the first failure.
Result<> share_rows(const PlanNode& rows, const TaskContext& context,
                    const std::function<Result<>(const NextBatch& next)>& work);

// What one worker has of the memory that an execution may use. One thread at a time.
class MemoryShare {
 public:
  explicit MemoryShare(const TaskContext& context) : pool_(context.memory) {}
  ~MemoryShare() { clear(); }
  MemoryShare(const MemoryShare&) = delete;

  // False when there is not so much for it. It keeps what it has then.
  bool grow_to(size_t bytes) {
    if (!pool_ || bytes <= held_) return true;
    if (!pool_->reserve(bytes - held_)) return false;
    held_ = bytes;
    return true;
  }
  void clear() {
    if (pool_) pool_->release(std::exchange(held_, 0));
  }

 private:
  std::shared_ptr<MemoryPool> pool_;
  size_t held_ = 0;
};

}  // namespace tamber
