// Container format of data files: everything around the pages. It differs between versions 0.x and 2.x. Internal to
// FileWriter.
#pragma once

#include "tamber-file/writer.h"

namespace tamber {

class FileWriter::Frame {
 public:
  Frame(ObjectWriter object, Schema schema) : object(std::move(object)), schema(std::move(schema)) {}
  virtual ~Frame() = default;

  // `fields`: an array of `rows` rows for each field of the schema. There is at least one row.
  virtual Result<> write(std::span<const ArrayPtr> fields, size_t rows) = 0;
  // See FileWriter::write_items().
  virtual Result<> write_items(size_t /*field*/, const ArrayPtr& /*items*/) {
    return fail(kNotSupported, "files of version 0.x don't take the items of a list in parts");
  }
  virtual Result<uint32_t> add_global_buffer(const Buffer& bytes) = 0;
  // Sets all members but num_rows.
  virtual Result<WrittenFile> finish() = 0;

  ObjectWriter object;
  Schema schema;
  uint64_t num_rows = 0;
  std::optional<Error> failure = {};
};

}  // namespace tamber
