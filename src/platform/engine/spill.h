#pragma once

#include "platform/arrow/ipc.h"

namespace tamber::platform {

// Batches put aside on disk until they are read back, once and in order. The file has no name, so it is gone with its
// owner, however the process ends.
class SpillFile {
 public:
  static Result<SpillFile> create(const std::string& directory, ArrowSchemaPtr schema);
  SpillFile(SpillFile&&) noexcept;
  ~SpillFile();

  Result<> write(const RecordBatch& batch);
  // Ends writing. The stream keeps the file.
  Result<BatchStreamPtr> read() &&;

 private:
  struct File;
  SpillFile(std::shared_ptr<File> file, ArrowSchemaPtr schema);
  Result<> append(const Buffer& bytes);

  std::shared_ptr<File> file_;
  IpcStreamWriter writer_;
};

}  // namespace tamber::platform
