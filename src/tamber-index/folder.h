// The folder that holds the files of one index.
#pragma once

#include "tamber-file/reader.h"
#include "tamber-file/writer.h"

namespace tamber {

// The store, path and cache of one index. The files are data files of version 2.0, whatever version the table uses;
// only legacy indexes have older ones. A value, cheap to copy.
struct IndexFolder {
  ObjectStorePtr store;
  StorePath path;
  Cache cache;  // for data read from the folder: pages, partitions, posting lists

  Result<FileWriter> create(std::string_view name, const ArrowSchema& columns, FileWriterOptions options = {}) const;
  // Index files stay open for long, so they share a limited number of file descriptors: see open_for_long().
  Result<FileReader> open(std::string_view name) const;
  Result<FileScheduler> open_file(std::string_view name) const;
};

// Reads the named columns of a file.
Result<RecordBatch> read_columns(const FileReader& file, std::initializer_list<std::string> names,
                                 const RowSelection& rows = {});

}  // namespace tamber
