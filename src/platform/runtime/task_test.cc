/*
 * Tests tasks and what is built around them: prefetching, parallel loops, the pools and work
 * queues. Many cases arrange a race on purpose, with short sleeps or atomic flags that show how
 * far another thread has come, and then check the result after a join. Long pauses stand for work
 * that must be cancelled. The fork and environment cases use separate processes, because pools and
 * the compute width are global state.
 */
#include "platform/runtime/task.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <numeric>
#include <stdexcept>
#include <thread>

#include "platform/base/machine.h"
#include "platform/base/testing.h"
#include "platform/runtime/parallel.h"
#include "platform/runtime/work_queue.h"

// g++ comes without the header that declares this.
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*malloc_hook)(const volatile void*, size_t),
                                                         void (*free_hook)(const volatile void*));

namespace tamber::platform {
namespace {

using namespace std::chrono_literals;

// Tasks that wait for tasks of the same pool, many times deeper than the pool has threads.
Result<int> countdown(int depth) {
  if (depth == 0) return 0;
  // Each level occupies its thread until the level below is done. If that one hasn't started,
  // wait() runs it on this same thread, so progress needs no free thread.
  Task<int> below(jobs(), [=] { return countdown(depth - 1); });
  return TRY(below.wait()) + 1;
}

TEST(Task, NestedWaitsNeverDeadlock) {
  std::vector<Task<int>> tasks;
  // Each chain has 21 tasks, counting the outer one, so 64 chains make 1344, more than the 512
  // threads that jobs() may have.
  for (int i = 0; i < 64; ++i) tasks.emplace_back(jobs(), [] { return countdown(20); });
  for (auto& task : tasks) EXPECT_EQ(task.wait(), 20);
}

TEST(Task, WhatIsThrownBecomesTheError) {
  Task<int> task(compute(), []() -> Result<int> { throw std::runtime_error("boom"); });
  auto result = task.wait();
  ASSERT_FALSE(result);
  EXPECT_TRUE(result.error().is(kException));
  EXPECT_EQ(result.error().message(), "boom");
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// One counter per thread, so that allocations on other threads don't disturb the count.
thread_local int allocations = 0;

TEST(Task, ToTellThatMemoryIsMissingTakesNone) {
  __sanitizer_install_malloc_and_free_hooks([](const volatile void*, size_t) { ++allocations; },
                                            [](const volatile void*) {});
  allocations = 0;
  auto result = catching([]() -> Result<> { throw std::bad_alloc(); });
  EXPECT_EQ(allocations, 1);  // what is thrown
  EXPECT_TRUE(!result && result.error().is(kOutOfMemory));
}
#endif

TEST(Task, DroppingJoinsWhatRuns) {
  // Even rounds drop the task at once, perhaps before it starts. Odd rounds wait 50 us first, so
  // that the drop is likely to hit the 100 us sleep.
  for (int i = 0; i < 200; ++i) {
    auto alive = std::make_unique<std::atomic<bool>>(true);
    std::atomic<bool> touched_after_end = false;
    {
      Task<> task(jobs(), [&]() -> Result<> {
        std::this_thread::sleep_for(100us);
        // Becomes true if the work still runs after the block below, where alive is set to false.
        // The destructor of the task must prevent that by joining.
        touched_after_end = !*alive;
        return {};
      });
      if (i % 2) std::this_thread::sleep_for(50us);
    }
    *alive = false;
    ASSERT_FALSE(touched_after_end);
  }
}

// What waits deep inside a task learns that its owner has gone, and of the deadline of whoever began it.
TEST(Task, DroppingAsksTheWorkAndWhatItBeganToStop) {
  std::atomic<bool> waiting = false;
  std::optional<Error> inner, outer;
  auto begun = std::chrono::steady_clock::now();
  {
    Task<> task(jobs(), [&]() -> Result<> {
      Task<> below(jobs(), [&]() -> Result<> {
        waiting = true;
        auto paused = pause(1h);
        if (!paused) inner = paused.error();
        return paused;
      });
      while (!waiting) std::this_thread::yield();
      // The inner work has started on another thread by now, so wait() joins it instead of running
      // it here. The stop request must therefore travel from the outer task to the inner one.
      auto ended = below.wait();
      if (!ended) outer = ended.error();
      return {};
    });
    while (!waiting) std::this_thread::yield();
  }
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 10s);
  EXPECT_TRUE(inner && inner->is(kCancelled) && outer && outer->is(kCancelled));

  CancellationScope limit(Stop::within(20ms));
  // The task copies the current Stop when it is constructed, so the 20 ms deadline also holds on
  // the pool's thread.
  EXPECT_TRUE(Task<>(jobs(), [] { return pause(1h); }).wait().error().is(kTimedOut));
  // An empty Stop replaces the limit, whose deadline has passed by now. Without it, even
  // pause(1ms) would fail.
  CancellationScope none({});
  EXPECT_TRUE(pause(1ms));
}

// What a finished task began goes on, whoever owned the task.
TEST(Task, FinishedWorkStopsNothing) {
  std::optional<Task<>> begun;
  std::atomic<bool> finished = false;
  {
    // What the work captured is destroyed just before the task is done.
    std::shared_ptr<void> end(nullptr, [&](void*) { finished = true; });
    // The work owns `end`, whose deleter runs even for a null pointer. So finished turns true when
    // finish() clears the work, just before the phase becomes kDone.
    Task<> first(jobs(), [&begun, end = std::move(end)]() -> Result<> {
      begun.emplace(jobs(), [] { return pause(50ms); });
      return {};
    });
    while (!finished) std::this_thread::sleep_for(1ms);
    // Leaves time for that last step. Dropping a task that is still kRunning would request a stop,
    // which the task in begun would follow.
    std::this_thread::sleep_for(10ms);
  }
  ASSERT_TRUE(begun);
  EXPECT_TRUE(begun->wait());
}

TEST(LookAhead, KeepsOrderAndWidthAndStopsAtAnError) {
  std::atomic<int> begun = 0;
  int made = 0;
  LookAhead<int> results(4, [&]() -> Result<std::optional<Task<int>>> {
    int index = made++;
    return Task<int>(jobs(), [&, index]() -> Result<int> {
      ++begun;
      if (index == 30) return fail(kInternal, "thirty");
      return index;
    });
  });
  for (int i = 0; i < 30; ++i) {
    auto result = results.next();
    ASSERT_TRUE(result && *result);
    EXPECT_EQ(**result, i);
    // For result i, next() has begun tasks up to index i + 3, which is i + 4 tasks. The bound
    // leaves room for one more.
    EXPECT_LE(begun, i + 5);
  }
  EXPECT_FALSE(results.next());
  // The error has cleared the queue, so the sequence now reports its end, not the error again.
  auto after = results.next();
  EXPECT_TRUE(after && !*after);
}

TEST(LookAhead, TasksMayReferToWhatBeginsThem) {
  LookAhead<int> results(4, [numbers = std::vector{1, 2, 3}, next = 0]() mutable -> Result<std::optional<Task<int>>> {
    if (next == 3) return std::nullopt;
    // The reference points into the vector that the lambda owns, so the lambda must outlive the
    // task. The pause makes the work read it after the lambda has returned.
    return Task<int>(jobs(), [&number = numbers[next++]]() -> Result<int> {
      TRY(pause(std::chrono::milliseconds(20)));
      return number;
    });
  });
  int sum = 0;
  while (auto number = results.next().value()) sum += *number;
  EXPECT_EQ(sum, 6);
}

TEST(ParallelFor, VisitsEachPartOnceAndReportsAFailure) {
  std::vector<int> seen(100'000);
  auto nested = [&](size_t begin, size_t end) {
    return parallel_for(end - begin, 16, [&](size_t from, size_t to) -> Result<> {
      // The inner loop counts from 0, hence the offset. Parts don't overlap, so the increments
      // need no lock.
      for (size_t i = begin + from; i < begin + to; ++i) ++seen[i];
      return {};
    });
  };
  EXPECT_TRUE(parallel_for(seen.size(), 1000, nested));
  EXPECT_EQ(std::accumulate(seen.begin(), seen.end(), 0), 100'000);
  // Together with the sum this proves one visit each: 100,000 items that add up to 100,000 with
  // none above 1.
  EXPECT_EQ(*std::ranges::max_element(seen), 1);
  EXPECT_FALSE(parallel_for(1000, 1, [](size_t begin, size_t end) -> Result<> {
    // Exactly one part contains 500, however the range is divided, so there is a single failure to
    // report.
    if (begin <= 500 && 500 < end) return fail(kInternal, "half");
    return {};
  }));
}

#ifndef __SANITIZE_THREAD__  // it ends forked processes that start threads
// Whether all pools work, here and in a forked process, which may fork another one.
bool pools_work(int forks) {
  std::atomic<int> done = 0;
  for (Pool* pool : {&jobs(), &compute(), &io()})
    if (!start_detached(*pool, [&] { ++done; })) return false;
  while (done < 3) std::this_thread::sleep_for(1ms);
  if (forks == 0) return true;
  std::this_thread::sleep_for(50ms);  // now the threads sleep
  pid_t child = fork();
  if (child == 0) {
    ::alarm(20);
    // Ends the child without exit handlers, and without returning into its copy of the test
    // runner.
    _exit(pools_work(forks - 1) ? 0 : 1);
  }
  int status = -1;
  // A status of 0 means a normal exit with code 0. A child that the alarm killed has another
  // status.
  return ::waitpid(child, &status, 0) == child && status == 0;
}

TEST(Pool, WorksInForkedProcesses) { EXPECT_TRUE(pools_work(2)); }
#endif

// Each case in a process of its own, since the first call decides.
TEST(ComputeWidth, FollowsTheEnvironment) {
  // compute_width() keeps its first answer in a static. This style runs the test program anew for
  // each case instead of just forking it.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  size_t cores = machine_cpus();
  struct Case {
    std::optional<std::string> threads, reserved;
    // With 8 cores and 1 reserved this is 7; with 100000 reserved it is 1.
    size_t width;
  } cases[] = {{"+3", "1", 3},
               {{}, "1", std::max<size_t>(cores - 1, 1)},
               {{}, "100000", 1},
               {"0", {}, cores},
               {"2147483647", {}, cores},
               {"18446744073709551615", {}, cores}};
  for (const auto& [threads, reserved, width] : cases) {
    auto run = [&] {
      ScopedEnvironment first("TAMBER_CPU_THREADS", threads), second("TAMBER_IO_CORE_RESERVATION", reserved);
      bool works = Task<int>(compute(), [] { return 1; }).wait() == 1;
      std::_Exit(works && compute_width() == width ? 0 : 1);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "") << threads.value_or("") << " " << reserved.value_or("");
  }
}

TEST(WorkQueue, RunsInOrderAndNoMoreThanItsWidthAtOnce) {
  std::vector<int> order;
  std::atomic<int> done = 0, now = 0, most = 0;
  {
    WorkQueue one(jobs(), 1), three(jobs(), 3);
    for (int i = 0; i < 500; ++i) {
      ASSERT_TRUE(one.submit([&, i] {
        // Needs no lock as long as the queue of width 1 never overlaps two pieces of work.
        order.push_back(i);
        // Counted last, so that order is complete once done reaches 1000, 500 from each queue.
        ++done;
      }));
      ASSERT_TRUE(three.submit([&] {
        int running = ++now;
        // Raises most to running. A failed exchange reloads seen, and the loop ends once another
        // thread has stored at least as much.
        for (int seen = most; seen < running && !most.compare_exchange_weak(seen, running);) {
        }
        std::this_thread::yield();
        --now;
        ++done;
      }));
    }
  }
  while (done < 1000) std::this_thread::sleep_for(1ms);
  EXPECT_TRUE(std::ranges::is_sorted(order));
  EXPECT_EQ(order.size(), 500u);
  EXPECT_LE(most, 3);
}

}  // namespace
}  // namespace tamber::platform
