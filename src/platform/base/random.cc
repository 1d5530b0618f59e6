#include "platform/base/random.h"

#include <sys/random.h>

#include <cstring>

namespace tamber::platform {
namespace {

void system_random(void* out, size_t size) {
  auto* at = static_cast<uint8_t*>(out);
  while (size > 0) {
    ssize_t got = getrandom(at, size, 0);
    if (got <= 0) continue;  // interrupted by a signal; there are no other failures
    at += got;
    size -= static_cast<size_t>(got);
  }
}

}  // namespace

std::mt19937_64& thread_random() {
  thread_local std::mt19937_64 generator = [] {
    uint32_t seed[8];
    system_random(seed, sizeof seed);
    std::seed_seq sequence(std::begin(seed), std::end(seed));
    return std::mt19937_64(sequence);
  }();
  return generator;
}

uint64_t random_below(uint64_t bound) {
  if (bound < 2) return 0;
  return std::uniform_int_distribution<uint64_t>(0, bound - 1)(thread_random());
}

Uuid make_uuid() {
  // Directly from the system, because other processes must never get the same one: UUIDs are file names.
  Uuid uuid;
  system_random(uuid.data(), uuid.size());
  uuid[6] = static_cast<uint8_t>((uuid[6] & 0x0F) | 0x40);
  uuid[8] = static_cast<uint8_t>((uuid[8] & 0x3F) | 0x80);
  return uuid;
}

std::string to_text(const Uuid& uuid) {
  constexpr char digits[] = "0123456789abcdef";
  std::string text;
  text.reserve(36);
  for (size_t i = 0; i < uuid.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    text += digits[uuid[i] >> 4];
    text += digits[uuid[i] & 15];
  }
  return text;
}

}  // namespace tamber::platform
