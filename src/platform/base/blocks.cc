#include "platform/base/blocks.h"

#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>
#include <time.h>

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <utility>

#include "platform/base/memory_limits.h"

namespace tamber::platform {
namespace {

constexpr size_t kHugePage = 2 << 20;
constexpr size_t kSmallest = 64 << 10;  // smaller blocks are not kept

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kRecycle = false;  // reuse would hide use-after-free from the sanitizers
#else
constexpr bool kRecycle = true;
#endif

// Blocks of this size are mapped one by one. In the heaps that malloc() has for each thread, they would leave memory
// free that no other thread can use.
constexpr size_t kMapped = 256 << 10;

// Large blocks are aligned to huge pages, see get_block().
bool is_huge(size_t size) { return size >= 4 * kHugePage; }

void* map(size_t size) {
  const size_t more = is_huge(size) ? kHugePage : 0;
  void* memory = mmap(nullptr, size + more, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  if (!more) return memory;
  auto* begin = static_cast<uint8_t*>(memory);
  const size_t before = -reinterpret_cast<uintptr_t>(begin) % kHugePage;
  if (before > 0) munmap(begin, before);
  munmap(begin + before + size, more - before);
  return begin + before;
}

// Smaller ones are aligned here, because aligned_alloc() fragments the heap with glibc before 2.38. The byte before a
// block is its distance from the start of the allocation.
void* allocate(size_t size) {
  if (!kRecycle) return std::aligned_alloc(kBlockAlignment, size);
  if (size >= kMapped) return map(size);
  auto* memory = static_cast<uint8_t*>(std::malloc(size + kBlockAlignment));
  if (!memory) return nullptr;
  uint8_t behind = kBlockAlignment - reinterpret_cast<uintptr_t>(memory) % kBlockAlignment;
  memory[behind - 1] = behind;
  return memory + behind;
}

void free_block(void* block, size_t size) {
  if (!block) return;
  auto* begin = static_cast<uint8_t*>(block);
  if (!kRecycle)
    std::free(begin);
  else if (size < kMapped)
    std::free(begin - begin[-1]);
  else if (munmap(begin, size) != 0)  // too many mappings: at least its pages go
    madvise(begin, size, MADV_DONTNEED);
}

// Thread-local cache of one block: the one that this thread released last. Its bytes are still in the CPU cache, which
// saves a quarter of the time of reading much data.
struct OwnBlock {
  static constexpr size_t kMaxBytes = 2 << 20;
  void* block = nullptr;
  size_t size = 0;
  bool ended = false;  // the thread is ending, so a block kept now would leak
};
thread_local constinit OwnBlock own;
// Frees the block when the thread ends. Uses a pthread key, because registering a thread_local destructor allocates
// memory, and ends the process if that fails.
bool freed_at_end() {
  static const auto key = [] {
    pthread_key_t key;
    auto end = [](void*) {
      own.ended = true;
      free_block(std::exchange(own.block, nullptr), own.size);
    };
    return pthread_key_create(&key, end) == 0 ? std::optional(key) : std::nullopt;
  }();
  return key && pthread_setspecific(*key, &own) == 0;
}

int64_t seconds_now() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec;
}

// Free list of one size class, most recently used first. The list nodes are in the free blocks themselves, so no
// operation allocates memory: they work while an allocation fails.
class Shelf {
 public:
  void put(void* block) {
    std::lock_guard lock(mutex_);
    first_ = new (block) Kept{first_, seconds_now()};
  }
  void* take() {
    std::lock_guard lock(mutex_);
    return first_ ? std::exchange(first_, first_->next) : nullptr;
  }
  // Frees the blocks that have been here since that time or longer. Returns how many.
  size_t release(int64_t since, size_t size) {
    Kept* old;
    {
      std::lock_guard lock(mutex_);
      Kept** at = &first_;
      while (*at && (*at)->since > since) at = &(*at)->next;
      old = std::exchange(*at, nullptr);
    }
    size_t count = 0;
    for (; old; ++count) free_block(std::exchange(old, old->next), size);
    return count;
  }
  // In a forked process, a lock that another thread held is never released, and its list may be half changed.
  void after_fork() {
    if (mutex_.try_lock())
      mutex_.unlock();
    else
      std::construct_at(this);
  }

 private:
  struct Kept {
    Kept* next;
    int64_t since;
  };
  std::mutex mutex_;
  Kept* first_ = nullptr;
};

// All free lists, with four size classes per power of two. The total is bounded: when it is exceeded, blocks of other
// sizes are freed.
class BlockStore {
 public:
  void* take(size_t size) {
    void* block = shelves_[number(size)].take();
    if (block) held_ -= size;
    return block;
  }

  bool put(void* block, size_t size) {
    size_t own = number(size);
    held_ += size;
    while (size <= most_ && held_ > most_ && free_another(own)) {
    }
    if (held_ <= most_) {
      shelves_[own].put(block);
      return true;
    }
    held_ -= size;
    return false;
  }

