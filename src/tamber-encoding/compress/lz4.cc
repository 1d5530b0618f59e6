/*
 * Unpacks one LZ4 block behind a signed 32-bit size, which is checked before memory is allocated
 * for it.
 */
#include "tamber-encoding/compress/lz4.h"

#include <lz4.h>

#include "tamber-encoding/damaged.h"

namespace tamber {

Result<Buffer> unpack_lz4(std::span<const uint8_t> packed) {
  auto failed = [](std::string why) { return damaged("LZ4 decompression error: " + std::move(why)); };
  int32_t size;
  if (packed.size() < sizeof size) return failed("Source buffer must at least contain size prefix.");
  std::memcpy(&size, packed.data(), sizeof size);
  packed = packed.subspan(sizeof size);
  if (size < 0) return failed("Parsed size prefix in buffer must not be negative.");
  // The compression ratio of LZ4 is at most 255.
  if (size > LZ4_MAX_INPUT_SIZE || static_cast<uint64_t>(size) > 255 * packed.size())
    return failed("Given size parameter is too big");
  // After the checks above, 10 packed bytes can ask for 2,550 bytes at most.
  MutableBuffer bytes(size);
  // LZ4 takes the length as an int. Like its own negative error codes, -1 cannot equal `size`, so
  // both fail below.
  int got = packed.size() > INT32_MAX
                ? -1
                : LZ4_decompress_safe(reinterpret_cast<const char*>(packed.data()),
                                      reinterpret_cast<char*>(bytes.data()), static_cast<int>(packed.size()), size);
  if (got != size) return failed("Decompression failed. Input invalid or too long?");
  return std::move(bytes).freeze();
}

}  // namespace tamber
