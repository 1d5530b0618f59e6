// File format 0.x: rows are stored in batches of any size, with one page for each column and batch. Pages of text hold
// absolute positions in the file, so they are encoded while they are written, not in parallel.
#pragma once

#include "tamber-encoding/format.h"
#include "tamber-encoding/v0/dictionary.h"
#include "tamber-io/plain_values.h"
#include "tamber-io/writer.h"

namespace tamber::v0 {

// Columns are all fields of the schema in the order of their ids. `read` and `write` are null: read_pages() and
// PageWriter take their place.
extern const FileFormat kFormat;

// Whether columns of this type can have nulls: only those of text and binary can.
bool keeps_nulls(const DataType& type);

// The positions of all pages of a file.
struct PageTable {
  struct Page {
    uint64_t position = 0;
    uint64_t length = 0;  // in values; for lists, the number of offsets: one more than there are rows
  };
  std::vector<uint64_t> batch_offsets = {0};  // the first row of each batch, then the number of rows
  std::vector<int32_t> fields;                // the field ids of the columns, ascending
  Buffer pages;  // the Page of each batch, for each id from the first to the last, used or not

  size_t num_batches() const { return batch_offsets.size() - 1; }
  // Returns an empty page if the table doesn't have it.
  Page find(uint32_t column, size_t batch) const;
};

std::unique_ptr<ColumnReader> read_pages(PageTable table, uint64_t file_size);

// Writes batches, and then the page table. Used by one thread at a time.
class PageWriter {
 public:
  explicit PageWriter(Schema schema);

  // Fails if the array has another type than the field, or has nulls and is no text: this format can't store them.
  static Result<> check(const Field& field, const Array& array);

  // `fields`: an array for each field, which passed check().
  Result<> write(std::span<const ArrayPtr> fields, ObjectWriter& object);
  // Returns the position of the page table in the file.
  Result<uint64_t> finish(ObjectWriter& object) const;

  // The schema with the dictionaries as they are now: their first values, followed by those that rows added. Further
  // files of the table must begin with them.
  Result<Schema> schema();

 private:
  Result<> write(const Field& field, const ArrayPtr& array, ObjectWriter& object);
  Result<> append(const Field& field, uint64_t length, const EncodedValues& values, ObjectWriter& object);

  Schema schema_;
  std::map<int32_t, ColumnDictionary> dictionaries_;
  int32_t first_field_ = 0, last_field_ = -1;
  std::vector<std::vector<PageTable::Page>> batches_;  // for each batch, the pages of all ids from first to last
};

}  // namespace tamber::v0
