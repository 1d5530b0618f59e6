#include "platform/runtime/pool.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/base/blocks.h"
#include "platform/base/log.h"
#include "platform/base/machine.h"
#include "platform/base/settings.h"

namespace tamber::platform {
namespace {

using Clock = std::chrono::steady_clock;

// A thread without work ends after kIdle. Free memory is returned to the system after kKeepMemory without use.
constexpr std::chrono::seconds kIdle(5), kKeepMemory(4);
// What a single request needs is kept for a minute: few threads and little memory. Otherwise each request that comes
// alone would start threads, which takes longer than its work.
constexpr std::chrono::seconds kFewIdle(60), kKeepLittleMemory(59);
constexpr size_t kFewThreads = 8;  // of each pool

void release_idle_memory(std::chrono::seconds keep_little = kKeepLittleMemory) {
  release_blocks(kKeepMemory, keep_little);
  trim_heaps();
}

// Called after each piece of work, for processes that are never idle.
void release_idle_memory_sometimes(Clock::time_point now) {
  static std::atomic<Clock::time_point> due = now + kKeepMemory;
  if (auto expected = due.load(); now >= expected && due.compare_exchange_strong(expected, now + kKeepMemory))
    release_idle_memory();
}

// One queue, and threads on demand. New work wakes the thread that fell asleep last, so that threads which aren't
// needed any more stay asleep, and end.
class ThreadPool final : public Pool {
 public:
  ThreadPool(const char* name, size_t most) : name_(name), most_(most) {}

  bool submit(std::shared_ptr<Runnable> work) override {
    std::unique_lock lock(mutex_);
    queue_.push_back(std::move(work));
    if (idle_ < queue_.size() && threads_ < most_) {
      // Starting threads is slow on a busy machine. Don't start more for work that other threads have done by now.
      if (threads_ >= 16 * compute_width())
        std::erase_if(queue_, [](const auto& waiting) { return !waiting->is_new(); });
      if (idle_ < queue_.size() && !start_thread() && threads_ == 0) {
        queue_.pop_back();
        return false;
      }
    }
    std::shared_ptr<Sleeper> woken = asleep_;
    if (woken) woken->leave(asleep_);
    lock.unlock();
    if (woken) woken->wake.notify_one();
    return true;
  }

 private:
  // An idle thread, in a linked list. Whoever removes it from the list must wake it.
  struct Sleeper {
    std::condition_variable wake;
    bool asleep = false;
    std::shared_ptr<Sleeper> next;

    void leave(std::shared_ptr<Sleeper>& list) {
      std::shared_ptr<Sleeper>* at = &list;
      while (at->get() != this) at = &(*at)->next;
      *at = std::exchange(next, nullptr);
      asleep = false;
    }
  };

  // Called under the lock, so that threads_ never counts a thread that failed to start: its work would never run.
  bool start_thread() {
    try {
      std::thread([this, self = std::make_shared<Sleeper>()] { serve(self); }).detach();
    } catch (const std::exception&) {
      return false;
    }
    ++threads_;
    ++active_;
    ++idle_;
    return true;
  }

  void serve(const std::shared_ptr<Sleeper>& self) {
    pthread_setname_np(pthread_self(), name_);
    auto end = Clock::now() + kIdle;
    bool active = true;
    std::unique_lock lock(mutex_);
    while (true) {
      if (!queue_.empty()) {
        --idle_;
        if (!std::exchange(active, true)) ++active_;
        auto work = std::move(queue_.front());
        queue_.pop_front();
        lock.unlock();
        work->run();
        work.reset();
        auto now = Clock::now();
        release_idle_memory_sometimes(now);
        end = now + kIdle;
        lock.lock();
        ++idle_;
        continue;
      }
      // Behind the active threads: otherwise idle ones would take turns with them, and never end.
      std::shared_ptr<Sleeper>* place = &asleep_;
      while (!active && *place) place = &(*place)->next;
      self->next = std::exchange(*place, self);
      self->asleep = true;
      if (self->wake.wait_until(lock, end, [&] { return !self->asleep; })) continue;
      self->leave(asleep_);
      --idle_;
      bool stays = active && threads_ <= std::min(kFewThreads, compute_width());
      if (!stays) --threads_;
      bool last = active ? --active_ == 0 : threads_ == 0, none = threads_ == 0;
      lock.unlock();
      trim_own_heap();
      if (last) release_idle_memory(none ? kKeepMemory : kKeepLittleMemory);
      if (!stays) return;
      active = false;
      end += kFewIdle - kIdle;
      lock.lock();
      ++idle_;
    }
  }

  const char* name_;
  const size_t most_;
  std::mutex mutex_;
  std::shared_ptr<Sleeper> asleep_;
  std::deque<std::shared_ptr<Runnable>> queue_;
  size_t threads_ = 0;
  size_t active_ = 0;  // threads that had work during the last kIdle
  size_t idle_ = 0;    // threads that look for work, or are about to
};

class DetachedWork final : public Runnable {
 public:
  explicit DetachedWork(std::move_only_function<void()> work) : work_(std::move(work)) {}
  void run() noexcept override { work_(); }

 private:
  std::move_only_function<void()> work_;
};

std::atomic<ThreadPool*> job_pool, compute_pool, io_pool;

// A forked process has none of the threads, and the locks may be held for ever. So it makes new pools.
[[maybe_unused]] const int at_fork =
    ::pthread_atfork(nullptr, nullptr, [] { job_pool = compute_pool = io_pool = nullptr; });

Pool& find_or_make(std::atomic<ThreadPool*>& current, auto make) {
  ThreadPool* pool = current;
  if (!pool)
    if (std::unique_ptr<ThreadPool> made(make()); current.compare_exchange_strong(pool, made.get()))
      pool = made.release();
  return *pool;
}

}  // namespace

Pool& jobs() {
  return find_or_make(job_pool, [] { return new ThreadPool("tamber-job", 512); });
}

Pool& compute() {
  return find_or_make(compute_pool, [] { return new ThreadPool("tamber-compute", compute_width()); });
}

Pool& io() {
  return find_or_make(io_pool, [] {
    // 0 and negative numbers mean no limit.
    std::string_view set = environment(kMaxIoThreads.name).value_or("");
    bool negative = set.size() > 1 && set[0] == '-' && set.find_first_not_of("0123456789", 1) == set.npos;
    size_t most = negative ? 0 : kMaxIoThreads.value();
    return new ThreadPool("tamber-io", most ? most : SIZE_MAX);
  });
}

size_t compute_width() {
  static const size_t width = [] {
    size_t cores = machine_cpus();
    size_t reserved = kReservedCores.value();
    if (reserved >= cores)
      log_warning(log_target::kRuntime,
                  "Number of CPUs is less than or equal to the number of IO core reservations. This is not a supported "
                  "configuration. using 1 CPU for compute intensive tasks.");
    return kCpuThreads.value_or(reserved < cores ? cores - reserved : 1);
  }();
  return width;
}

Result<> start_detached(Pool& pool, std::move_only_function<void()> work) {
  if (!pool.submit(std::make_shared<DetachedWork>(std::move(work))))
    return fail(kSystem, "thread", "the system could not start a thread");
  return {};
}

}  // namespace tamber::platform
