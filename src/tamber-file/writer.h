// Writing a data file.
#pragma once

#include "tamber-encoding/format.h"
#include "tamber-io/writer.h"

namespace tamber {

struct FileWriterOptions {
  FileVersion version = FileVersion::V2_0;
  uint64_t column_cache_bytes = 8 << 20;  // a page begins when a column has gathered more than this
  uint64_t max_page_bytes = 0;            // 0: TAMBER_FILE_WRITER_MAX_PAGE_BYTES, or 32 MiB
};

struct WrittenFile {
  uint64_t num_rows = 0;
  uint64_t size = 0;
  // Which column of the file holds a field: pairs of field id and column.
  std::vector<std::pair<int32_t, uint32_t>> columns;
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

  // Bytes of the caller's, found again by the number returned.
  Result<uint32_t> add_global_buffer(const Buffer& bytes);
  // The later value of a key wins.
  void add_schema_metadata(std::string key, std::string value);

  uint64_t num_rows() const;
  // The size so far, without what is still gathered.
  uint64_t position() const;

  Result<WrittenFile> finish();

 private:
  struct State;
  explicit FileWriter(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace tamber
