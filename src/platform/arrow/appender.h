// Columns put together from pieces of other columns.
#pragma once

#include <string>
#include <unordered_map>

#include "platform/arrow/builder.h"

namespace tamber::platform {

// Collects runs of rows from columns of one type, whatever the type. concat, interleave, and take and filter of nested
// columns are this with different runs. After an error the appender is of no more use.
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
  // Dictionaries that differ are merged as their entries are used: the first is kept as it is, and others' keys are
  // mapped to equal entries of it, or to entries added behind.
  struct Merged {
    ArrayPtr first;
    std::unique_ptr<ColumnAppender> all;  // once there is a second one: the first's entries, then new ones
    std::unordered_map<std::string, uint64_t> entries;  // row bytes to key
    ArrayPtr from;                                      // the dictionary that `keys` maps
    std::vector<uint64_t> keys;
    // For short runs from large dictionaries, which may take turns: only the keys that were met.
    std::unordered_map<ArrayPtr, std::unordered_map<uint64_t, uint64_t>> met;
  };

  template <class Offset>
  Result<> append_offsets(const Array& from, size_t start, size_t count, size_t& first, size_t& items);
  Result<> append_keys(const Array& from, size_t start, size_t count);
  Result<uint64_t> merged_key(const Array& dictionary, uint64_t key);

  TypePtr type_;
  Layout layout_;
  ValidityBuilder validity_;
  MutableBuffer values_;
  BitmapBuilder bits_;
  MutableBuffer bytes_;
  std::vector<ColumnAppender> children_;
  std::unique_ptr<Merged> dictionary_;
};

// Appends bytes that are equal for two rows of one type exactly when the rows are: what hash tables of rows use as
// keys. Dictionaries as what their keys mean. Floats are compared by value, -0.0 as 0.0 and every NaN alike, or by
// their bits: where one row shall stand for both.
enum class FloatKey : uint8_t { Value, Bits };
void append_row_key(const Array& array, size_t row, std::string& key, FloatKey floats = FloatKey::Value);

}  // namespace tamber::platform
