/*
 * Checks the arithmetic of limits and pools, first step by step and then with threads that compete
 * for the same counters. The pools get explicit limits, so the machine's memory doesn't matter to
 * them. Where threads run, the std::jthread destructors join them at the end of the block, before
 * the counters are read.
 */
#include "platform/base/memory_budget.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "platform/base/memory_limits.h"
#include "platform/base/testing.h"

namespace tamber::platform {
namespace {

TEST(MemoryLimit, IsAShareOfSmallMachines) {
  constexpr MemoryLimit limit{1000, 8};
  for (auto [machine, expected] : {std::pair<size_t, size_t>{80000, 1000}, {4000, 500}}) {
    ScopedMachineMemory memory(machine);
    EXPECT_EQ(limit.bytes(), expected);
  }
}

// Also while many threads reserve and release, nothing of the shared pool gets lost.
TEST(MemoryPool, AlwaysHasALittleOfItsOwn) {
  MemoryPool shared(1000), first(800, &shared), second(800, &shared);
  EXPECT_TRUE(first.reserve(800));
  // The first pool holds 700 of the shared 1000, and this would need another 400.
  EXPECT_FALSE(second.reserve(500));
  EXPECT_TRUE(second.reserve(100)) << "its own eighth";
  EXPECT_TRUE(second.reserve(300));
  EXPECT_FALSE(second.reserve(1));
  first.release(800);
  EXPECT_TRUE(second.reserve(400));
  second.release(800);
  EXPECT_EQ(shared.used(), 0);
  {
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < 8; ++i)
      threads.emplace_back([&, i] {
        // Sizes run from 50 to 359, on both sides of the 100 bytes that a pool has to itself.
        for (size_t round = 0; round < 20000; ++round)
          if (size_t bytes = 50 + i * 30 + round % 100; (i % 2 ? first : second).reserve(bytes))
            (i % 2 ? first : second).release(bytes);
      });
  }
  EXPECT_EQ(shared.used() + first.used() + second.used(), 0);
}

// The limits are above what the threads use at once, so a refusal could only come from the shared
// counter dipping below zero for a moment.
TEST(MemoryPool, RefusesNothingThatIsThere) {
  MemoryPool shared(1'000'000'000), busy(1'000'000, &shared), other(1'000'000, &shared);
  std::atomic<size_t> refused = 0;
  auto use = [&](MemoryPool& pool, size_t bytes) {
    for (size_t round = 0; round < 1'000'000; ++round) pool.reserve(bytes) ? pool.release(bytes) : void(++refused);
  };
  {
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < 3; ++i) threads.emplace_back(use, std::ref(busy), 200'000);
    threads.emplace_back(use, std::ref(other), 130'000);  // little more than what is its own
  }
  EXPECT_EQ(refused, 0);
}

}  // namespace
}  // namespace tamber::platform
