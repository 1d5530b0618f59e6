#include "platform/runtime/parallel.h"

#include <oneapi/tbb/parallel_for.h>

#include <algorithm>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/runtime/task.h"

namespace tamber::platform {

Result<> parallel_for(size_t count, size_t grain, const std::function<Result<>(size_t, size_t)>& body) {
  if (count == 0) return {};
  if (count <= grain) return catching([&] { return body(0, count); });
#ifdef __SANITIZE_THREAD__
  // ThreadSanitizer cannot see into oneTBB and takes each of its hand-overs for a race. Tasks it understands.
  const size_t length = std::max(grain, count / 16 + 1);
  std::vector<Task<>> parts;
  for (size_t begin = 0; begin < count; begin += length)
    parts.emplace_back(compute(), [&body, begin, end = std::min(begin + length, count)] { return body(begin, end); });
  for (auto& part : parts) TRY(part.wait());
  return {};
#else
  std::mutex mutex;
  std::optional<Error> failure;
  oneapi::tbb::task_group_context context;
  compute();  // has set how many threads the library may have
  TRY(catching([&]() -> Result<> {
    oneapi::tbb::parallel_for(
        oneapi::tbb::blocked_range<size_t>(0, count, grain ? grain : 1),
        [&](const oneapi::tbb::blocked_range<size_t>& part) {
          auto result = catching([&] { return body(part.begin(), part.end()); });
          if (result) return;
          std::lock_guard lock(mutex);
          if (!failure) failure = std::move(result).error();
          context.cancel_group_execution();
        },
        context);
    return {};
  }));
  if (failure) return std::unexpected(*std::move(failure));
  return {};
#endif
}

}  // namespace tamber::platform
