/*
 * Decompresses zstd frames as a stream, growing the output block by block and comparing its size
 * with the limit after each step.
 */
#include "tamber-encoding/compress/zstd.h"

#include <fmt/format.h>
#include <zstd.h>

#include "tamber-encoding/damaged.h"

namespace tamber {

Result<> unpack_zstd(std::span<const uint8_t> packed, uint64_t most, MutableBuffer& to) {
  std::unique_ptr<ZSTD_DStream, decltype(&ZSTD_freeDStream)> stream(ZSTD_createDStream(), ZSTD_freeDStream);
  if (!stream) return fail(kOutOfMemory, "zstd");
  // zstd returns 0 when a frame is complete, so the loop goes on after the last input byte while
  // output is still held back.
  size_t begin = to.size(), state = 0;
  ZSTD_inBuffer in{packed.data(), packed.size(), 0};
  // Frames don't always record their decompressed size.
  while (in.pos < in.size || state > 0) {
    size_t at = to.size(), before = in.pos;
    to.resize(at + ZSTD_DStreamOutSize());
    ZSTD_outBuffer out{to.data() + at, ZSTD_DStreamOutSize(), 0};
    state = ZSTD_decompressStream(stream.get(), &out, &in);
    if (ZSTD_isError(state)) return damaged(fmt::format("zstd: {}", ZSTD_getErrorName(state)));
    // Cuts off the room that was not filled.
    to.resize(at + out.pos);
    if (out.pos == 0 && in.pos == before) return damaged("zstd: incomplete frame");
    // Tested at each step, so the excess is at most one block.
    if (to.size() - begin > most) return damaged("zstd: more bytes than the values have");
  }
  return {};
}

}  // namespace tamber
