/*
 * Splits [0, count) into parts that the calling thread and tasks on the compute pool claim from a
 * shared counter.
 */
#include "platform/runtime/parallel.h"

#include <algorithm>
#include <vector>

#include "platform/runtime/task.h"

namespace tamber::platform {

Result<> parallel_for(size_t count, size_t grain, const std::function<Result<>(size_t, size_t)>& body) {
  // Threads take one part after the other, so that slow ones take fewer.
  const size_t length = std::max({grain, count / (8 * compute_width()), size_t(1)});
  std::atomic<size_t> next = 0;
  auto take_parts = [&]() -> Result<> {
    for (size_t begin; (begin = next.fetch_add(length)) < count;) {
      auto result = catching([&]() -> Result<> {
        TRY(Stop::current().check());
        return body(begin, std::min(begin + length, count));
      });
      if (result) continue;
      // Moves the counter to the end, so that each later fetch_add() yields at least count and the
      // loops stop.
      next = count;
      return result;
    }
    return {};
  };
  std::vector<Task<>> helpers;
  // With count 2500 and length 1000, i takes 1000 and 2000: at most two helpers beside this
  // thread.
  for (size_t i = length; i < count && helpers.size() + 1 < compute_width(); i += length)
    helpers.emplace_back(compute(), take_parts);
  Result<> result = take_parts();
  for (auto& helper : helpers)
    if (auto other = helper.wait(); !other) result = std::move(other);
  return result;
}

}  // namespace tamber::platform
