#include "tamber-index/text/posting_codec.h"

#include <array>
#include <bit>

namespace tamber {
namespace {

// SIMD bit-packing in four lanes: number i goes to lane i % 4, and word j of each 16 bytes belongs to lane j.
using Lanes = uint32_t __attribute__((vector_size(16)));
constexpr size_t kSlots = kPostingBlock / 4;

Lanes load(const void* from) {
  Lanes lanes;
  std::memcpy(&lanes, from, sizeof lanes);
  return lanes;
}
void store(void* into, Lanes lanes) { std::memcpy(into, &lanes, sizeof lanes); }

constexpr size_t packed_size(size_t width) { return 16 * width; }

size_t width_of(const uint32_t* numbers) {
  uint32_t all = 0;
  for (size_t i = 0; i < kPostingBlock; ++i) all |= numbers[i];
  return std::bit_width(all);
}

void pack(const uint32_t* numbers, size_t width, MutableBuffer& into) {
  size_t at = into.size();
  into.pad(packed_size(width));
  if (width == 0) return;
  uint8_t* words = into.data() + at;
  for (size_t slot = 0, bit = 0; slot < kSlots; ++slot, bit += width) {
    Lanes lanes = load(numbers + 4 * slot);
    uint8_t* word = words + 16 * (bit / 32);
    store(word, load(word) | lanes << static_cast<uint32_t>(bit % 32));
    if (bit % 32 + width > 32) store(word + 16, lanes >> static_cast<uint32_t>(32 - bit % 32));
  }
}

template <size_t width>
void unpack(const uint8_t* words, uint32_t* numbers) {
  constexpr uint32_t kMask = width == 32 ? ~0u : (1u << width) - 1;
#pragma GCC unroll 32
  for (size_t slot = 0; slot < kSlots; ++slot) {
    size_t bit = slot * width;
    Lanes lanes = {};
    if constexpr (width > 0) {
      lanes = load(words + 16 * (bit / 32)) >> static_cast<uint32_t>(bit % 32);
      if (bit % 32 + width > 32) lanes |= load(words + 16 * (bit / 32 + 1)) << static_cast<uint32_t>(32 - bit % 32);
    }
    store(numbers + 4 * slot, lanes & kMask);
  }
}

using Unpack = void (*)(const uint8_t*, uint32_t*);
constexpr auto kUnpack = []<size_t... width>(std::index_sequence<width...>) {
  return std::array<Unpack, sizeof...(width)>{unpack<width>...};
}
(std::make_index_sequence<33>());

// Delta encoding of ascending numbers: the first number, the bit width of the differences, the differences.
constexpr size_t kSortedHeader = 5;

void append_sorted(const uint32_t* numbers, MutableBuffer& into) {
  uint32_t differences[kPostingBlock] = {};
  for (size_t i = 1; i < kPostingBlock; ++i) differences[i] = numbers[i] - numbers[i - 1];
  size_t width = width_of(differences);
  into.append_value(numbers[0]);
  into.append_value(static_cast<uint8_t>(width));
  pack(differences, width, into);
}

// The size in bytes of the delta-encoded group at the start of `bytes`; 0 if there is none.
size_t sorted_size(std::string_view bytes) {
  if (bytes.size() < kSortedHeader || static_cast<uint8_t>(bytes[4]) > 32) return 0;
  size_t size = kSortedHeader + packed_size(static_cast<uint8_t>(bytes[4]));
  return size <= bytes.size() ? size : 0;
}

void unpack_sorted(const uint8_t* bytes, uint32_t* numbers) {
  kUnpack[bytes[4]](bytes + kSortedHeader, numbers);
  uint32_t first;
  std::memcpy(&first, bytes, sizeof first);
  Lanes before = {first, first, first, first};
  for (size_t i = 0; i < kPostingBlock; i += 4) {
    Lanes sums = load(numbers + i);
    Lanes none = {};
    sums += __builtin_shufflevector(none, sums, 0, 4, 5, 6);
    sums += __builtin_shufflevector(none, sums, 0, 1, 4, 5);
    sums += before;
    store(numbers + i, sums);
    before = __builtin_shufflevector(sums, sums, 3, 3, 3, 3);
  }
}

constexpr size_t kMaxScore = 4;  // bytes before the documents

}  // namespace

void append_block(MutableBuffer& into, float max_score, std::span<const uint32_t> documents,
                  std::span<const uint32_t> frequencies) {
  into.append_value(max_score);
  if (documents.size() < kPostingBlock) {
    into.append(documents.data(), documents.size_bytes());
    into.append(frequencies.data(), frequencies.size_bytes());
    return;
  }
  append_sorted(documents.data(), into);
  size_t width = width_of(frequencies.data());
  into.append_value(static_cast<uint8_t>(width));
  pack(frequencies.data(), width, into);
}

std::optional<uint32_t> check_block(std::string_view block, size_t count, int64_t after, uint32_t end) {
  if (count < kPostingBlock) {
    if (count == 0 || block.size() < kMaxScore + 8 * count) return {};
  } else {
    size_t documents = block.size() < kMaxScore ? 0 : sorted_size(block.substr(kMaxScore));
    size_t at = kMaxScore + documents;
    if (!documents || at >= block.size() || static_cast<uint8_t>(block[at]) > 32 ||
        block.size() < at + 1 + packed_size(static_cast<uint8_t>(block[at])))
      return {};
  }
  uint32_t documents[kPostingBlock];
  unpack_documents(reinterpret_cast<const uint8_t*>(block.data()), count, documents);
  for (size_t i = 0; i < count; after = documents[i++])
    if (documents[i] <= after) return {};
  return after < end ? std::optional(documents[count - 1]) : std::nullopt;
}

void unpack_documents(const uint8_t* block, size_t count, uint32_t* documents) {
  if (count == kPostingBlock)
    unpack_sorted(block + kMaxScore, documents);
  else
    std::memcpy(documents, block + kMaxScore, 4 * count);
}

void unpack_frequencies(const uint8_t* block, size_t count, uint32_t* frequencies) {
  if (count < kPostingBlock) {
    std::memcpy(frequencies, block + kMaxScore + 4 * count, 4 * count);
    return;
  }
  const uint8_t* packed = block + kMaxScore + kSortedHeader + packed_size(block[kMaxScore + 4]);
  kUnpack[*packed](packed + 1, frequencies);
}

Result<> append_positions(BytesBuilder<int64_t>& runs, std::span<const uint32_t> positions) {
  runs.bytes().append_value(static_cast<uint32_t>(positions.size()));
  TRY(runs.close(true));
  for (; positions.size() >= kPostingBlock; positions = positions.subspan(kPostingBlock)) {
    append_sorted(positions.data(), runs.bytes());
    TRY(runs.close(true));
  }
  if (positions.empty()) return {};
  runs.bytes().append(positions.data(), positions.size_bytes());
  return runs.close(true);
}

bool read_positions(const TextColumn<int64_t>& values, size_t first, size_t last, std::vector<uint32_t>& into) {
  uint32_t count;
  if (first == last || values[first].size() < sizeof count) return false;
  std::memcpy(&count, values[first].data(), sizeof count);
  size_t blocks = count / kPostingBlock, rest = count % kPostingBlock;
  if (last - first < 1 + blocks + (rest > 0)) return false;
  for (size_t i = 1; i <= blocks; ++i) {
    if (!sorted_size(values[first + i])) return false;
    into.resize(into.size() + kPostingBlock);
    unpack_sorted(reinterpret_cast<const uint8_t*>(values[first + i].data()), &into[into.size() - kPostingBlock]);
  }
  if (rest == 0) return true;
  auto tail = values[first + blocks + 1];
  if (tail.size() < 4 * rest) return false;
  into.resize(into.size() + rest);
  std::memcpy(&into[into.size() - rest], tail.data(), 4 * rest);
  return true;
}

}  // namespace tamber
