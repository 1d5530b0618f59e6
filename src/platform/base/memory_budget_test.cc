#include "platform/base/memory_budget.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "platform/base/random.h"
#include "platform/base/testing.h"

namespace tamber::platform {
namespace {

TEST(MachineMemory, IsTheLeastOfMachineAndGroups) {
  constexpr size_t kMiB = 1 << 20;
  struct Case {
    const char* what;
    const char* groups;
    const char* file;  // with a limit of 512 MiB
    size_t expected;
  };
  for (const Case& each : {
           Case{"no groups", "", "other", 2048 * kMiB},
           {"version 2, a group above", "0::/app/worker\n", "sys/fs/cgroup/app/memory.max", 512 * kMiB},
           {"version 2, within a container", "0::/\n", "sys/fs/cgroup/memory.max", 512 * kMiB},
           {"version 1", "5:cpu:/x\n4:memory:/x\n0::/\n", "sys/fs/cgroup/memory/x/memory.limit_in_bytes", 512 * kMiB},
           {"version 1, within a container", "4:cpu,memory:/docker/1f\n", "sys/fs/cgroup/memory/memory.limit_in_bytes",
            512 * kMiB},
           {"a neighbour's group", "0::/app\n", "sys/fs/cgroup/application/memory.max", 2048 * kMiB},
       }) {
    std::string root = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
    auto write = [&](const std::string& file, std::string_view text) {
      std::filesystem::create_directories(std::filesystem::path(root + "/" + file).parent_path());
      std::ofstream(root + "/" + file) << text;
    };
    write("proc/meminfo", "MemTotal:        2097152 kB\nMemFree:          100 kB\n");
    write("proc/self/cgroup", each.groups);
    write("sys/fs/cgroup/app/worker/memory.max", "max\n");
    write(each.file, "536870912\n");
    EXPECT_EQ(read_machine_memory(root), each.expected) << each.what;
    std::filesystem::remove_all(root);
  }
}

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
        for (size_t round = 0; round < 20000; ++round)
          if (size_t bytes = 50 + i * 30 + round % 100; (i % 2 ? first : second).reserve(bytes))
            (i % 2 ? first : second).release(bytes);
      });
  }
  EXPECT_EQ(shared.used() + first.used() + second.used(), 0);
}

}  // namespace
}  // namespace tamber::platform
