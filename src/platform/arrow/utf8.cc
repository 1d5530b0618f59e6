/*
 * Validates UTF-8 in one pass, skipping ASCII eight bytes at a time and checking other characters
 * singly.
 */
#include "platform/arrow/utf8.h"

#include <cstdint>
#include <cstring>

namespace tamber::platform {

bool is_utf8(std::string_view bytes) {
  auto* at = reinterpret_cast<const uint8_t*>(bytes.data());
  auto* end = at + bytes.size();
  while (at < end) {
    uint64_t eight;
    while (end - at >= 8 && (std::memcpy(&eight, at, 8), (eight & 0x8080808080808080) == 0)) at += 8;
    if (at == end) return true;
    uint8_t lead = *at;
    if (lead < 0x80) {
      ++at;
      continue;
    }
    int length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    // Stray continuation bytes fall below 0xC2, as do 0xC0 and 0xC1, which could only begin
    // overlong forms. The length check keeps the reads below within the text.
    if (lead < 0xC2 || lead > 0xF4 || end - at < length) return false;
    for (int i = 1; i < length; ++i)
      if ((at[i] & 0xC0) != 0x80) return false;
    uint8_t second = at[1];
    if ((lead == 0xE0 && second < 0xA0) || (lead == 0xED && second > 0x9F) || (lead == 0xF0 && second < 0x90) ||
        (lead == 0xF4 && second > 0x8F))
      return false;
    at += length;
  }
  return true;
}

}  // namespace tamber::platform
