/*
 * Writes small /proc and cgroup trees below a temporary root and checks what the limit readers
 * make of them, so the results don't depend on the machine that runs the tests. The tests are
 * tables of cases: read_from turns a case's files into a tree, hands its root to the reader and
 * removes the tree before the result is compared.
 */
#include "platform/base/machine.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "platform/base/random.h"

namespace tamber::platform {
namespace {

constexpr size_t kMiB = 1 << 20;

// Files below a root directory of their own: path and text.
using Files = std::vector<std::pair<std::string, std::string>>;

template <class Read>
size_t read_from(const Files& files, Read read) {
  // A new UUID for every call keeps a file of one case from being found by the next.
  std::string root = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
  for (const auto& [path, text] : files) {
    std::filesystem::create_directories(std::filesystem::path(root + "/" + path).parent_path());
    std::ofstream(root + "/" + path) << text;
  }
  size_t result = read(root);
  std::filesystem::remove_all(root);
  return result;
}

TEST(Machine, MemoryIsTheLeastOfMachineAndGroups) {
  struct Case {
    const char* what;
    const char* groups;
    const char* file;  // with a limit of 512 MiB
    size_t expected;
  };
  // The machine has 2097152 kB, which is 2048 MiB, so the expected value tells whether the limit
  // of 512 MiB was found. The neighbour's folder begins with the same letters as "app", so
  // matching by prefix would fail here.
  for (const Case& each : {
           Case{"no groups", "", "other", 2048 * kMiB},
           {"version 2, a group above", "0::/app/worker\n", "sys/fs/cgroup/app/memory.max", 512 * kMiB},
           {"version 2, within a container", "0::/\n", "sys/fs/cgroup/memory.max", 512 * kMiB},
           {"version 1", "5:cpu:/x\n4:memory:/x\n0::/\n", "sys/fs/cgroup/memory/x/memory.limit_in_bytes", 512 * kMiB},
           {"version 1, within a container", "4:cpu,memory:/docker/1f\n", "sys/fs/cgroup/memory/memory.limit_in_bytes",
            512 * kMiB},
           {"a neighbour's group", "0::/app\n", "sys/fs/cgroup/application/memory.max", 2048 * kMiB},
       })
    EXPECT_EQ(read_from({{"proc/meminfo", "MemTotal:        2097152 kB\nMemFree:          100 kB\n"},
                         {"proc/self/cgroup", each.groups},
                         {"sys/fs/cgroup/app/worker/memory.max", "max\n"},
                         {each.file, "536870912\n"}},
                        read_memory_limit),
              each.expected)
        << each.what;
}

TEST(Machine, QuotasOfCpusAreRoundedUp) {
  struct Case {
    const char* what;
    Files files;
    size_t expected;
  };
  // The version 1 files lie in the controller's top folder and not in /x, so the reader has to
  // walk up from the group to find them.
  const std::string v2 = "sys/fs/cgroup/app/cpu.max", quota = "sys/fs/cgroup/cpu/cpu.cfs_quota_us",
                    period = "sys/fs/cgroup/cpu/cpu.cfs_period_us";
  for (const Case& each : {
           Case{"no groups", {}, SIZE_MAX},
           {"no limit", {{"proc/self/cgroup", "0::/app\n"}, {v2, "max 100000\n"}}, SIZE_MAX},
           {"one and a half", {{"proc/self/cgroup", "0::/app\n"}, {v2, "150000 100000\n"}}, 2},
           {"a tenth", {{"proc/self/cgroup", "0::/app\n"}, {v2, "10000 100000\n"}}, 1},
           {"version 1", {{"proc/self/cgroup", "3:cpu,cpuacct:/x\n"}, {quota, "400000"}, {period, "100000"}}, 4},
           {"version 1, no limit", {{"proc/self/cgroup", "3:cpu:/x\n"}, {quota, "-1"}, {period, "100000"}}, SIZE_MAX},
       })
    EXPECT_EQ(read_from(each.files, read_cpu_limit), each.expected) << each.what;
}

}  // namespace
}  // namespace tamber::platform
