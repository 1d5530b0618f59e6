// Spill to disk: for operators whose rows don't fit into their memory budget (platform/base/memory_budget.h).
#pragma once

#include "platform/arrow/ipc.h"

namespace tamber::platform {

// Batches on disk that are read back in order. The file has no name, so it disappears with its owner, even after a
// crash.
class SpillFile {
 public:
  static Result<SpillFile> create(const std::string& directory, ArrowSchemaPtr schema);
  SpillFile(SpillFile&&) noexcept;
  ~SpillFile();

  Result<> write(const RecordBatch& batch);
  // Ends writing and reads the batches back from the first on. May be called again; the streams share the file.
  Result<BatchStreamPtr> read();

 private:
  struct File;
  SpillFile(std::shared_ptr<File> file, ArrowSchemaPtr schema);
  Result<> append(const Buffer& bytes);

  std::shared_ptr<File> file_;
  IpcStreamWriter writer_;
  bool finished_ = false;
};

}  // namespace tamber::platform
