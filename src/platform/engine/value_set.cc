#include "platform/engine/value_set.h"

#include <bit>
#include <cmath>

#include "platform/arrow/appender.h"
#include "platform/arrow/number.h"

namespace tamber::platform {
namespace {

// Normalized bits: equal exactly if the values are.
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

template <class T>
void ValueSet::add_numbers() {
  std::vector<T> numbers;
  for (size_t i = 0; i < values_->length; ++i)
    if (values_->is_valid(i)) numbers.push_back(values_->as<T>()[i]);
  if constexpr (std::is_integral_v<T>) {
    auto [least, most] = std::ranges::minmax_element(numbers);
    least_ = numbers.empty() ? 0 : bits_of(*least);
    uint64_t span = numbers.empty() ? 0 : bits_of(*most) - least_;
    if (span < std::max<uint64_t>(1 << 16, numbers.size() * 64)) {
      dense_.resize(span / 64 + 1);
      for (T number : numbers)
        dense_[(bits_of(number) - least_) / 64] |= uint64_t(1) << (bits_of(number) - least_) % 64;
      return;
    }
  }
  // Small sets have a low load factor, so that misses end at once.
  table_.resize(std::bit_ceil(numbers.size() * (numbers.size() < 10'000 ? 16 : 2) + 2));
  shift_ = 1 + std::countl_zero(table_.size());
  Hasher hash;
  for (T number : numbers) {
    uint64_t bits = bits_of(number);
    has_zero_ |= bits == 0;
    size_t place = hash.spread(bits) >> shift_;
    while (table_[place] != 0 && table_[place] != bits) place = (place + 1) & (table_.size() - 1);
    table_[place] = bits;
  }
}

ValueSet::ValueSet(ArrayPtr values) : values_(std::move(values)) {
  const Array& all = *values_;
  if (visit_number(*all.type, [&]<class T>(T) { add_numbers<T>(); })) return;
  std::string key;
  for (size_t i = 0; i < all.length; ++i) {
    if (all.is_null(i)) continue;
    if (is_text(all.type->id) || is_bytes(all.type->id)) {
      texts_.insert(all.text(i));
      lengths_ |= uint64_t(1) << all.text(i).size() % 64;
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
  if (!dense_.empty())
    return test_valid(column, [rows, least = least_, dense = dense_.data(), span = dense_.size() * 64](size_t i) {
      uint64_t at = bits_of(rows[i]) - least;
      bool inside = at < span;
      return inside & (dense[inside ? at / 64 : 0] >> at % 64 & 1);
    });
  return test_valid(column, [&, hash = Hasher(), mask = table_.size() - 1, table = table_.data()](size_t i) {
    uint64_t bits = bits_of(rows[i]);
    if (bits == 0) return has_zero_;
    for (size_t place = hash.spread(bits) >> shift_;; place = (place + 1) & mask)
      if (table[place] == bits || table[place] == 0) return table[place] == bits;
  });
}

Bitmap ValueSet::contains(const Array& column) const {
  Bitmap result;
  if (visit_number(*column.type, [&]<class T>(T) { result = find_numbers<T>(column); })) return result;
  if (is_text(column.type->id) || is_bytes(column.type->id))
    return test_valid(column, [&](size_t i) {
      if (column.is_null(i)) return false;
      std::string_view text = column.text(i);
      return (lengths_ >> text.size() % 64 & 1) != 0 && texts_.contains(text);
    });
  std::string key;
  return test_valid(column, [&](size_t i) {
    if (column.is_null(i)) return false;
    key.clear();
    append_row_key(column, i, key);
    return keys_.contains(key);
  });
}

}  // namespace tamber::platform
