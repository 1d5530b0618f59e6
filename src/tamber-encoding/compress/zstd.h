// zstd streams of any number of frames, as pages hold them.
#pragma once

#include "platform/arrow/buffer.h"

namespace tamber {

// Appends what was packed, at most so many bytes: a damaged frame may promise any number of them.
Result<> unpack_zstd(std::span<const uint8_t> packed, uint64_t most, MutableBuffer& to);

}  // namespace tamber
