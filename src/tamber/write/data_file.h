// New data files.
#pragma once

#include "tamber-file/writer.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// One new file in a table's folder data, under a name that nobody else has. Not part of the table before a version
// names it; dropped without finish(), or when that fails, it leaves nothing. The store must outlive it. One thread at a
// time.
class DataFileWriter {
 public:
  // `batch_rows` are those of the fragment's other files, where it has some of version 0.x.
  static Result<DataFileWriter> create(const ObjectStore& store, const StorePath& base, Schema schema,
                                       FileVersion version, std::vector<uint32_t> batch_rows = {});

  // Columns are found by name.
  Result<> write(const RecordBatch& batch) { return writer_.write(batch); }
  uint64_t num_rows() const { return writer_.num_rows(); }
  uint64_t position() const { return writer_.position(); }  // bytes so far, without what is still gathered

  // The record of the file, for a fragment.
  Result<DataFile> finish();
  // The schema for files to come. Version 0.x has one dictionary for each column of a table, which grows.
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
