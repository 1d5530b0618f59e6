// Hash functions for hash tables in memory. They depend on a secret that each process draws anew, so nobody can choose
// values that all collide. Don't store hashes, and don't let results depend on the order of a hash table.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace tamber::platform {

// A small value: loops over many rows keep it in registers. All hashers of a process are equal.
class Hasher {
 public:
  Hasher();

  // Hashes a text. Not noexcept, because only then standard containers store the hash of each key.
  size_t operator()(std::string_view text) const {
    const char* at = text.data();
    size_t size = text.size();
    uint64_t hash = first_;
    for (; size > 16; at += 16, size -= 16) hash = fold(load<uint64_t>(at) ^ second_, load<uint64_t>(at + 8) ^ hash);
    // The last bytes as two words, which may overlap.
    uint64_t begin = 0, end = 0;
    if (size >= 8) {
      begin = load<uint64_t>(at), end = load<uint64_t>(at + size - 8);
    } else if (size >= 4) {
      begin = load<uint32_t>(at), end = load<uint32_t>(at + size - 4);
    } else if (size > 0) {
      begin = load<uint8_t>(at) | load<uint8_t>(at + size / 2) << 8, end = load<uint8_t>(at + size - 1);
    }
    return fold(fold(begin ^ second_, end ^ hash), second_ ^ text.size());
  }

  // Fibonacci hashing of a number: the upper bits are the hash. Consecutive numbers rarely collide.
  uint64_t spread(uint64_t number) const { return number * factor_; }

  // The hash of a key with several parts, each of them a number or a hash.
  uint64_t combine(uint64_t parts, uint64_t next) const { return fold(parts ^ first_, second_) ^ next; }

 private:
  template <class T>
  static T load(const char* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
  }
  // The lower half of a product depends on the lower bits of its factors, the upper half on the upper ones.
  static uint64_t fold(uint64_t a, uint64_t b) {
    auto product = static_cast<unsigned __int128>(a) * b;
    return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
  }

  uint64_t first_, second_, factor_;
};

}  // namespace tamber::platform
