// Bytes, from the disk to JavaScript.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "platform/base/error.h"

namespace tamber::platform {

// Immutable bytes that some owner keeps alive: a value, cheap to copy and to slice, safe to share between threads.
class Buffer {
 public:
  Buffer() = default;
  Buffer(std::shared_ptr<const void> owner, const void* data, size_t size)
      : owner_(std::move(owner)), data_(static_cast<const uint8_t*>(data)), size_(size) {}

  // Takes the vector over without copying its elements.
  template <class T>
  static Buffer adopt(std::vector<T> values) {
    auto owner = std::make_shared<const std::vector<T>>(std::move(values));
    return Buffer(owner, owner->data(), owner->size() * sizeof(T));
  }
  static Buffer copy_of(std::span<const uint8_t> bytes);
  static Buffer copy_of(std::string_view text) {
    return copy_of({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
  }

  const uint8_t* data() const { return data_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  std::span<const uint8_t> bytes() const { return {data_, size_}; }
  std::string_view text() const { return {reinterpret_cast<const char*>(data_), size_}; }

  // The bytes as numbers. The address must be a multiple of the number's size: see aligned_to().
  template <class T>
  std::span<const T> as() const {
    return {reinterpret_cast<const T*>(data_), size_ / sizeof(T)};
  }

  // Shares the same memory. The range must lie inside.
  Buffer slice(size_t offset, size_t size) const { return Buffer(owner_, data_ + offset, size); }
  Buffer slice(size_t offset) const { return slice(offset, size_ - offset); }

  // These bytes at an address that is a multiple of `alignment`: itself, or a copy when it must be.
  Buffer aligned_to(size_t alignment) const {
    return reinterpret_cast<uintptr_t>(data_) % alignment == 0 ? *this : copy_of(bytes());
  }

  const std::shared_ptr<const void>& owner() const { return owner_; }

 private:
  std::shared_ptr<const void> owner_;
  const uint8_t* data_ = nullptr;
  size_t size_ = 0;
};

// Bytes under construction: one owner, growing, then frozen into a Buffer without a copy. Starts at a multiple of 64
// plus `skew`, so that a read can place file offset and address alike modulo 64. Fresh memory is not cleared. Large
// blocks come from, and return to, a process-wide store of pages that were touched before: reading into new pages
// costs many times the read itself. Running out of memory throws std::bad_alloc, which the runtime turns into an error.
class MutableBuffer {
 public:
  MutableBuffer() = default;
  explicit MutableBuffer(size_t size, size_t skew = 0);
  MutableBuffer(MutableBuffer&& other) noexcept { swap(other); }
  MutableBuffer& operator=(MutableBuffer&& other) noexcept {
    swap(other);
    return *this;
  }
  ~MutableBuffer();

  uint8_t* data() { return block_ + skew_; }
  const uint8_t* data() const { return block_ + skew_; }
  size_t size() const { return size_; }
  template <class T>
  T* as() {
    return reinterpret_cast<T*>(data());
  }

  void reserve(size_t size);
  // New bytes are not cleared.
  void resize(size_t size) {
    if (size > room()) grow(size);
    size_ = size;
  }
  void append(const void* bytes, size_t count) {
    if (count == 0) return;
    size_t at = size_;
    resize(at + count);
    std::memcpy(data() + at, bytes, count);
  }
  void append(std::string_view text) { append(text.data(), text.size()); }
  template <class T>
  void append_value(T value) {
    append(&value, sizeof value);
  }
  // Appends `count` copies of one byte.
  void pad(size_t count, uint8_t byte = 0) {
    size_t at = size_;
    resize(at + count);
    if (count) std::memset(data() + at, byte, count);
  }

  // Leaves this empty.
  Buffer freeze() &&;

 private:
  size_t room() const { return capacity_ > skew_ ? capacity_ - skew_ : 0; }
  void grow(size_t least);
  void swap(MutableBuffer& other) noexcept;

  uint8_t* block_ = nullptr;
  size_t capacity_ = 0;  // of the block, skew included
  size_t skew_ = 0;
  size_t size_ = 0;
};

}  // namespace tamber::platform
