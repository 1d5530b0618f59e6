// Packs and unpacks cached chunks on one core. Byte counts are those of the unpacked numbers.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "bitpack/bitpack.h"

namespace tamber {
namespace {

// Both buffers of a benchmark hold this many chunks, so one round walks through memory instead of
// repeating a single chunk.
constexpr size_t kChunks = 16;

void BM_Unpack(benchmark::State& state) {
  size_t bits = state.range(0), width = state.range(1), chunk = kPackedValues * bits / 8;
  std::vector<uint8_t> packed(kChunks * packed_size(width), 0x5A), values(kChunks * chunk);
  for (auto _ : state) {
    // Both spans run on to the end of their buffers, so in all rounds but the last they are longer
    // than the one chunk that the call handles.
    for (size_t i = 0; i < kChunks; ++i)
      benchmark::DoNotOptimize(unpack_chunk(bits, width, std::span(packed).subspan(i * packed_size(width)),
                                            std::span(values).subspan(i * chunk)));
    // Makes the written bytes count as read, so that the compiler can't drop the stores.
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * values.size());
}

void BM_Pack(benchmark::State& state) {
  size_t bits = state.range(0), width = state.range(1), chunk = kPackedValues * bits / 8;
  std::vector<uint8_t> packed(kChunks * packed_size(width)), values(kChunks * chunk, 0x5A);
  for (auto _ : state) {
    for (size_t i = 0; i < kChunks; ++i)
      benchmark::DoNotOptimize(pack_chunk(bits, width, std::span(values).subspan(i * chunk),
                                          std::span(packed).subspan(i * packed_size(width))));
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * values.size());
}

// The limit of the machine: as many bytes copied.
void BM_Copy(benchmark::State& state) {
  // 16 * 4096 = 65536 bytes, the unpacked size of the 32-bit case; a round of the 64-bit case has
  // twice as many.
  std::vector<uint8_t> from(kChunks * 4096, 0x5A), to(from.size());
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), from.size());
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * to.size());
}
BENCHMARK(BM_Copy);

void widths(benchmark::internal::Benchmark* one) {
  // Two widths for each size: 3 and 5 of 8 bits, 6 and 13 of 16, 12 and 29 of 32, 24 and 61 of 64.
  for (int bits : {8, 16, 32, 64})
    for (int width : {bits / 8 * 3, bits - 3}) one->Args({bits, width});
}
BENCHMARK(BM_Unpack)->Apply(widths);
BENCHMARK(BM_Pack)->Apply(widths);

}  // namespace
}  // namespace tamber
