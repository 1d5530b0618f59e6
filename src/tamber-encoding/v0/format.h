// Data files of the 0.x format: rows come in batches of any size, and each field that has values has one page for each
// batch. Texts lie where numbers in their page say, counted from the file's first byte, so pages are written in order
// and not encoded ahead.
#pragma once

#include "tamber-encoding/format.h"
#include "tamber-encoding/v0/dictionary.h"
#include "tamber-io/plain_values.h"
#include "tamber-io/writer.h"

namespace tamber::v0 {

// Columns are the schema's fields in the order of their ids. Its functions to read and write pages are null: other
// files are made otherwise, see below.
extern const FileFormat kFormat;

// Where the pages of a file lie.
struct PageTable {
  struct Page {
    uint64_t position = 0;
    uint64_t length = 0;  // in values; lists have one more than rows, which is where the last one ends
  };
  std::vector<uint64_t> batch_offsets = {0};  // the rows before each batch, and at last all rows
  std::vector<int32_t> fields;                // the columns' ids in the file, ascending
  Buffer pages;  // for each id from the first to the last, used or not: the Page of each batch

  size_t num_batches() const { return batch_offsets.size() - 1; }
  // A page that the table does not have is empty.
  Page find(uint32_t column, size_t batch) const;
};

std::unique_ptr<ColumnReader> read_pages(PageTable table, uint64_t file_size);

// Writes batches one after the other, and then the table of their pages. One thread at a time.
class PageWriter {
 public:
  explicit PageWriter(Schema schema);

  // Refuses other types than the field's, and nulls of all but texts.
  static Result<> check(const Field& field, const Array& array);

  // An array that was checked for each field.
  Result<> write(std::span<const ArrayPtr> fields, ObjectWriter& object);
  // Returns where in the file the table begins.
  Result<uint64_t> finish(ObjectWriter& object) const;

  // With all values that dictionary columns have had: those that the schema began with, and behind them what rows
  // brought. Other files of the table need them too.
  Result<Schema> schema();

 private:
  Result<> write(const Field& field, const ArrayPtr& array, ObjectWriter& object);
  Result<> append(const Field& field, uint64_t length, const EncodedValues& values, ObjectWriter& object);

  Schema schema_;
  std::map<int32_t, ColumnDictionary> dictionaries_;
  int32_t first_field_ = 0, last_field_ = -1;
  std::vector<std::vector<PageTable::Page>> batches_;  // of each, a page for every id from the first to the last
};

}  // namespace tamber::v0
