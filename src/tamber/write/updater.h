// Rewrites or adds some columns of a fragment, as one more data file beside those that it has.
#pragma once

#include "tamber/dataset/fragment.h"
#include "tamber/write/data_file.h"

namespace tamber {

struct UpdaterOptions {
  // Columns to read: dotted paths, _rowid, _rowaddr. All columns when not given.
  std::optional<std::vector<std::string>> columns = {};
  // The columns to write, with their field ids. Otherwise taken from the first update(), with new ids for new columns.
  SchemaPtr write_schema = nullptr;
  std::optional<uint32_t> batch_size = {};
};

// Call next() and update() in turn, batch by batch, then finish(). The new file has a row for each row of the others:
// for deleted rows, which nobody reads, it repeats a neighbour. One thread at a time.
class Updater {
 public:
  static Result<Updater> open(const FileFragment& fragment, const UpdaterOptions& options = {});

  // The next rows that are not deleted; nothing at the end.
  Result<std::optional<RecordBatch>> next();
  // The new values, one row for each row of the last next().
  Result<> update(const RecordBatch& values);
  // Returns the fragment's record with the new file, or unchanged if nothing was written.
  Result<Fragment> finish();
  // What was written, for UpdaterOptions of the next fragment; null if nothing was.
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
  std::optional<Input> given_;           // the batch that update() is still to be called for
  std::optional<RecordBatch> last_row_;  // of the values
  uint64_t written_ = 0;                 // physical rows
};

}  // namespace tamber
