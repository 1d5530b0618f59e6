// New values for some columns of a fragment, beside the files that it has.
#pragma once

#include "tamber/dataset/fragment.h"
#include "tamber/write/data_file.h"

namespace tamber {

struct UpdaterOptions {
  // Columns to read, dotted paths, and _rowid and _rowaddr; all columns when not given.
  std::optional<std::vector<std::string>> columns = {};
  // What is written, with the ids of its fields. Otherwise the first values say it, and new columns get new ids.
  SchemaPtr write_schema = nullptr;
  std::optional<uint32_t> batch_size = {};
};

// Gives out a fragment's rows batch by batch, takes the new columns' values for each, and writes them as one more data
// file. That file has a row for every row of the others: where rows are deleted it repeats a neighbour, which nobody
// will read. One thread at a time; next() and update() in turn, then finish().
class Updater {
 public:
  static Result<Updater> open(const FileFragment& fragment, const UpdaterOptions& options = {});

  // Rows that are not deleted, of the columns to read; nothing at the end.
  Result<std::optional<RecordBatch>> next();
  // A row for each of those that next() gave last.
  Result<> update(const RecordBatch& values);
  // The fragment's record with the new file; as it was when nothing was written.
  Result<Fragment> finish();
  // What was written, for the next fragment; null when nothing was.
  const SchemaPtr& write_schema() const { return write_schema_; }

 private:
  struct Input {
    RecordBatch batch;
    uint64_t end;  // where in the fragment it ends
  };
  Updater(FileFragment fragment, FragmentReader reader, LookAhead<Input> inputs, SchemaPtr write_schema)
      : fragment_(std::move(fragment)),
        reader_(std::move(reader)),
        inputs_(std::move(inputs)),
        write_schema_(std::move(write_schema)) {}
  Result<> start_file(const ArrowSchema& values);
  Result<> write_up_to(uint64_t end, const RecordBatch& values);

  FileFragment fragment_;
  FragmentReader reader_;
  LookAhead<Input> inputs_;
  SchemaPtr write_schema_;
  std::optional<DataFileWriter> writer_;
  std::optional<Input> given_;           // whose values have not come yet
  std::optional<RecordBatch> last_row_;  // of the values
  uint64_t written_ = 0;                 // physical rows
};

}  // namespace tamber
