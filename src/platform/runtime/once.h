// A value made by whoever needs it first.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

#include "platform/base/error.h"

namespace tamber::platform {

// Loaded at most once at a time and kept once it is there. The lock is never held while loading; those who come
// meanwhile wait. A failure is reported to the caller whose load failed, and the next one tries again.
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

  // The value if it is there already.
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
