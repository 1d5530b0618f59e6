#include "platform/engine/value_set.h"

#include <bit>
#include <cmath>

#include "platform/arrow/appender.h"
#include "platform/arrow/number.h"

namespace tamber::platform {
namespace {

constexpr size_t kFew = 8;

// Equal bits for equal values.
template <class T>
uint64_t bits_of(T value) {
  if constexpr (is_float_value<T>) {
    auto wide = widened(value);
    if (wide == 0) return 0;
    if (wide != wide) return ~uint64_t(0);
    if constexpr (sizeof(wide) == 4)
      return std::bit_cast<uint32_t>(wide);
    else
      return std::bit_cast<uint64_t>(wide);
  } else {
    return static_cast<uint64_t>(value);
  }
}

size_t place_of(uint64_t bits, size_t mask) { return (bits * 0x9E3779B97F4A7C15 >> 32) & mask; }

template <class Test>
Bitmap test_valid(const Array& column, Test&& test) {
  BitmapBuilder result(column.length);
  for (size_t i = 0; i < column.length; i += 64) {
    size_t count = std::min<size_t>(64, column.length - i);
    uint64_t word = 0;
    for (size_t j = 0; j < count; ++j) word |= uint64_t(test(i + j)) << j;
    result.append_word(column.validity.present() ? word & column.validity.word(i) : word, count);
  }
  return std::move(result).finish();
}

}  // namespace

ValueSet::ValueSet(ArrayPtr values) : values_(std::move(values)) {
  const Array& all = *values_;
  is_number_ = visit_number(*all.type, [&]<class T>(T) {
    std::unordered_set<uint64_t> seen;
    for (size_t i = 0; i < all.length; ++i)
      if (all.is_valid(i)) seen.insert(bits_of(all.as<T>()[i]));
    if (seen.size() <= kFew) {
      few_.assign(seen.begin(), seen.end());
      return;
    }
    table_.resize(std::bit_ceil(seen.size() * 2));
    for (uint64_t bits : seen) {
      if (bits == 0) {
        has_zero_ = true;
        continue;
      }
      size_t place = place_of(bits, table_.size() - 1);
      while (table_[place] != 0) place = (place + 1) & (table_.size() - 1);
      table_[place] = bits;
    }
  });
  if (is_number_) return;
  std::string key;
  for (size_t i = 0; i < all.length; ++i) {
    if (all.is_null(i)) continue;
    if (is_text(all.type->id) || is_bytes(all.type->id)) {
      texts_.insert(all.text(i));
    } else {
      key.clear();
      append_row_key(all, i, key);
      keys_.insert(key);
    }
  }
}

template <class T>
Bitmap ValueSet::find_numbers(const Array& column) const {
  const T* rows = reinterpret_cast<const T*>(column.values.data());
  if (table_.empty()) {
    uint64_t few[kFew];
    for (size_t i = 0; i < kFew; ++i) few[i] = few_.empty() ? 0 : few_[std::min(i, few_.size() - 1)];
    return test_valid(column, [&](size_t i) {
      uint64_t bits = bits_of(rows[i]);
      bool found = false;
      for (uint64_t one : few) found |= one == bits;
      return found & !few_.empty();
    });
  }
  return test_valid(column, [&, mask = table_.size() - 1, table = table_.data()](size_t i) {
    uint64_t bits = bits_of(rows[i]);
    if (bits == 0) return has_zero_;
    for (size_t place = place_of(bits, mask);; place = (place + 1) & mask)
      if (table[place] == bits || table[place] == 0) return table[place] == bits;
  });
}

Bitmap ValueSet::contains(const Array& column) const {
  if (is_number_) {
    Bitmap result;
    visit_number(*column.type, [&]<class T>(T) { result = find_numbers<T>(column); });
    return result;
  }
  if (is_text(column.type->id) || is_bytes(column.type->id))
    return test_valid(column, [&](size_t i) { return column.is_valid(i) && texts_.contains(column.text(i)); });
  std::string key;
  return test_valid(column, [&](size_t i) {
    if (column.is_null(i)) return false;
    key.clear();
    append_row_key(column, i, key);
    return keys_.contains(key);
  });
}

}  // namespace tamber::platform
