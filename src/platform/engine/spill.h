// Spill to disk: for operators whose rows don't fit into their memory budget.
#pragma once

#include "platform/arrow/ipc.h"
#include "platform/base/memory_budget.h"

namespace tamber::platform {

// RAII reservation in a memory pool.
class Reservation {
 public:
  explicit Reservation(std::shared_ptr<MemoryPool> pool) : pool_(std::move(pool)) {}
  Reservation(const Reservation&) = delete;
  ~Reservation() { release(); }
  // False when the pool has no more; without a pool there is no limit.
  bool grow(size_t bytes) {
    if (pool_ && !pool_->reserve(bytes)) return false;
    bytes_ += bytes;
    return true;
  }
  void release() {
    if (pool_) pool_->release(bytes_);
    bytes_ = 0;
  }

 private:
  std::shared_ptr<MemoryPool> pool_;
  size_t bytes_ = 0;
};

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
