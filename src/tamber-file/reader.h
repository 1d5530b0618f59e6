// Reading a data file.
#pragma once

#include "tamber-core/cache.h"
#include "tamber-encoding/format.h"
#include "tamber-file/row_sizes.h"

namespace tamber {

namespace file::v0 {
class Statistics;
}

// What a file says of itself. Immutable, and worth caching: opening the file again then reads nothing.
struct FileMetadata {
  Schema schema;
  uint64_t num_rows = 0;
  FileVersion version = FileVersion::V2_0;
  const FileFormat* format = nullptr;
  std::shared_ptr<const ColumnReader> columns;
  std::vector<uint64_t> column_sizes;  // the bytes of each column's pages; 0 in version 0.x
  std::vector<ByteRange> global_buffers;
  // Version 0.x: the rows of each batch, and what is known of them.
  std::vector<uint32_t> batch_rows = {};
  std::shared_ptr<const file::v0::Statistics> statistics = {};
  size_t memory = 0;  // roughly, for the budget of a cache
};
using FileMetadataPtr = std::shared_ptr<const FileMetadata>;
inline size_t memory_size(const FileMetadata& metadata) { return metadata.memory; }

// Which columns a read returns, and where the file has them. An immutable value, made once for many reads.
struct FileProjection {
  SchemaPtr schema;
  ArrowSchemaPtr arrow;
  FieldColumns columns;

  // All columns of a file.
  static FileProjection whole(const FileMetadata& file);
  // Some fields of a table, of which the table recorded the columns.
  static FileProjection of(Schema schema, std::span<const int32_t> field_ids, std::span<const int32_t> column_indices);
};

// One batch on its way. read() may be called once, by any thread that may wait; several batches of one read at the same
// time. What lies in the page cache is read and decoded without a thread switch.
struct FileBatch {
  uint32_t num_rows;
  std::move_only_function<Result<RecordBatch>()> read;
};

// Some rows of an open file in batches of one size, the last one of the rest. Pulled by one thread; what was pulled
// does not need this any longer.
class FileRead {
 public:
  // A smaller batch when its size is given.
  std::optional<FileBatch> next(uint32_t most_rows = UINT32_MAX);
  uint64_t num_rows() const { return num_rows_; }

 private:
  friend class FileReader;
  struct Plan;
  std::shared_ptr<const Plan> plan_;
  uint64_t num_rows_ = 0;
  uint64_t at_ = 0;
  size_t range_ = 0;       // of the plan's ranges, the one that the next batch begins in
  uint64_t in_range_ = 0;  // and how far into it
  uint32_t batch_size_ = 0;
};

// An open data file. A value, cheap to copy; any thread may read, and reads may run at the same time.
class FileReader {
 public:
  // Of any version. `fields` are the ids that a table has recorded for the file: some of version 0.x have no schema of
  // their own, and need the table's dictionaries.
  static Result<FileReader> open(const FileScheduler& file, std::span<const int32_t> fields = {});
  // With metadata from an earlier open of the same file.
  FileReader(FileScheduler file, FileMetadataPtr metadata) : file_(std::move(file)), metadata_(std::move(metadata)) {}

  const FileMetadataPtr& metadata() const { return metadata_; }
  uint64_t num_rows() const { return metadata_->num_rows; }
  // Roughly, of these columns. How long texts and lists are, the file tells.
  uint64_t row_bytes(const FileProjection& projection) const;
  // The same page by page.
  RowSizes row_sizes(const FileProjection& projection) const;

  // Rows come in the order of the selection, whatever it is. Smaller priorities are read first; within a read they
  // rise by one a row.
  Result<FileRead> read(const RowSelection& rows, uint32_t batch_size, const FileProjection& projection,
                        uint64_t priority = 0) const;
  // The same rows as one batch.
  Result<RecordBatch> read_all(const RowSelection& rows, const FileProjection& projection, uint64_t priority = 0) const;

  // Version 2.0: parts of lists that are too large to be read whole. The items of all lists of a column are numbered
  // one after the other. Other versions and columns have no such numbers: 0 items.
  uint64_t num_items(std::string_view column) const;
  Result<ArrayPtr> read_items(std::string_view column, RowRange items) const;

  Result<Buffer> global_buffer(uint32_t index) const;

  // Version 0.x: what the file records of its batches, as a file of its own. It has a row for each batch, and for some
  // fields a column that is named by their id: a struct of "null_count", "min_value" and "max_value". Other files, and
  // many of that version, have no such thing.
  Result<std::optional<FileReader>> open_statistics() const;

  // Adds the bytes that pages take in the file to the fields that `sizes` has already. `columns` tells the column of
  // each field; one without a field counts for the field before it.
  void add_storage_sizes(const FieldColumns& columns, std::map<int32_t, uint64_t>& sizes) const;

 private:
  uint64_t column_bytes(const Field& field, uint32_t column) const;

  FileScheduler file_;
  FileMetadataPtr metadata_;
  // Of all reads: one that wants some rows of each batch of another would make a page's dictionary anew each time.
  std::shared_ptr<SharedParts> shared_ = std::make_shared<SharedParts>();
};

}  // namespace tamber