  // `little_since` is for the rest, once no more than kLittle is held.
  bool release(int64_t since, int64_t little_since) {
    constexpr size_t kLittle = 16 << 20;
    bool any = false;
    for (size_t i = 0; i < shelves_.size(); ++i)
      if (size_t count = shelves_[i].release(held_ > kLittle ? since : little_since, size_of(i))) {
        held_ -= count * size_of(i);
        any = true;
      }
    return any;
  }

  void after_fork() {
    for (Shelf& shelf : shelves_) shelf.after_fork();
  }

 private:
  // Evicts a block of another size, which was needed by earlier queries and may never be needed again.
  bool free_another(size_t wanted) {
    for (size_t i = 0; i < shelves_.size(); ++i) {
      size_t other = next_++ % shelves_.size();
      void* block = other == wanted ? nullptr : shelves_[other].take();
      if (!block) continue;
      held_ -= size_of(other);
      free_block(block, size_of(other));
      return true;
    }
    return false;
  }

  static size_t number(size_t size) {
    size_t power = std::bit_width(size) - 1;
    return power * 4 + (size >> (power - 2)) % 4;
  }
  static size_t size_of(size_t shelf) { return shelf < 8 ? 0 : (4 + shelf % 4) << (shelf / 4 - 2); }

  const size_t most_ = kKeptBlocksLimit.bytes();
  std::array<Shelf, 64 * 4> shelves_;
  std::atomic<size_t> held_ = 0;
  std::atomic<size_t> next_ = 0;  // next size class to evict from
};

// glibc returns free memory to the system at once above a threshold, which follows the largest block that was freed so
// far. Our large blocks are mapped, so without this it stays at 128 KiB, and the small buffers of each result cost page
// faults again.
void raise_heap_thresholds() {
  void* volatile block = std::malloc(4 << 20);  // volatile, or the compiler removes both calls
  std::free(block);
}

BlockStore& blocks() {
  static auto* store = [] {
    static BlockStore* store = new BlockStore;
    ::pthread_atfork(nullptr, nullptr, [] { store->after_fork(); });
    raise_heap_thresholds();
    // Lets all other allocations of the process use our free blocks before they fail. Keeps an existing handler.
    if (kRecycle && !std::get_new_handler())
      std::set_new_handler([] {
        if (!release_blocks()) throw std::bad_alloc();
      });
    return store;
  }();
  return *store;
}

}  // namespace

size_t block_size(size_t least) {
  if (least > SIZE_MAX - kBlockAlignment) throw std::bad_alloc();
  if (least < kSmallest) return (least + kBlockAlignment - 1) / kBlockAlignment * kBlockAlignment;
  size_t step = std::bit_floor(least) / 4;
  if (least > SIZE_MAX - step) throw std::bad_alloc();
  return (least + step - 1) / step * step;
}

void* get_block(size_t size) {
  if (kRecycle && size >= kSmallest) {
    if (own.block && own.size == size) return std::exchange(own.block, nullptr);
    if (void* kept = blocks().take(size)) return kept;
  }
  void* block = allocate(size);
  if (!block && release_blocks()) block = allocate(size);
  if (!block) throw std::bad_alloc();
  // Huge pages, because page faults of small ones take longer than filling them.
  if (is_huge(size)) madvise(block, size, MADV_HUGEPAGE);
  return block;
}

void put_block(void* block, size_t size) noexcept {
  if (kRecycle && size >= kSmallest) {
    // Each thread keeps the block that it freed last. What goes on to the shared lists is the one before, if any.
    if (size <= OwnBlock::kMaxBytes && !own.ended && freed_at_end()) {
      std::swap(own.block, block);
      std::swap(own.size, size);
      if (!block) return;
    }
    if (blocks().put(block, size)) return;
  }
  free_block(block, size);
}

bool release_blocks() noexcept {
  if (!kRecycle) return false;
  bool had_own = own.block;
  free_block(std::exchange(own.block, nullptr), own.size);
  int64_t now = seconds_now();
  return blocks().release(now, now) || had_own;
}

void release_blocks(std::chrono::seconds unused, std::chrono::seconds little_unused) noexcept {
  int64_t now = seconds_now();
  if (kRecycle) blocks().release(now - unused.count(), now - little_unused.count());
}

void trim_own_heap() noexcept {
  if (!kRecycle) return;
  // malloc() takes these blocks from the end of the heap: they are just too small to be mapped one by one, see
  // raise_heap_thresholds().
  constexpr size_t kSize = 3 << 20, kPage = 4 << 10;
  std::array<void*, 3> blocks;
  for (void*& block : blocks) {
    block = std::malloc(kSize);
    uintptr_t first_page = (reinterpret_cast<uintptr_t>(block) + kPage - 1) / kPage * kPage;
    if (block) madvise(reinterpret_cast<void*>(first_page), kSize - kPage, MADV_DONTNEED);
  }
  for (void* block : blocks) std::free(block);
}

void trim_heaps() noexcept {
#ifdef __GLIBC__
  // With another malloc(), this is the first use of glibc's heap, and two threads that begin it at once crash. So one
  // begins it. Nobody needs it where AddressSanitizer has the memory.
  static const bool begun = kRecycle && malloc_trim(0) >= 0;
  if (begun) malloc_trim(0);
#endif
}

}  // namespace tamber::platform
