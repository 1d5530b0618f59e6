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

  // Waits until only one is before this write: time to prepare what may be prepared.
  void come_near();
  void begin();
  void end();

 private:
  std::optional<Descriptor> wait_for(std::string_view folder) const;

  const Dataset::Place* table_;  // null when there is nothing to wait for
  const std::chrono::steady_clock::time_point begun_waiting_ = std::chrono::steady_clock::now();
  std::optional<Descriptor> next_, turn_;
  bool begun_ = false;
};

}  // namespace tamber
