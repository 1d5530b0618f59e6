/*
 * Allocates, grows and hands over the memory behind a MutableBuffer: resizing and appending reach
 * reserve through grow, which at least doubles the size, and freeze passes the finished block to a
 * Buffer.
 */
#include "platform/arrow/buffer.h"

#include <algorithm>
#include <new>
#include <utility>

#include "platform/base/blocks.h"

namespace tamber::platform {
Buffer Buffer::copy_of(std::span<const uint8_t> bytes) {
  MutableBuffer copy;
  copy.append(bytes.data(), bytes.size());
  return std::move(copy).freeze();
}

MutableBuffer::MutableBuffer(size_t size, size_t skew) : skew_(skew % kBlockAlignment) { resize(size); }

MutableBuffer::~MutableBuffer() {
  if (block_) put_block(block_, capacity_);
}

void MutableBuffer::swap(MutableBuffer& other) noexcept {
  std::swap(block_, other.block_);
  std::swap(capacity_, other.capacity_);
  std::swap(skew_, other.skew_);
  std::swap(size_, other.size_);
}

void MutableBuffer::reserve(size_t size) {
  if (size <= room()) return;
  if (size > SIZE_MAX - skew_) throw std::bad_alloc();
  // The skew takes up room in the block, so 100 bytes at skew 8 ask for 108.
  size_t capacity = block_size(std::max(size + skew_, kBlockAlignment));
  auto* block = static_cast<uint8_t*>(get_block(capacity));
  if (block_) {
    std::memcpy(block + skew_, block_ + skew_, size_);
    put_block(block_, capacity_);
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
  // The move swaps the block into the owner and leaves this empty; the owner's destructor returns
  // it after the last Buffer sharing it is gone.
  auto owner = std::make_shared<Owner>(Owner{std::move(*this)});
  return Buffer(owner, owner->bytes.data(), owner->bytes.size());
}

}  // namespace tamber::platform
