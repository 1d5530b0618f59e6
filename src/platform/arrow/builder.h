// Array builders, which append value by value. Kernels that know their sizes fill buffers directly instead.
#pragma once

#include <limits>

#include "platform/arrow/array.h"

namespace tamber::platform {

// Builds a validity bitmap, which is allocated only when the first null comes.
class ValidityBuilder {
 public:
  void append(bool valid) {
    if (!valid && !any_null_) start();
    if (any_null_) bits_.append(valid);
    ++length_;
  }
  void append(size_t count, bool valid) {
    if (!valid && count > 0 && !any_null_) start();
    if (any_null_) bits_.append(count, valid);
    length_ += count;
  }
  // An absent bitmap of `count` rows without nulls, or the bits themselves.
  void append(const Bitmap& validity, size_t count) {
    if (!validity.present() || (!any_null_ && validity.all())) return append(count, true);
    if (!any_null_) start();
    bits_.append(validity);
    length_ += count;
  }
  size_t length() const { return length_; }
  Bitmap finish() && { return any_null_ ? std::move(bits_).finish() : Bitmap(); }

 private:
  void start() {
    any_null_ = true;
    bits_.append(length_, true);
  }
  BitmapBuilder bits_;
  size_t length_ = 0;
  bool any_null_ = false;
};

// Fixed-width values; T as wide as the type's values.
template <class T>
class FixedBuilder {
 public:
  explicit FixedBuilder(TypePtr type, size_t capacity = 0) : type_(std::move(type)) {
    values_.reserve(capacity * sizeof(T));
  }
  void append(T value) {
    values_.append_value(value);
    validity_.append(true);
  }
  void append_null() {
    values_.append_value(T());
    validity_.append(false);
  }
  void append(std::optional<T> value) { value ? append(*value) : append_null(); }
  size_t length() const { return validity_.length(); }
  ArrayPtr finish() && {
    size_t length = validity_.length();
    return make_fixed(type_, length, std::move(values_).freeze(), std::move(validity_).finish());
  }

 private:
  TypePtr type_;
  MutableBuffer values_;
  ValidityBuilder validity_;
};

// Text and binary. Offset is int32_t for Utf8 and Binary, int64_t for the large types.
template <class Offset>
class BytesBuilder {
 public:
  explicit BytesBuilder(TypePtr type) : type_(std::move(type)) { offsets_.append_value(Offset(0)); }

  // Fails when the offsets cannot address so many bytes.
  Result<> append(std::string_view value) {
    bytes_.append(value);
    return close(true);
  }
  void append_null() {
    offsets_.append_value(static_cast<Offset>(bytes_.size()));
    validity_.append(false);
  }
  // For a value that is written piece by piece: append to bytes(), then close(true).
  MutableBuffer& bytes() { return bytes_; }
  Result<> close(bool valid) {
    if (bytes_.size() > static_cast<size_t>(std::numeric_limits<Offset>::max())) return batch_too_large();
    offsets_.append_value(static_cast<Offset>(bytes_.size()));
    validity_.append(valid);
    return {};
  }
  size_t length() const { return validity_.length(); }
  ArrayPtr finish() && {
    size_t length = validity_.length();
    return make_bytes(type_, length, std::move(offsets_).freeze(), std::move(bytes_).freeze(),
                      std::move(validity_).finish());
  }

 private:
  TypePtr type_;
  MutableBuffer offsets_, bytes_;
  ValidityBuilder validity_;
};

}  // namespace tamber::platform
