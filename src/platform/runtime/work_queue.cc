#include "platform/runtime/work_queue.h"

namespace tamber::platform {

Result<> WorkQueue::submit(std::move_only_function<void()> work) {
  decltype(State::waiting) dropped;  // destroyed once the lock is free
  std::unique_lock lock(state_->mutex);
  state_->waiting.push_back(std::move(work));
  if (state_->running == state_->width) return {};
  ++state_->running;
  lock.unlock();
  auto started = catching([&] { return start_detached(state_->pool, [state = state_] { run(state); }); });
  if (started) return {};
  lock.lock();
  // Running entries will continue with the waiting ones. If there are none, nothing will ever run these.
  if (--state_->running > 0) return {};
  dropped.swap(state_->waiting);
  return started;
}

void WorkQueue::run(const std::shared_ptr<State>& state) {
  std::unique_lock lock(state->mutex);
  while (!state->waiting.empty()) {
    auto work = std::move(state->waiting.front());
    state->waiting.pop_front();
    lock.unlock();
    work();
    work = nullptr;
    lock.lock();
  }
  --state->running;
}

}  // namespace tamber::platform
