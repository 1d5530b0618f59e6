#pragma once

#include "platform/arrow/ipc.h"

namespace tamber::platform {

// Spill file: batches on disk that are read back once, in order. The file has no name, so it disappears with its owner,
// even after a crash.
class SpillFile {
 public:
  static Result<SpillFile> create(const std::string& directory, ArrowSchemaPtr schema);
  SpillFile(SpillFile&&) noexcept;
  ~SpillFile();

  Result<> write(const RecordBatch& batch);
  // Ends writing and reads the batches back. The stream owns the file.
  Result<BatchStreamPtr> read() &&;

 private:
  struct File;
  SpillFile(std::shared_ptr<File> file, ArrowSchemaPtr schema);
  Result<> append(const Buffer& bytes);

  std::shared_ptr<File> file_;
  IpcStreamWriter writer_;
};

}  // namespace tamber::platform
