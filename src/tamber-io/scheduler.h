// I/O scheduler of a scan: coalesces neighbouring reads, splits long ones, orders them by priority and limits how many
// run at once. Calls block; prefetch comes from running more tasks in parallel (BatchTasks::at_once).
//
// Reads from the system's page cache need no thread switch and no lock. Other reads run on the I/O pool, one of them on
// the calling thread.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "tamber-io/object_store.h"

namespace tamber {

class ReadQueue;
struct ReadRequest;

struct ReadStatistics {
  uint64_t requests = 0;
  uint64_t iops = 0;  // after coalescing and splitting
  uint64_t bytes_read = 0;
};

// One file, read through a scan's scheduler. A value, cheap to copy; thread-safe. Ranges may come in any order and
// overlap. Buffers are aligned as by Reader::read, and several may share one block of memory. Smaller priorities are
// read first.
class FileScheduler {
 public:
  const StorePath& path() const { return reader_->path(); }
  uint64_t size() const { return reader_->size(); }
  const ReaderPtr& reader() const { return reader_; }

  Result<std::vector<Buffer>> read(std::span<const ByteRange> ranges, uint64_t priority = 0) const;
  Result<Buffer> read(ByteRange range, uint64_t priority = 0) const;

  // Non-blocking, for compute threads: the ranges if they are in memory or in the page cache; otherwise nullopt, also
  // for ranges outside the file.
  std::optional<std::vector<Buffer>> try_read(std::span<const ByteRange> ranges) const;

  // Reads into memory that the caller reuses, for streaming through much data: blocks of 64 KiB to 1 MiB stay in the
  // CPU cache. The second form never blocks, and returns whether it got all the bytes.
  Result<> read_into(uint64_t offset, std::span<uint8_t> into, uint64_t priority = 0) const;
  bool try_read_into(uint64_t offset, std::span<uint8_t> into) const;

 private:
  friend class ScanScheduler;
  FileScheduler(ReaderPtr reader, std::shared_ptr<ReadQueue> queue, uint64_t block_size, uint64_t base_priority)
      : reader_(std::move(reader)), queue_(std::move(queue)), block_size_(block_size), base_priority_(base_priority) {}

  Result<std::shared_ptr<ReadRequest>> prepare(std::span<const ByteRange> ranges) const;
  Result<> finish(const std::shared_ptr<ReadRequest>& request, uint64_t priority) const;

  ReaderPtr reader_;
  std::shared_ptr<ReadQueue> queue_;
  uint64_t block_size_;
  uint64_t base_priority_;
};

// Scheduler of one scan, whose reads share the store's limit of concurrent requests. A value, cheap to copy;
// thread-safe.
class ScanScheduler {
 public:
  explicit ScanScheduler(ObjectStorePtr store);

  // Files with a smaller base priority are read first. `size`, if it is known, may save a request.
  Result<FileScheduler> open(const StorePath& path, uint64_t base_priority = 0,
                             std::optional<uint64_t> size = {}) const;
  // The same for a file that is open already.
  FileScheduler schedule(ReaderPtr file, uint64_t base_priority = 0) const;

  const ObjectStorePtr& store() const { return store_; }
  ReadStatistics statistics() const;

 private:
  ObjectStorePtr store_;
  std::shared_ptr<ReadQueue> queue_;
};

}  // namespace tamber
