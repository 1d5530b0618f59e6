// Cache for credentials and tokens that expire.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/runtime/stop.h"

namespace tamber::platform {

// Calls `source` only if no value is cached, or if it expires within `offset`. While one thread does that, others wait
// until they are cancelled. Errors are not cached.
template <class T>
std::function<Result<T>()> cached_until_expiry(std::function<Result<T>()> source, std::chrono::nanoseconds offset) {
  struct Known {
    std::timed_mutex mutex;
    std::optional<T> value;
  };
  return [source = std::move(source), offset, known = std::make_shared<Known>()]() -> Result<T> {
    std::unique_lock lock(known->mutex, std::defer_lock);
    while (!lock.try_lock_for(std::chrono::milliseconds(50))) TRY(Stop::current().check());
    auto& value = known->value;
    if (!value || (value->expires && *value->expires - offset < std::chrono::system_clock::now()))
      value = TRY(source());
    return *value;
  };
}

}  // namespace tamber::platform
