// Random numbers and version-4 UUIDs. Generators are seeded from the operating system, one a thread.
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

// 16 random bytes as a version-4 UUID, and its 36 lower-case characters.
using Uuid = std::array<uint8_t, 16>;
Uuid make_uuid();
std::string to_text(const Uuid& uuid);
inline std::string make_uuid_text() { return to_text(make_uuid()); }

}  // namespace tamber::platform
