// Writes one new data file of a table.
#pragma once

#include "tamber-file/writer.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// Writes a file with a random name into the table's folder `data`. It is not part of the table until a version names
// it. Without a successful finish() nothing is left of it. The store must outlive this object. One thread at a time.
class DataFileWriter {
 public:
  // `batch_rows`: the batch sizes of the fragment's other files, if they are of version 0.x.
  static Result<DataFileWriter> create(const ObjectStore& store, const StorePath& base, Schema schema,
                                       FileVersion version, std::vector<uint32_t> batch_rows = {});

  // Columns are found by name.
  Result<> write(const RecordBatch& batch) { return writer_.write(batch); }
  uint64_t num_rows() const { return writer_.num_rows(); }
  uint64_t position() const { return writer_.position(); }  // bytes so far, without what is still gathered

  // Returns the file's record for the fragment.
  Result<DataFile> finish();
  // The schema for the next file: in version 0.x a column has one dictionary for the whole table, which grows.
  const Schema& schema() const { return schema_; }

 private:
  DataFileWriter(const ObjectStore& store, StorePath path, Schema schema, FileVersion version, FileWriter writer)
      : store_(&store),
        path_(std::move(path)),
        schema_(std::move(schema)),
        version_(version),
        writer_(std::move(writer)) {}

  const ObjectStore* store_;
  StorePath path_;
  Schema schema_;
  FileVersion version_;
  FileWriter writer_;
};

}  // namespace tamber
