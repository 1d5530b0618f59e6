// Pooled allocator for the memory of buffers. Free blocks are kept for reuse, because the page faults of new memory can
// take ten times as long as the work done in it. After some seconds without use they are returned to the system, the
// last few megabytes after a minute, and all before an allocation fails. Thread-safe.
#pragma once

#include <chrono>
#include <cstddef>

namespace tamber::platform {

inline constexpr size_t kBlockAlignment = 64;

// Rounds up to a size class, by at most a quarter. Throws std::bad_alloc on overflow.
size_t block_size(size_t least);

// `size` comes from block_size(). The memory is aligned to kBlockAlignment, and not cleared. Throws std::bad_alloc.
void* get_block(size_t size);
void put_block(void* block, size_t size) noexcept;

// Returns all free blocks to the system, also the one that this thread caches. False if there were none.
bool release_blocks() noexcept;
// Returns those unused for at least `unused`; the last few megabytes only if unused for `little_unused`.
void release_blocks(std::chrono::seconds unused, std::chrono::seconds little_unused) noexcept;

// Returns the free memory in the heaps of malloc() to the system. Each thread has its own heap, and can't use free
// memory of the others.
void trim_heaps() noexcept;
// Returns the free memory at the end of this thread's heap, which trim_heaps() leaves. For threads without work.
void trim_own_heap() noexcept;

}  // namespace tamber::platform
