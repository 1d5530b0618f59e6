// Data file reader: random access to rows and columns of files of all versions.
#pragma once

#include "tamber-core/cache.h"
#include "tamber-encoding/format.h"
#include "tamber-file/row_sizes.h"

namespace tamber {

namespace file::v0 {
class Statistics;
}

// The metadata of a file. Immutable. If it is cached, opening the file again reads nothing.
struct FileMetadata {
  Schema schema;
  uint64_t num_rows = 0;
  FileVersion version = FileVersion::V2_0;
  const FileFormat* format = nullptr;
  std::shared_ptr<const ColumnReader> columns;
  std::vector<uint64_t> column_sizes;  // the bytes of the pages of each column; 0 in version 0.x
  std::vector<ByteRange> global_buffers;
  // Version 0.x: the number of rows in each batch, and zone maps if the file has them.
  std::vector<uint32_t> batch_rows = {};
  std::shared_ptr<const file::v0::Statistics> statistics = {};
  size_t memory = 0;  // estimated size in bytes, for cache budgets
};
using FileMetadataPtr = std::shared_ptr<const FileMetadata>;
inline size_t memory_size(const FileMetadata& metadata) { return metadata.memory; }

// Projection: the columns that a read returns, and where the file has them. An immutable value, made once for many
// reads.
struct FileProjection {
  SchemaPtr schema;
  ArrowSchemaPtr arrow;
  FieldColumns columns;

  // All columns of a file.
  static FileProjection whole(const FileMetadata& file);
  // Some fields of a table. `field_ids` and `column_indices` are those of the file's record in the manifest.
  static FileProjection of(Schema schema, std::span<const int32_t> field_ids, std::span<const int32_t> column_indices);
};

// A batch that is not read yet. Call read() once, on a thread that may block. Several batches can be read in parallel.
// If the page cache has all bytes, there is no thread switch.
struct FileBatch {
  uint32_t num_rows;
  std::move_only_function<Result<RecordBatch>()> read;
};

// A sequence of batches, all of the same size but for the last. next() is called by one thread; the batches that it
// returned stay valid without this object.
class FileRead {
 public:
  // `max_rows` can make this batch smaller than the others. Returns nullopt at the end.
  std::optional<FileBatch> next(uint32_t max_rows = UINT32_MAX);
  uint64_t num_rows() const { return num_rows_; }

 private:
  friend class FileReader;
  struct Plan;
  std::shared_ptr<const Plan> plan_;
  uint64_t num_rows_ = 0;
  uint64_t at_ = 0;
  size_t range_ = 0;       // the next batch begins in this range of the plan,
  uint64_t in_range_ = 0;  // at this row of it
  uint32_t batch_size_ = 0;
};

// An open data file. A value, cheap to copy; any thread may read, and reads may run at the same time.
class FileReader {
 public:
  // Opens a file of any version. `fields`: the field ids that the manifest records for the file. Some files of version
  // 0.x need them, since they have no schema; and with them, dictionaries are not read: those of the table are used.
  static Result<FileReader> open(const FileScheduler& file, std::span<const int32_t> fields = {});
  // Opens a file with cached metadata.
  FileReader(FileScheduler file, FileMetadataPtr metadata) : file_(std::move(file)), metadata_(std::move(metadata)) {}

  const FileMetadataPtr& metadata() const { return metadata_; }
  uint64_t num_rows() const { return metadata_->num_rows; }
  // The estimated average size of a row of these columns in memory.
  uint64_t row_bytes(const FileProjection& projection) const;
  // The same for each page.
  RowSizes row_sizes(const FileProjection& projection) const;

  // Returns rows in the order of the selection. Reads with a smaller priority number come first; it rises by one for
  // each row.
  Result<FileRead> read(const RowSelection& rows, uint32_t batch_size, const FileProjection& projection,
                        uint64_t priority = 0) const;
  // The same rows as one batch.
  Result<RecordBatch> read_all(const RowSelection& rows, const FileProjection& projection, uint64_t priority = 0) const;

  // Version 2.0: parts of lists that are too large to be read whole. The items of all lists of a column are numbered
  // one after the other. Other versions and columns have no such numbers: 0 items.
  uint64_t num_items(std::string_view column) const;
  Result<ArrayPtr> read_items(std::string_view column, RowRange items) const;

  Result<Buffer> global_buffer(uint32_t index) const;

  // Zone maps of version 0.x, as a file of their own: a row for each batch, and for some fields a column, named by the
  // field's id, which is a struct of "null_count", "min_value" and "max_value". Returns nullopt if the file has none.
  Result<std::optional<FileReader>> open_statistics() const;

  // Adds the size of each column's pages to its field in `sizes`; fields that `sizes` doesn't have are skipped. A
  // column without a field in `columns` counts for the field before it.
  void add_storage_sizes(const FieldColumns& columns, std::map<int32_t, uint64_t>& sizes) const;

 private:
  uint64_t column_bytes(const Field& field, uint32_t column) const;

  FileScheduler file_;
  FileMetadataPtr metadata_;
  // Shared by all reads: late materialization reads a few rows at a time, and would decode a page's dictionary each
  // time.
  std::shared_ptr<SharedParts> shared_ = std::make_shared<SharedParts>();
};

}  // namespace tamber
