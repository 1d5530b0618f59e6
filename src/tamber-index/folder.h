// Where an index lies.
#pragma once

#include "tamber-file/reader.h"
#include "tamber-file/writer.h"

namespace tamber {

// The folder of one index. Its files are data files of version 2.0, whatever the table's are, but for those of indexes
// that are older than that. A value, cheap to copy.
struct IndexFolder {
  ObjectStorePtr store;
  StorePath path;
  Cache cache;  // for what was read of it: pages, partitions, posting lists

  Result<FileWriter> create(std::string_view name, const ArrowSchema& columns, FileWriterOptions options = {}) const;
  // Open indexes keep their files, but not the descriptors: see open_for_long().
  Result<FileReader> open(std::string_view name) const;
  Result<FileScheduler> open_file(std::string_view name) const;
};

// Some columns of a file, by their names.
Result<RecordBatch> read_columns(const FileReader& file, std::initializer_list<std::string> names,
                                 const RowSelection& rows = {});

}  // namespace tamber
