#include "tamber/write/data_file.h"

#include "platform/base/random.h"

namespace tamber {

Result<DataFileWriter> DataFileWriter::create(const ObjectStore& store, const StorePath& base, Schema schema,
                                              FileVersion version) {
  std::string name = make_uuid_text() + ".tamber";
  FileWriter writer = TRY(FileWriter::create(store.create(base.child("data").child(name)), std::move(schema),
                                             {.version = resolve(version)}));
  return DataFileWriter(std::move(name), resolve(version), std::move(writer));
}

Result<DataFile> DataFileWriter::finish() {
  WrittenFile written = TRY(writer_.finish());
  DataFile file{.path = name_, .version = numbers_of(version_), .size = written.size};
  for (auto& [field, column] : written.columns) {
    file.fields.push_back(field);
    file.column_indices.push_back(static_cast<int32_t>(column));
  }
  return file;
}

}  // namespace tamber
