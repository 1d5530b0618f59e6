#include "tamber/commit/turn.h"

#include "tamber-table/paths.h"

namespace tamber {
namespace {

thread_local const Dataset::Place* writing_to = nullptr;

}  // namespace

WriterTurn::WriterTurn(const Dataset& table) : table_(table.place().get()) {
  const StoreTraits& traits = table.store()->traits();
  if (traits.remote || traits.lists_in_order || writing_to) table_ = nullptr;
  if (table_) changed_ = last_change(versions_folder(table_->base));
}

bool WriterTurn::stands_still() {
  auto now = Clock::now();
  if (now - looked_ < std::chrono::seconds(1)) return false;
  looked_ = now;
  auto before = std::exchange(changed_, last_change(versions_folder(table_->base)));
  return changed_ == before || now - begun_waiting_ > std::chrono::seconds(5);
}

// The folders that are locked are there whenever a table has rows, and nobody else locks them.

bool WriterTurn::come_near() {
  if (!table_) return true;
  auto last = Clock::now() + std::chrono::milliseconds(20);
  next_ = take_turn(data_folder(table_->base), last);
  return next_ || Clock::now() < last || stands_still();
}

void WriterTurn::begin() {
  if (!table_) return;
  for (bool waits = true; waits;) {
    auto last = Clock::now() + std::chrono::milliseconds(4);
    turn_ = take_turn(transactions_folder(table_->base), last);
    waits = !turn_ && Clock::now() >= last && !stands_still();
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
