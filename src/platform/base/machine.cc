#include "platform/base/machine.h"

#include <sched.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <fstream>
#include <string_view>
#include <thread>

namespace tamber::platform {
namespace {

std::atomic<size_t> simulated_memory = 0;  // 0: none

// Reads a file that holds one number. "max" and unreadable files mean no limit.
size_t number_in(const std::string& path) {
  std::ifstream file(path);
  size_t number = 0;
  return file >> number ? number : SIZE_MAX;
}

// The least of what `limit_in` finds in the folders of the process's cgroup and its parents, because a limit applies to
// all groups below it. In a container the path may not exist, because the container's own group is mounted as the root.
template <class LimitIn>
size_t limit_of_groups(const std::string& root, std::string_view controller, LimitIn&& limit_in) {
  size_t least = SIZE_MAX;
  std::ifstream groups(root + "/proc/self/cgroup");
  // "4:cpu,memory:/path" in version 1, "0::/path" in version 2.
  for (std::string line; std::getline(groups, line);) {
    size_t first = line.find(':'), second = line.find(':', first + 1);
    if (second == line.npos) continue;
    std::string controllers = "," + line.substr(first + 1, second - first - 1) + ",", path = line.substr(second + 1);
    std::string mount = root + "/sys/fs/cgroup";
    if (controllers != ",,") {
      if (!controllers.contains("," + std::string(controller) + ",")) continue;
      mount += "/" + std::string(controller);
    }
    for (;; path.resize(path.rfind('/'))) {
      least = std::min(least, limit_in(mount + path + "/"));
      if (path.rfind('/') == path.npos) break;
    }
  }
  return least;
}

}  // namespace

size_t read_memory_limit(const std::string& root) {
  size_t least = limit_of_groups(root, "memory", [](const std::string& folder) {
    return std::min(number_in(folder + "memory.max"), number_in(folder + "memory.limit_in_bytes"));
  });
  std::ifstream machine(root + "/proc/meminfo");
  for (std::string name, line; machine >> name; std::getline(machine, line)) {
    size_t kib = 0;
    if (name == "MemTotal:" && machine >> kib) least = std::min(least, kib << 10);
  }
  return least;
}

size_t read_cpu_limit(const std::string& root) {
  return limit_of_groups(root, "cpu", [](const std::string& folder) {
    size_t quota = 0, period = 0;  // microseconds
    if (!(std::ifstream(folder + "cpu.max") >> quota >> period)) {
      quota = number_in(folder + "cpu.cfs_quota_us");  // -1, which is read as a huge number: no limit
      period = number_in(folder + "cpu.cfs_period_us");
    }
    return period == 0 || quota > SIZE_MAX / 2 ? SIZE_MAX : std::max<size_t>(quota / period + (quota % period > 0), 1);
  });
}

size_t machine_memory() {
  static const size_t real = read_memory_limit("");
  size_t simulated = simulated_memory;
  return simulated ? simulated : real;
}

size_t machine_cpus() {
  static const size_t count = [] {
    size_t cpus = std::max(1u, std::thread::hardware_concurrency());
    cpu_set_t usable;  // fails where there are more than 1024
    if (sched_getaffinity(0, sizeof usable, &usable) == 0) cpus = std::min<size_t>(cpus, CPU_COUNT(&usable));
    return std::min(cpus, read_cpu_limit(""));
  }();
  return count;
}

size_t exchange_machine_memory(size_t bytes) { return simulated_memory.exchange(bytes); }

}  // namespace tamber::platform
