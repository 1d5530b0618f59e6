// Lazy initialization that may fail and be retried.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

#include "platform/base/error.h"

namespace tamber::platform {

// A value that the first caller of get() loads, while other callers wait. If that fails, it gets the error, and the
// next caller tries again. Thread-safe; no lock is held while loading.
template <class T>
class Once {
 public:
  template <class Load>
  Result<std::shared_ptr<const T>> get(Load&& load) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !loading_; });
    if (value_) return value_;
    loading_ = true;
    lock.unlock();
    Result<T> loaded = catching(load);
    lock.lock();
    loading_ = false;
    changed_.notify_all();
    if (!loaded) return std::unexpected(std::move(loaded).error());
    return value_ = std::make_shared<const T>(*std::move(loaded));
  }

  // The value, or null if it isn't loaded yet.
  std::shared_ptr<const T> peek() const {
    std::lock_guard lock(mutex_);
    return value_;
  }

 private:
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  bool loading_ = false;
  std::shared_ptr<const T> value_;
};

}  // namespace tamber::platform
