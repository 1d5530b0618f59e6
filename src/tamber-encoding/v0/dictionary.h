// The one dictionary that a column has in a file of the 0.x format.
#pragma once

#include <unordered_map>

#include "platform/arrow/array.h"
#include "tamber-core/schema.h"

namespace tamber::v0 {

// Rows come with dictionaries of their own. Their values are looked up in the column's, or added behind its last, so
// that older keys keep their meaning. An empty text and a null share an entry, as they do in files.
class ColumnDictionary {
 public:
  ColumnDictionary(TypePtr type, ArrayPtr values) : type_(std::move(type)), values_(std::move(values)) {}

  // What stands for the rows of a column. Fails when the key type can't count all values.
  Result<Buffer> keys_of(const Array& column);

  // All values so far.
  Result<ArrayPtr> values();

 private:
  Result<uint64_t> key_of(const Array& dictionary, size_t entry);
  size_t size() const { return values_->length + added_.size(); }

  TypePtr type_;
  ArrayPtr values_;
  std::vector<ArrayPtr> added_;                     // one value each
  std::unordered_map<std::string, uint64_t> keys_;  // by the value's bytes; empty until it is needed
  // Mostly the same dictionary comes again.
  ArrayPtr last_;
  std::vector<uint64_t> last_keys_;
};

// The schema with all values that these rows bring in its dictionaries: several files can then be written from them at
// the same time.
Result<Schema> with_dictionaries(Schema schema, std::span<const RecordBatch> rows);

}  // namespace tamber::v0
