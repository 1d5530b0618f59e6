#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "platform/runtime/pool.h"

namespace tamber::platform {

// Work that nobody waits for, in order, at most `width` pieces at a time. A thousand that wait here cost no thread and
// next to no memory. Work that began goes on when the queue is dropped, and so does what waits behind it.
class WorkQueue {
 public:
  WorkQueue(Pool& pool, size_t width) : state_(std::make_shared<State>(pool, width)) {}

  // Fails when the system gives no thread at all; what waits is dropped then.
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
