#include "platform/arrow/buffer.h"

#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <mutex>
#include <new>
#include <optional>
#include <utility>

namespace tamber::platform {
namespace {

constexpr size_t kAlignment = 64;
constexpr size_t kHugePage = 2 << 20;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kRecycle = false;  // reuse would hide uses after release from the sanitizers
#else
constexpr bool kRecycle = true;
#endif

// The block that a thread released last stays with it. To get it back at once, with its bytes still in this core's
// cache, saves a quarter of the time that it takes to read through much data.
struct OwnBlock {
  static constexpr size_t kMostBytes = 2 << 20;
  void* block = nullptr;
  size_t size = 0;
  bool ended = false;  // the thread: nobody would free what it kept now
};
thread_local constinit OwnBlock own;
// Frees it when the thread ends. To ask the system for that takes no memory; to register a destructor does, and ends
// the process when there is none.
bool freed_at_end() {
  static const auto key = [] {
    pthread_key_t key;
    auto end = [](void*) {
      own.ended = true;
      std::free(std::exchange(own.block, nullptr));
    };
    return pthread_key_create(&key, end) == 0 ? std::optional(key) : std::nullopt;
  }();
  return key && pthread_setspecific(*key, &own) == 0;
}

// Keeps released blocks whose pages the system has already given us. Sizes come in four steps to a power of two, so a
// block wastes a fifth at most. Holds a bounded number of bytes; when more come, blocks of other sizes leave.
class BlockStore {
 public:
  static constexpr size_t kSmallest = 64 << 10;
  static constexpr size_t kMostBytes = 512 << 20;

  static size_t rounded(size_t size) {
    if (size < kSmallest) return (size + kAlignment - 1) / kAlignment * kAlignment;
    size_t step = std::bit_floor(size) / 4;
    if (size > SIZE_MAX - step) throw std::bad_alloc();
    return (size + step - 1) / step * step;
  }

  void* get(size_t size) {
    if (kRecycle && size >= kSmallest) {
      if (own.block && own.size == size) return std::exchange(own.block, nullptr);
      auto& shelf = shelf_of(size);
      std::lock_guard lock(shelf.mutex);
      if (!shelf.blocks.empty()) {
        void* block = shelf.blocks.back();
        shelf.blocks.pop_back();
        held_ -= size;
        return block;
      }
    }
    bool huge = size >= 4 * kHugePage;  // and a multiple, see rounded()
    void* block = std::aligned_alloc(huge ? kHugePage : kAlignment, size);
    if (!block) throw std::bad_alloc();
    // The system gives memory page by page when it is first written to. With small pages that takes longer than to fill
    // them.
    if (huge) madvise(block, size, MADV_HUGEPAGE);
    return block;
  }

  void put(void* block, size_t size) noexcept {
    if (kRecycle && size >= kSmallest) {
      if (size <= OwnBlock::kMostBytes && !own.ended && freed_at_end()) {
        std::swap(own.block, block);
        std::swap(own.size, size);
        if (!block) return;
      }
      auto& shelf = shelf_of(size);
      held_ += size;
      while (size <= kMostBytes && held_ > kMostBytes && free_another(shelf)) {
      }
      if (held_ <= kMostBytes) {
        std::lock_guard lock(shelf.mutex);
        shelf.size = size;
        try {
          shelf.blocks.push_back(block);
          return;
        } catch (const std::bad_alloc&) {
        }
      }
      held_ -= size;
    }
    std::free(block);
  }

 private:
  struct Shelf {
    std::mutex mutex;
    std::vector<void*> blocks;
    size_t size = 0;  // of each
  };

  // Makes room at the cost of other sizes: what earlier queries needed may never be asked for again.
  bool free_another(const Shelf& wanted) {
    for (size_t i = 0; i < shelves_.size(); ++i) {
      Shelf& shelf = shelves_[next_++ % shelves_.size()];
      if (&shelf == &wanted) continue;
      std::unique_lock lock(shelf.mutex);
      if (shelf.blocks.empty()) continue;
      void* block = shelf.blocks.back();
      shelf.blocks.pop_back();
      held_ -= shelf.size;
      lock.unlock();
      std::free(block);
      return true;
    }
    return false;
  }

  Shelf& shelf_of(size_t size) {
    size_t power = std::bit_width(size) - 1;
    return shelves_[power * 4 + (size >> (power - 2)) % 4];
  }

  std::array<Shelf, 64 * 4> shelves_;
  std::atomic<size_t> held_ = 0;
  std::atomic<size_t> next_ = 0;  // to lose a block
};

BlockStore& blocks() {
  static auto* store = new BlockStore;
  return *store;
}

}  // namespace

Buffer Buffer::copy_of(std::span<const uint8_t> bytes) {
  MutableBuffer copy;
  copy.append(bytes.data(), bytes.size());
  return std::move(copy).freeze();
}

MutableBuffer::MutableBuffer(size_t size, size_t skew) : skew_(skew % kAlignment) { resize(size); }

MutableBuffer::~MutableBuffer() {
  if (block_) blocks().put(block_, capacity_);
}

void MutableBuffer::swap(MutableBuffer& other) noexcept {
  std::swap(block_, other.block_);
  std::swap(capacity_, other.capacity_);
  std::swap(skew_, other.skew_);
  std::swap(size_, other.size_);
}

void MutableBuffer::reserve(size_t size) {
  if (size <= room()) return;
  if (size > SIZE_MAX - kAlignment) throw std::bad_alloc();
  size_t capacity = BlockStore::rounded(std::max(size + skew_, kAlignment));
  auto* block = static_cast<uint8_t*>(blocks().get(capacity));
  if (block_) {
    std::memcpy(block + skew_, block_ + skew_, size_);
    blocks().put(block_, capacity_);
  }
  block_ = block;
  capacity_ = capacity;
}

void MutableBuffer::grow(size_t least) { reserve(std::max(least, size_ * 2)); }

Buffer MutableBuffer::freeze() && {
  if (!block_) return {};
  struct Owner {
    MutableBuffer bytes;
  };
  auto owner = std::make_shared<Owner>(Owner{std::move(*this)});
  return Buffer(owner, owner->bytes.data(), owner->bytes.size());
}

}  // namespace tamber::platform
