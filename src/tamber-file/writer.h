// Data file writer.
#pragma once

#include "platform/base/memory_budget.h"
#include "tamber-encoding/format.h"
#include "tamber-io/writer.h"

namespace tamber {

struct FileWriterOptions {
  FileVersion version = FileVersion::V2_0;
  uint64_t column_cache_bytes = 8 << 20;  // a page ends when its column has buffered more than this
  uint64_t max_page_bytes = 0;            // 0: TAMBER_FILE_WRITER_MAX_PAGE_BYTES, or 32 MiB
  // Version 0.x: the number of rows in each batch; the last number is used for all further batches. No number may be 0.
  // If empty, each write() makes a batch.
  std::vector<uint32_t> batch_rows = {};
  // Version 2.x: memory budget for buffered columns. When it is used up, the largest pages are written earlier. Null:
  // writer_memory().
  std::shared_ptr<MemoryPool> memory = {};
  // Version 0.x: ids of the fields that get zone maps, with all their children; nullopt: all fields.
  std::optional<std::vector<int32_t>> statistics_fields = {};
};

struct WrittenFile {
  uint64_t num_rows = 0;
  uint64_t size = 0;
  std::vector<std::pair<int32_t, uint32_t>> columns;  // field id and column number
  Schema schema = {};  // version 0.x: with its dictionaries, which further files of the table must extend
};

// Writes batches to one data file. Pages are encoded on all cores while earlier ones are written. The file appears in
// finish(); if the writer is destroyed before that, nothing is left. After an error it can only be destroyed. Used by
// one thread at a time.
class FileWriter {
 public:
  // Fails if the version can't store the schema. All fields must have ids.
  static Result<FileWriter> create(ObjectWriter object, Schema schema, FileWriterOptions options = {});
  FileWriter(FileWriter&&) noexcept;
  ~FileWriter();

  // Matches columns by name, and ignores those that the schema doesn't have.
  Result<> write(const RecordBatch& batch);
  // Version 2.0: writes a list that is too large for memory in parts. Appends items to the list column `column`; the
  // lists that they belong to come in a later batch, as an array with offsets but without children.
  Result<> write_items(std::string_view column, const ArrayPtr& items);

  // Adds a buffer of the caller's, and returns its number for FileReader::global_buffer(). In version 0.x buffers have
  // no numbers: use the position() before the call.
  Result<uint32_t> add_global_buffer(const Buffer& bytes);
  // Replaces an existing value of the key.
  void add_schema_metadata(std::string key, std::string value);

  uint64_t num_rows() const;
  // The size of the file so far, without buffered rows.
  uint64_t position() const;

  Result<WrittenFile> finish();

  class Frame;  // see frame.h

 private:
  explicit FileWriter(std::unique_ptr<Frame> frame);
  std::unique_ptr<Frame> frame_;
};

}  // namespace tamber
