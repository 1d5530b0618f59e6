// Limits how much work of one kind runs at the same time.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "platform/runtime/pool.h"

namespace tamber::platform {

// A FIFO queue in front of a pool, of which at most `width` entries run at a time. Waiting entries need no thread. All
// entries run, even if the WorkQueue is destroyed before. Thread-safe.
class WorkQueue {
 public:
  WorkQueue(Pool& pool, size_t width) : state_(std::make_shared<State>(pool, width)) {}

  // Fails if no thread can be started; then all waiting entries are dropped.
  Result<> submit(std::move_only_function<void()> work);

 private:
  struct State {
    State(Pool& pool, size_t width) : pool(pool), width(width) {}
    Pool& pool;
    const size_t width;
    std::mutex mutex;
    std::deque<std::move_only_function<void()>> waiting;
    size_t running = 0;
  };
  static void run(const std::shared_ptr<State>& state);
  std::shared_ptr<State> state_;
};

}  // namespace tamber::platform
