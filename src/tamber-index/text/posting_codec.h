// Posting lists and word positions as index files keep them: bit-packed in blocks of 128.
#pragma once

#include <span>

#include "platform/arrow/builder.h"

namespace tamber {

inline constexpr size_t kPostingBlock = 128;

// A block begins with the highest score that one of its documents can have for the token, and with its first document.
// So a search leaves out blocks without unpacking them.
struct BlockHeader {
  float max_score;
  uint32_t first_document;
};
inline BlockHeader block_header(const uint8_t* block) {
  BlockHeader header;
  std::memcpy(&header, block, sizeof header);
  return header;
}

// Appends 1 to 128 postings; documents ascend.
void append_block(MutableBuffer& into, float max_score, std::span<const uint32_t> documents,
                  std::span<const uint32_t> frequencies);

// The last document of what is to be a block of so many postings, whose documents ascend from above `after` and stay
// below `end`; nothing when the bytes are no such block. The two functions below believe it.
std::optional<uint32_t> check_block(std::string_view block, size_t count, int64_t after, uint32_t end);
// Both write 128 numbers, whatever the count.
void unpack_documents(const uint8_t* block, size_t count, uint32_t* documents);
void unpack_frequencies(const uint8_t* block, size_t count, uint32_t* frequencies);

// The positions of a token in one document are several values, a run.
Result<> append_positions(BytesBuilder<int64_t>& runs, std::span<const uint32_t> positions);
// Appends the positions of the run that begins with value `first` and ends before `last`. False when it is damaged.
bool read_positions(const TextColumn<int64_t>& values, size_t first, size_t last, std::vector<uint32_t>& into);

}  // namespace tamber
