// Dictionary columns of format 0.x: all rows of a file share one dictionary.
#pragma once

#include <unordered_map>

#include "platform/arrow/array.h"
#include "platform/base/hash.h"
#include "tamber-core/schema.h"

namespace tamber::v0 {

// Maps the dictionaries of incoming batches to the column's own. New values are appended, so that existing keys stay
// valid. An empty text and null share an entry, as in files.
class ColumnDictionary {
 public:
  ColumnDictionary(TypePtr type, ArrayPtr values) : type_(std::move(type)), values_(std::move(values)) {}

  // The keys of the column's rows in this dictionary. Fails if there are more values than the key type can count.
  Result<Buffer> keys_of(const Array& column);

  // All values so far.
  Result<ArrayPtr> values();

 private:
  Result<uint64_t> key_of(const Array& dictionary, size_t entry);
  size_t size() const { return values_->length + added_.size(); }

  TypePtr type_;
  ArrayPtr values_;
  std::vector<ArrayPtr> added_;                             // one value each
  std::unordered_map<std::string, uint64_t, Hasher> keys_;  // by the value's bytes; empty until it is needed
  // Cache: most batches have the same dictionary as the last one.
  ArrayPtr last_;
  std::vector<uint64_t> last_keys_;
};

}  // namespace tamber::v0
