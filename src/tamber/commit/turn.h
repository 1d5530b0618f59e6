// A queue of those who write to one table on a local disk, in whatever process.
#pragma once

#include "platform/store/folder_lock.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// The turn of one write, given back when this goes. Only a courtesy: the create-only put decides who makes a version.
// When nobody has made one for a second, whoever waits goes on without a turn, so that a process that stands still
// holds nobody up; after 5 s in any case. There are no turns in buckets, nor where folders can't be locked. One thread
// uses it. What that thread does meanwhile needs no turn of its own.
class WriterTurn {
 public:
  explicit WriterTurn(const Dataset& table);
  ~WriterTurn() { end(); }
  WriterTurn(const WriterTurn&) = delete;

  // Waits some ms for only one to be before this write. When it returns false, there is time to look what others did.
  bool come_near();
  void begin();
  void end();

 private:
  using Clock = std::chrono::steady_clock;
  bool stands_still();  // whether there is no point in waiting any longer

  const Dataset::Place* table_;  // null when there is nothing to wait for
  const Clock::time_point begun_waiting_ = Clock::now();
  Clock::time_point looked_ = begun_waiting_;
  std::optional<int64_t> changed_;  // the folder of versions, then
  std::optional<Descriptor> next_, turn_;
  bool begun_ = false;
};

}  // namespace tamber
