// Writing a data file.
#pragma once

#include "platform/base/memory_budget.h"
#include "tamber-encoding/format.h"
#include "tamber-io/writer.h"

namespace tamber {

struct FileWriterOptions {
  FileVersion version = FileVersion::V2_0;
  uint64_t column_cache_bytes = 8 << 20;  // a page begins when a column has gathered more than this
  uint64_t max_page_bytes = 0;            // 0: TAMBER_FILE_WRITER_MAX_PAGE_BYTES, or 32 MiB
  // Version 0.x instead: how many rows each of its batches has, none without any, the last number for all that follow.
  // When nothing is given, what one write() brings is a batch.
  std::vector<uint32_t> batch_rows = {};
  // Version 2.x: for what all columns gather. When it is used up, the fullest get their pages earlier. Null:
  // writer_memory().
  std::shared_ptr<MemoryPool> memory = {};
  // Version 0.x: ids of the fields that get page statistics (zone maps), with all their children. All when not given.
  std::optional<std::vector<int32_t>> statistics_fields = {};
};

struct WrittenFile {
  uint64_t num_rows = 0;
  uint64_t size = 0;
  // Which column of the file holds a field: pairs of field id and column.
  std::vector<std::pair<int32_t, uint32_t>> columns;
  Schema schema = {};  // of version 0.x, whose dictionaries other files of the table have to go on with
};

// Turns batches into one data file. Pages are encoded on all cores while earlier ones are written. Nobody sees the file
// before finish(); dropped before that, nothing is left of it. After an error only dropping it is possible. One thread
// at a time.
class FileWriter {
 public:
  // Refuses what is not storable before anything is written. Every field of the schema has its id.
  static Result<FileWriter> create(ObjectWriter object, Schema schema, FileWriterOptions options = {});
  FileWriter(FileWriter&&) noexcept;
  ~FileWriter();

  // Columns are found by name; more of them than the schema has are left out.
  Result<> write(const RecordBatch& batch);
  // Version 2.0: writes a list that is too large for memory in parts. Appends items to the list column `column`; the
  // lists that they belong to come in a later batch, as an array with offsets but without children.
  Result<> write_items(std::string_view column, const ArrayPtr& items);

  // Bytes of the caller's, found again by the number returned; in files of version 0.x, where no buffer has a number,
  // by the position() that they begin at.
  Result<uint32_t> add_global_buffer(const Buffer& bytes);
  // The later value of a key wins.
  void add_schema_metadata(std::string key, std::string value);

  uint64_t num_rows() const;
  // The size so far, without what is still gathered.
  uint64_t position() const;

  Result<WrittenFile> finish();

  class Frame;  // what is around the pages; frame.h

 private:
  explicit FileWriter(std::unique_ptr<Frame> frame);
  std::unique_ptr<Frame> frame_;
};

}  // namespace tamber
