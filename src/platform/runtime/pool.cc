#include "platform/runtime/pool.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <thread>

#include "platform/base/log.h"
#include "platform/base/settings.h"

namespace tamber::platform {
namespace {

// One queue, threads on demand. A thread that found nothing to do for a while ends.
class ThreadPool final : public Pool {
 public:
  ThreadPool(const char* name, size_t most) : name_(name), most_(most) {}

  bool submit(std::shared_ptr<Runnable> work) override {
    std::unique_lock lock(mutex_);
    queue_.push_back(std::move(work));
    if (idle_ < queue_.size() && threads_ < most_) {
      // A busy machine starts threads slowly. Meanwhile, work that others did must not ask for more and more of them.
      if (threads_ >= 16 * compute_width())
        std::erase_if(queue_, [](const auto& waiting) { return !waiting->is_new(); });
      if (idle_ < queue_.size() && !start_thread() && threads_ == 0) {
        queue_.pop_back();
        return false;
      }
    }
    lock.unlock();
    wake_.notify_one();
    return true;
  }

 private:
  // Under the lock, so that threads_ never counts one that will not come: others would leave their work to it.
  bool start_thread() {
    try {
      std::thread([this] { serve(); }).detach();
    } catch (const std::exception&) {
      return false;
    }
    ++threads_;
    ++idle_;
    return true;
  }

  void serve() {
    pthread_setname_np(pthread_self(), name_);
    std::unique_lock lock(mutex_);
    auto has_work = [this] { return !queue_.empty(); };
    while (has_work() || wake_.wait_for(lock, std::chrono::seconds(5), has_work)) {
      --idle_;
      auto work = std::move(queue_.front());
      queue_.pop_front();
      lock.unlock();
      work->run();
      work.reset();
      lock.lock();
      ++idle_;
    }
    --idle_;
    --threads_;
  }

  const char* name_;
  const size_t most_;
  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<std::shared_ptr<Runnable>> queue_;
  size_t threads_ = 0;
  size_t idle_ = 0;  // threads that look for work, or are about to
};

class DetachedWork final : public Runnable {
 public:
  explicit DetachedWork(std::move_only_function<void()> work) : work_(std::move(work)) {}
  void run() noexcept override { work_(); }

 private:
  std::move_only_function<void()> work_;
};

}  // namespace

Pool& jobs() {
  static auto* pool = new ThreadPool("tamber-job", 512);
  return *pool;
}

Pool& compute() {
  static auto* pool = new ThreadPool("tamber-compute", compute_width());
  return *pool;
}

Pool& io() {
  static auto* pool = [] {
    // 0 and what lies below lift the limit.
    std::string_view set = environment(kMostIoThreads.name).value_or("");
    bool negative = set.size() > 1 && set[0] == '-' && set.find_first_not_of("0123456789", 1) == set.npos;
    size_t most = negative ? 0 : kMostIoThreads.value();
    return new ThreadPool("tamber-io", most ? most : SIZE_MAX);
  }();
  return *pool;
}

size_t compute_width() {
  static const size_t width = [] {
    size_t cores = std::max(1u, std::thread::hardware_concurrency());
    size_t reserved = kReservedCores.value();
    if (reserved >= cores && cores > 2)
      log_warning("tamber::runtime",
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
