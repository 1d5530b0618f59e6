// Tasks (futures) on the thread pools.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <type_traits>

#include "platform/runtime/pool.h"
#include "platform/runtime/stop.h"

namespace tamber::platform {

// A future: work that runs on a pool, and its result. wait() runs the work itself if it hasn't started, so nested tasks
// can't deadlock, however small the pool is. The destructor cancels the work (stop.h) and waits until it has ended, so
// the work may use references to everything that outlives the Task. Exceptions become errors.
//
// Has one owner, and wait() may be called once. Can be moved between threads.
template <class T = void>
class Task {
 public:
  template <class Work>
  requires std::is_invocable_r_v<Result<T>, Work&> Task(Pool& pool, Work work)
      : state_(std::make_shared<State>(std::move(work))) {
    pool.submit(state_);
  }

  // A task that is done already.
  static Task ready(Result<T> result) {
    Task task;
    task.state_ = std::make_shared<State>(nullptr);
    task.state_->result.emplace(std::move(result));
    task.state_->phase = kDone;
    return task;
  }

  Task(Task&&) noexcept = default;
  Task& operator=(Task&& other) noexcept {
    if (this != &other) {
      drop();
      state_ = std::move(other.state_);
    }
    return *this;
  }
  ~Task() { drop(); }

  Result<T> wait() {
    if (state_->phase == kNew) state_->run();
    state_->join();
    Result<T> result = std::move(*state_->result);
    state_.reset();
    return result;
  }

 private:
  enum Phase : int { kNew, kRunning, kDone };

  struct State final : Runnable {
    explicit State(std::move_only_function<Result<T>()> work) : work(std::move(work)) {}

    bool claim() {
      int expected = kNew;
      return phase.compare_exchange_strong(expected, kRunning);
    }
    bool is_new() const override { return phase == kNew; }
    void run() noexcept override {
      if (!claim()) return;
      {
        // Cancelled by its owner, or with the work that started it.
        std::stop_callback follow(outer.asked, [this] { stop.request_stop(); });
        CancellationScope under({stop.get_token(), outer.deadline});
        result.emplace(catching(work));
      }
      finish();
    }
    void finish() {
      work = nullptr;  // destroy what it captured before the owner learns that it has ended
      phase = kDone;
      phase.notify_all();
    }
    void join() {
      for (int now = phase; now != kDone; now = phase) phase.wait(now);
    }

    std::move_only_function<Result<T>()> work;
    Stop outer = Stop::current();
    std::stop_source stop;
    std::optional<Result<T>> result;
    std::atomic<int> phase = kNew;
  };

  Task() = default;

  void drop() {
    if (!state_) return;
    if (state_->claim()) {
      state_->finish();
    } else {
      // Tasks that finished work has started may belong to others by now: don't cancel them.
      if (state_->phase == kRunning) state_->stop.request_stop();
      state_->join();
    }
    state_.reset();
  }

  std::shared_ptr<State> state_;
};

// Prefetch: runs a sequence of tasks, at most `width` at a time, and returns their results in order. Scans use it to
// read in parallel. After the first error the sequence ends. Not thread-safe. The destructor cancels all tasks.
template <class T>
class LookAhead {
 public:
  // Starts the next task; nullopt at the end.
  using Begin = std::move_only_function<Result<std::optional<Task<T>>>()>;

  LookAhead(size_t width, Begin begin) : width_(width ? width : 1), begin_(std::move(begin)) {}

  Result<std::optional<T>> next() {
    while (more_ && tasks_.size() < width_) {
      auto task = begin_();
      if (!task) return stop(std::move(task).error());
      if (*task)
        tasks_.push_back(std::move(**task));
      else
        more_ = false;
    }
    if (tasks_.empty()) return std::nullopt;
    Task<T> task = std::move(tasks_.front());
    tasks_.pop_front();
    auto result = task.wait();
    if (!result) return stop(std::move(result).error());
    return std::optional<T>(std::move(*result));
  }

 private:
  std::unexpected<Error> stop(Error error) {
    more_ = false;
    tasks_.clear();
    return std::unexpected(std::move(error));
  }

  size_t width_;
  Begin begin_;
  bool more_ = true;
  std::deque<Task<T>> tasks_;  // destroyed before begin_, because the tasks may refer to what it captured
};

}  // namespace tamber::platform
