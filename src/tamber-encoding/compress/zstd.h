// zstd decompression for pages.
#pragma once

#include "platform/arrow/buffer.h"

namespace tamber {

// Decompresses any number of frames, and appends the result to `to`. Fails if it exceeds `most` bytes: damaged frames
// may claim any size.
Result<> unpack_zstd(std::span<const uint8_t> packed, uint64_t most, MutableBuffer& to);

}  // namespace tamber
