// Random numbers, and random UUIDs (version 4). Each thread has a generator, seeded by the operating system.
#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <string>

namespace tamber::platform {

// The calling thread's generator.
std::mt19937_64& thread_random();

// Uniform in [0, bound); 0 for a bound of 0.
uint64_t random_below(uint64_t bound);

using Uuid = std::array<uint8_t, 16>;
Uuid make_uuid();
std::string to_text(const Uuid& uuid);  // 36 characters, in lower case
inline std::string make_uuid_text() { return to_text(make_uuid()); }

}  // namespace tamber::platform
