// Blocks of memory for buffers. Released ones are kept for a while: memory that is mapped anew costs ten times the work
// done in it. What nobody wants for some seconds goes back to the system, and all of it before an allocation fails.
#pragma once

#include <chrono>
#include <cstddef>

namespace tamber::platform {

inline constexpr size_t kBlockAlignment = 64;

// The size to ask for when so many bytes are needed, at most a quarter more. Throws std::bad_alloc beyond all memory.
size_t block_size(size_t least);

// `size` is one that block_size() gave. Fresh memory is not cleared. Throws std::bad_alloc.
void* get_block(size_t size);
void put_block(void* block, size_t size) noexcept;

// Gives back to the system what has been kept for so long, and what this thread kept for itself. False when there was
// nothing.
bool release_blocks(std::chrono::seconds kept) noexcept;

}  // namespace tamber::platform
