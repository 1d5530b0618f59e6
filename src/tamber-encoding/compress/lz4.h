// Buffers packed by LZ4, as some writers of version 2.0 leave them: the size of what was packed, then one block.
#pragma once

#include "platform/arrow/buffer.h"

namespace tamber {

Result<Buffer> unpack_lz4(std::span<const uint8_t> packed);

}  // namespace tamber
