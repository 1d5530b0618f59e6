// Codec of posting lists and word positions: delta encoding and bit-packing in blocks of 128.
#pragma once

#include <span>

#include "platform/arrow/builder.h"

namespace tamber {

inline constexpr size_t kPostingBlock = 128;

// A block begins with the maximum score of its documents for the token and with its first document, so that a search
// can skip blocks without unpacking them (block-max WAND).
struct BlockHeader {
  float max_score;
  uint32_t first_document;
};
inline BlockHeader block_header(const uint8_t* block) {
  BlockHeader header;
  std::memcpy(&header, block, sizeof header);
  return header;
}

// Appends 1 to 128 postings with ascending documents.
void append_block(MutableBuffer& into, float max_score, std::span<const uint32_t> documents,
                  std::span<const uint32_t> frequencies);

// Validates a block of `count` postings whose documents must ascend, from above `after` to below `end`. Returns its
// last document, or nullopt if the bytes are damaged. The two functions below rely on this check.
std::optional<uint32_t> check_block(std::string_view block, size_t count, int64_t after, uint32_t end);
// Both always write 128 numbers, whatever `count` is.
void unpack_documents(const uint8_t* block, size_t count, uint32_t* documents);
void unpack_frequencies(const uint8_t* block, size_t count, uint32_t* frequencies);

// Appends the positions of a token in one document: a run of several values.
Result<> append_positions(BytesBuilder<int64_t>& runs, std::span<const uint32_t> positions);
// Reads the run in the values [first, last) and appends its positions to `into`. Returns false if it is damaged.
bool read_positions(const TextColumn<int64_t>& values, size_t first, size_t last, std::vector<uint32_t>& into);

}  // namespace tamber
