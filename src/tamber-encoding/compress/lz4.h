// LZ4 buffers, which some writers of format 2.0 use: the decompressed size, then one block.
#pragma once

#include "platform/arrow/buffer.h"

namespace tamber {

Result<Buffer> unpack_lz4(std::span<const uint8_t> packed);

}  // namespace tamber
