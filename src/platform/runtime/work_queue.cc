#include "platform/runtime/work_queue.h"

namespace tamber::platform {

Result<> WorkQueue::submit(std::move_only_function<void()> work) {
  std::lock_guard lock(state_->mutex);
  state_->waiting.push_back(std::move(work));
  if (state_->running == state_->width) return {};
  // Started under the lock, so that `running` never counts one that will not come: others would leave their work to it.
  auto started = catching([&] { return start_detached(state_->pool, [state = state_] { run(state); }); });
  if (started) ++state_->running;
  // Those who run already will get to it, if there are any.
  if (started || state_->running > 0) return {};
  work = std::move(state_->waiting.back());  // destroyed without the lock
  state_->waiting.pop_back();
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
