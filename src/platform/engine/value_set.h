#pragma once

#include <unordered_set>

#include "platform/arrow/compute.h"
#include "platform/base/hash.h"

namespace tamber::platform {

// Hash set of values, for IN lists. Equality as in compare(): -0.0 is 0.0, NaN is NaN.
class ValueSet {
 public:
  // One column of values, of any type but a dictionary. Nulls are left out.
  explicit ValueSet(ArrayPtr values);
  ValueSet(const ValueSet&) = delete;

  // One bit for each row of a column of the same type; clear for nulls.
  Bitmap contains(const Array& column) const;

 private:
  template <class T>
  void add_numbers();
  template <class T>
  Bitmap find_numbers(const Array& column) const;

  ArrayPtr values_;
  // Integers in a small range: a bitmap that starts at `least_`.
  std::vector<uint64_t> dense_;
  uint64_t least_ = 0;
  // Other numbers of up to 8 bytes: a hash table of their bits with linear probing; 0 is an empty slot.
  std::vector<uint64_t> table_;
  int shift_ = 0;  // from a hash to the place in the table
  bool has_zero_ = false;
  std::unordered_set<std::string_view, Hasher> texts_;
  uint64_t lengths_ = 0;  // a bit for each length of a text, modulo 64: most others need no hash
  std::unordered_set<std::string, Hasher> keys_;  // all other types
};

}  // namespace tamber::platform
