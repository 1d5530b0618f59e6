#include "tamber/commit/turn.h"

#include <map>
#include <mutex>

#include "tamber-table/paths.h"

namespace tamber {
namespace {

using Clock = std::chrono::steady_clock;

thread_local const Dataset::Place* writing_to = nullptr;

// Tables where a writer waited in vain, and until when others don't queue there. A suspended process keeps its lock,
// and not every write should wait for it.
class StalledQueues {
 public:
  void add(const StorePath& table) {
    std::lock_guard lock(mutex_);
    std::erase_if(until_, [now = Clock::now()](auto& one) { return one.second < now; });
    until_[table] = Clock::now() + std::chrono::seconds(10);
  }
  bool contain(const StorePath& table) {
    std::lock_guard lock(mutex_);
    auto found = until_.find(table);
    return found != until_.end() && Clock::now() < found->second;
  }

 private:
  std::mutex mutex_;
  std::map<StorePath, Clock::time_point> until_;
};

StalledQueues& stalled_queues() {
  static auto& queues = *new StalledQueues;
  return queues;
}

}  // namespace

WriterTurn::WriterTurn(const Dataset& table) : table_(table.place().get()) {
  if (!table.store()->traits().on_disk() || writing_to || stalled_queues().contain(table_->base)) table_ = nullptr;
}

void WriterTurn::look() {
  looked_ = Clock::now();
  changed_ = last_change(versions_folder(table_->base));
}

bool WriterTurn::is_stalled() {
  if (Clock::now() - looked_ < std::chrono::seconds(1)) return false;
  auto before = changed_;
  look();
  if (changed_ == before) stalled_queues().add(table_->base);
  return changed_ == before || looked_ - begun_waiting_ > std::chrono::seconds(5);
}

// The locked folders exist in every table with rows, and nothing else locks them.

bool WriterTurn::begin_at_once() {
  if (!table_) return false;
  if (auto next = take_turn(data_folder(table_->base), {})) turn_ = take_turn(transactions_folder(table_->base), {});
  begun_ = turn_.has_value();
  if (begun_) writing_to = table_;
  return begun_;
}

void WriterTurn::become_next() {
  if (!table_) return;
  look();
  for (bool waits = true; waits;) {
    // The lock is not fair, so poll more often the longer this has waited: every 8 ms at first, and every 0.5 ms after
    // 0.6 s. But every 1 ms in the first 10 ms, since most turns are that short. take_turn() polls 16 times.
    auto waited = std::chrono::duration<double>(Clock::now() - begun_waiting_).count();
    double interval = waited < 0.01 ? 0.001 : std::clamp(0.0002 / (waited * waited), 0.0005, 0.008);
    auto last = Clock::now() + std::chrono::microseconds(static_cast<int64_t>(16e6 * interval));
    next_ = take_turn(data_folder(table_->base), last);
    waits = !next_ && Clock::now() >= last && !is_stalled();
  }
}

void WriterTurn::begin() {
  if (!table_) return;
  look();
  for (bool waits = true; waits;) {
    auto last = Clock::now() + std::chrono::milliseconds(4);
    turn_ = take_turn(transactions_folder(table_->base), last);
    waits = !turn_ && Clock::now() >= last && !is_stalled();
  }
  next_.reset();
  writing_to = table_;
  begun_ = true;
}

void WriterTurn::end() {
  if (std::exchange(begun_, false)) writing_to = nullptr;
  turn_.reset();
  next_.reset();
}

}  // namespace tamber
