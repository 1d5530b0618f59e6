/*
 * Opens a randomly named file under the table's base path and, when writing ends, closes it and
 * turns the writer's result into the record a fragment keeps. Call finish() last: it ends the
 * inner writer and may replace the schema that the next file starts from.
 */
#include "tamber/write/data_file.h"

#include "platform/base/random.h"
#include "tamber-table/paths.h"

namespace tamber {

// Rows of a batch in files of version 0.x.
constexpr uint32_t kBatchRows = 1024;

Result<DataFileWriter> DataFileWriter::create(const ObjectStore& store, const StorePath& base, Schema schema,
                                              FileVersion version, std::vector<uint32_t> batch_rows) {
  StorePath path = data_file_path(base, make_uuid_text() + ".tamber");
  // Zero sizes are dropped first, so {0, 512} becomes {512}, while {0} or an empty list falls back
  // to {1024}.
  std::erase(batch_rows, 0u);
  if (batch_rows.empty()) batch_rows.push_back(kBatchRows);
  FileWriter writer = TRY(FileWriter::create(store.create(path), schema,
                                             {.version = resolve(version), .batch_rows = std::move(batch_rows)}));
  return DataFileWriter(store, std::move(path), std::move(schema), resolve(version), std::move(writer));
}

Result<DataFile> DataFileWriter::finish() {
  auto finished = writer_.finish();
  if (!finished) (void)store_->remove(path_);  // only the answer may have been lost
  WrittenFile written = TRY(std::move(finished));
  DataFile file{.path = std::string(path_.name()), .version = numbers_of(version_), .size = written.size};
  const FileFormat& format = *TRY(find_format(version_));
  for (auto& [field, column] : written.columns) {
    file.fields.push_back(field);
    // Where filled, column_indices runs parallel to fields; for other formats it stays empty.
    if (format.records_columns) file.column_indices.push_back(static_cast<int32_t>(column));
  }
  if (format.shares_dictionaries) schema_ = std::move(written.schema);
  return file;
}

}  // namespace tamber
