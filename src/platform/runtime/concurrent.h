// Runs many I/O operations concurrently.
#pragma once

#include <deque>

#include "platform/runtime/task.h"

namespace tamber::platform {

// Calls load(0) … load(count - 1) as jobs, at most `width` at a time. They may block. Returns the results in order or
// the first error in that order.
template <class Load>
auto load_all(size_t count, size_t width, const Load& load)
    -> Result<std::vector<typename std::invoke_result_t<const Load&, size_t>::value_type>> {
  using T = typename std::invoke_result_t<const Load&, size_t>::value_type;
  std::vector<T> results;
  results.reserve(count);
  if (count == 1) {
    results.push_back(TRY(load(0)));
    return results;
  }
  size_t next = 0;
  LookAhead<T> ahead(width, [&]() -> Result<std::optional<Task<T>>> {
    if (next == count) return std::nullopt;
    return Task<T>(jobs(), [&load, i = next++] { return load(i); });
  });
  while (auto result = TRY(ahead.next())) results.push_back(std::move(*result));
  return results;
}

// The same if most results are cached: find(i) returns a result or nullopt, and load(i) is called only for what is
// missing.
template <class Find, class Load>
auto load_missing(size_t count, size_t width, const Find& find, const Load& load)
    -> Result<std::vector<typename std::invoke_result_t<const Load&, size_t>::value_type>> {
  std::vector<typename std::invoke_result_t<const Load&, size_t>::value_type> results(count);
  std::vector<size_t> missing;
  for (size_t i = 0; i < count; ++i) {
    if (auto found = find(i))
      results[i] = *std::move(found);
    else
      missing.push_back(i);
  }
  auto loaded = TRY(load_all(missing.size(), width, [&](size_t i) { return load(missing[i]); }));
  for (size_t i = 0; i < missing.size(); ++i) results[missing[i]] = std::move(loaded[i]);
  return results;
}

struct Nothing {
  Result<> operator()() const { return {}; }
};

// Bounds a queue of running tasks: waits for the oldest ones until at most `leave` remain, and passes their results to
// `use`, in order. Call it after each push_back(), and at the end with 0.
template <class T, class Use = Nothing>
Result<> settle(std::deque<Task<T>>& tasks, size_t leave, const Use& use = {}) {
  while (tasks.size() > leave) {
    Task<T> task = std::move(tasks.front());
    tasks.pop_front();
    Result<T> result = task.wait();
    if (!result) return std::unexpected(std::move(result).error());
    if constexpr (std::is_void_v<T>)
      TRY(use());
    else
      TRY(use(*std::move(result)));
  }
  return {};
}

}  // namespace tamber::platform
