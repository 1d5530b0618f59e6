// Builds a column from pieces of other columns.
#pragma once

#include <string>
#include <unordered_map>

#include "platform/arrow/builder.h"
#include "platform/base/hash.h"

namespace tamber::platform {

// A hash map from entries of several dictionaries to keys of a merged one. Refers to the entries, since copies of long
// texts take long: the dictionaries must outlive it.
class EntryMap {
 public:
  // Returns the key of an equal entry. If there is none, adds this one with `key`.
  uint64_t find_or_add(const Array& dictionary, uint64_t at, uint64_t key);

 private:
  struct Entry {
    const Array* dictionary;
    uint64_t at, hash, key;
  };
  MutableBuffer entries_;  // of type Entry; a buffer, since new memory is slow
  MutableBuffer slots_;    // open addressing: positions in `entries_` as uint32_t, from 1 on; at most half are used
};

// Appends runs of rows from columns of one type, whatever the type. Basis of concat and interleave, and of take and
// filter for nested columns. Not usable after an error.
class ColumnAppender {
 public:
  explicit ColumnAppender(TypePtr type);

  // Room for this many more rows of fixed width.
  void reserve(size_t rows);
  Result<> append(const Array& from, size_t start, size_t count);
  void append_nulls(size_t count);
  size_t length() const { return validity_.length(); }
  ArrayPtr finish() &&;

 private:
  // Dictionary unification. The first dictionary is kept; keys of other dictionaries are mapped to equal entries in it,
  // or to new entries that are appended on first use.
  struct Merged {
    ArrayPtr first;
    std::unique_ptr<ColumnAppender> all;  // null until there is a second one; the first's entries, then new ones
    EntryMap entries;                     // of `all`
    std::vector<ArrayPtr> kept;           // the dictionaries that `entries` refers to
    ArrayPtr from;                        // the dictionary that `keys` maps
    std::vector<uint64_t> keys;
    // Sparse mapping, for short runs from large dictionaries that alternate: only the keys that were used.
    std::unordered_map<ArrayPtr, std::unordered_map<uint64_t, uint64_t>> met;
  };

  template <class Offset>
  Result<> append_offsets(const Array& from, size_t start, size_t count, size_t& first, size_t& items);
  Result<> append_keys(const Array& from, size_t start, size_t count);
  Result<uint64_t> merged_key(const ArrayPtr& dictionary, uint64_t key);

  TypePtr type_;
  Layout layout_;
  ValidityBuilder validity_;
  MutableBuffer values_;
  BitmapBuilder bits_;
  MutableBuffer bytes_;
  std::vector<ColumnAppender> children_;
  std::unique_ptr<Merged> dictionary_;
};

// Row encoding, for hash tables with rows as keys: two rows of one type have equal bytes exactly if they are equal.
// Dictionary keys are resolved. FloatKey::Value compares floats by value (-0.0 equals 0.0, all NaNs are equal);
// FloatKey::Bits compares their bits, for callers that keep one row in place of both.
enum class FloatKey : uint8_t { Value, Bits };
void append_row_key(const Array& array, size_t row, std::string& key, FloatKey floats = FloatKey::Value);

}  // namespace tamber::platform
