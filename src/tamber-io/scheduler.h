// Reads of a scan: joined where they are neighbours, split where they are long, ordered by priority, and bounded in
// number. Who reads waits for it; reading ahead is a matter of more threads (BatchTasks::at_once).
//
// Bytes in the system's page cache cost no thread switch and no lock. What must come from a device or over a network is
// read by the I/O pool, and one part of it by the thread that waits.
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
  uint64_t iops = 0;  // after joining and splitting
  uint64_t bytes_read = 0;
};

// One file, seen through a scan's scheduler. A value, cheap to copy; any thread may use it. Ranges may come in any
// order and overlap. Buffers are placed as Reader::read places them, and several may share one block of memory. Smaller
// priorities are read first.
class FileScheduler {
 public:
  const StorePath& path() const { return reader_->path(); }
  uint64_t size() const { return reader_->size(); }
  const ReaderPtr& reader() const { return reader_; }

  Result<std::vector<Buffer>> read(std::span<const ByteRange> ranges, uint64_t priority = 0) const;
  Result<Buffer> read(ByteRange range, uint64_t priority = 0) const;

  // The ranges if they can be had without waiting; nothing if not, and for ranges outside the file. For compute
  // threads.
  std::optional<std::vector<Buffer>> read_now(std::span<const ByteRange> ranges) const;

  // Into memory that the caller uses again and again, which is how to stream through much data: blocks of 64 KiB to
  // 1 MiB stay in the processor's cache. The second form never waits, and says whether it had all the bytes.
  Result<> read_into(uint64_t offset, std::span<uint8_t> into, uint64_t priority = 0) const;
  bool read_into_now(uint64_t offset, std::span<uint8_t> into) const;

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

// The reads of one scan, which share the requests that its store takes at once. A value, cheap to copy; any thread may
// use it.
class ScanScheduler {
 public:
  explicit ScanScheduler(ObjectStorePtr store);

  // All reads of a file with a smaller base priority go before those of the others. `size`, when it is known, may save
  // a request.
  Result<FileScheduler> open(const StorePath& path, uint64_t base_priority = 0,
                             std::optional<uint64_t> size = {}) const;
  // A file that is open already.
  FileScheduler schedule(ReaderPtr file, uint64_t base_priority = 0) const;

  const ObjectStorePtr& store() const { return store_; }
  ReadStatistics statistics() const;

 private:
  ObjectStorePtr store_;
  std::shared_ptr<ReadQueue> queue_;
};

}  // namespace tamber
