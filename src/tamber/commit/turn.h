// A queue for the writers of one table on a local disk, in any process (advisory locks).
#pragma once

#include "platform/store/folder_lock.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// The turn of one write; the destructor ends it. It only saves work under contention: the create-only put decides who
// publishes a version. A writer stops waiting after 5 s, or if nobody has published a version for a second: the process
// that has the turn may be suspended, so this one doesn't queue for this table for the next 10 s. There is no queue in
// buckets, nor on file systems without locks. Used by one thread, whose other turns do nothing meanwhile.
class WriterTurn {
 public:
  explicit WriterTurn(const Dataset& table);
  ~WriterTurn() { end(); }
  WriterTurn(const WriterTurn&) = delete;

  bool has_queue() const { return table_; }
  bool begin_at_once();  // false if there are others
  void become_next();    // waits until at most one writer is ahead
  void begin();          // waits for the turn
  void end();

 private:
  using Clock = std::chrono::steady_clock;
  void look();
  bool is_stalled();  // whether to stop waiting

  const Dataset::Place* table_;  // null if there is no queue
  const Clock::time_point begun_waiting_ = Clock::now();
  Clock::time_point looked_ = begun_waiting_;
  std::optional<int64_t> changed_;  // the folder of versions, at that time
  std::optional<LockableFolder> next_, turn_;
  bool begun_ = false;
};

}  // namespace tamber
