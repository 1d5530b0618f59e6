#include "platform/base/memory_budget.h"

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <fstream>
#include <string_view>

#include "platform/base/memory_limits.h"
#include "platform/base/settings.h"

namespace tamber::platform {
namespace {

std::atomic<size_t> simulated_memory = 0;  // 0: none

// Reads a file that holds one number. "max" and unreadable files mean no limit.
size_t limit_in(const std::string& path) {
  std::ifstream file(path);
  size_t bytes = 0;
  return file >> bytes ? bytes : SIZE_MAX;
}

// The smallest limit of a cgroup and its parents, because a limit applies to all groups below it. In a container the
// path may not exist, because the container's own group is mounted as the root.
size_t limit_of_groups(const std::string& mount, std::string group, const char* file) {
  size_t least = SIZE_MAX;
  for (;; group.resize(group.rfind('/'))) {
    least = std::min(least, limit_in(mount + group + "/" + file));
    if (group.rfind('/') == group.npos) return least;
  }
}

MemoryPool& sorting_memory() {
  static auto* pool = new MemoryPool(std::max(kAllSortsLimit.bytes(), kQueryMemory.value_or(0)));
  return *pool;
}

}  // namespace

size_t read_machine_memory(const std::string& root) {
  size_t least = SIZE_MAX;
  std::ifstream machine(root + "/proc/meminfo");
  for (std::string name, line; machine >> name; std::getline(machine, line)) {
    size_t kib = 0;
    if (name == "MemTotal:" && machine >> kib) least = kib << 10;
  }
  // "4:memory:/path" in version 1, "0::/path" in version 2.
  std::ifstream groups(root + "/proc/self/cgroup");
  for (std::string line; std::getline(groups, line);) {
    size_t first = line.find(':'), second = line.find(':', first + 1);
    if (second == line.npos) continue;
    std::string controllers = "," + line.substr(first + 1, second - first - 1) + ",", path = line.substr(second + 1);
    if (controllers == ",,")
      least = std::min(least, limit_of_groups(root + "/sys/fs/cgroup", path, "memory.max"));
    else if (controllers.contains(",memory,"))
      least = std::min(least, limit_of_groups(root + "/sys/fs/cgroup/memory", path, "memory.limit_in_bytes"));
  }
  return least;
}

size_t machine_memory() {
  static const size_t real = read_machine_memory("");
  size_t simulated = simulated_memory;
  return simulated ? simulated : real;
}

size_t exchange_machine_memory(size_t bytes) { return simulated_memory.exchange(bytes); }

size_t MemoryLimit::bytes() const { return std::min(most, machine_memory() / divisor); }

bool MemoryPool::reserve(size_t bytes) {
  size_t used = used_;
  do {
    if (bytes > limit_ || used > limit_ - bytes) return false;
  } while (!used_.compare_exchange_weak(used, used + bytes));
  size_t shared = shared_ ? beyond_own(used + bytes) - beyond_own(used) : 0;
  if (shared == 0 || (shared_->used_ += shared) <= shared_->limit_) return true;
  release(bytes);
  return false;
}

void MemoryPool::release(size_t bytes) {
  size_t used = used_.fetch_sub(bytes);
  if (shared_) shared_->release(beyond_own(used) - beyond_own(used - bytes));
}

std::shared_ptr<MemoryPool> query_memory() {
  return std::make_shared<MemoryPool>(kQueryMemory.value_or(kSortLimit.bytes()), &sorting_memory());
}

std::shared_ptr<MemoryPool> index_build_memory() {
  size_t limit = std::min(kIndexBuildLimit.bytes(), kQueryMemory.value_or(SIZE_MAX));
  return std::make_shared<MemoryPool>(limit, &sorting_memory());
}

std::shared_ptr<MemoryPool> writer_memory() {
  static auto* all = new MemoryPool(kAllWritersLimit.bytes());
  return std::make_shared<MemoryPool>(kWriterLimit.bytes(), all);
}

}  // namespace tamber::platform
