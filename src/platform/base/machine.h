// The memory and the CPUs that this process may use: those of the machine, or of its container if that has less.
#pragma once

#include <cstddef>
#include <string>

namespace tamber::platform {

size_t machine_memory();
// CPU affinity counts, and so does a CPU quota: one and a half CPUs are two.
size_t machine_cpus();

// The limits that /proc and /sys below `root` tell, in cgroup v1 or v2. SIZE_MAX: no limit.
size_t read_memory_limit(const std::string& root);
size_t read_cpu_limit(const std::string& root);

// Simulates a machine with this much memory (0: the real one), and returns the old value. Only for tests (testing.h).
size_t exchange_machine_memory(size_t bytes);

}  // namespace tamber::platform
