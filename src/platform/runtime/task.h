// Values in the making.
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

// A value in the making on one of the pools. Whoever waits for work that has not begun does it himself, so no pool
// size can deadlock. Dropping a task cancels what has not begun, asks what runs to stop (stop.h) and joins it: the work
// may refer to anything that outlives the Task. What the work throws becomes its error.
//
// One owner, one wait(). Movable between threads.
template <class T = void>
class Task {
 public:
  template <class Work>
  requires std::is_invocable_r_v<Result<T>, Work&> Task(Pool& pool, Work work)
      : state_(std::make_shared<State>(std::move(work))) {
    pool.submit(state_);
  }

  // A value that is there already.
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
        // Whoever began this may be asked to stop, and so may its owner.
        std::stop_callback follow(outer.asked, [this] { stop.request_stop(); });
        CancellationScope under({stop.get_token(), outer.deadline});
        result.emplace(catching(work));
      }
      finish();
    }
    void finish() {
      work = nullptr;  // what it holds is released before anybody is told that it ended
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
      // What finished work began belongs to others.
      if (state_->phase == kRunning) state_->stop.request_stop();
      state_->join();
    }
    state_.reset();
  }

  std::shared_ptr<State> state_;
};

// The next results of a sequence of tasks, in order, with at most `width` of them begun ahead. This is how scans use
// all cores and hide the time of reads. After the first error or the end there is nothing more. One consumer; dropping
// it ends all tasks.
template <class T>
class LookAhead {
 public:
  // Starts the next task, or says that there is none.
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
  std::deque<Task<T>> tasks_;  // after begin_, since running tasks may refer to what it holds
};

}  // namespace tamber::platform
