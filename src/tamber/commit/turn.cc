#include "tamber/commit/turn.h"

namespace tamber {
namespace {

thread_local const Dataset::Place* writing_to = nullptr;

}  // namespace

WriterTurn::WriterTurn(const Dataset& table) : table_(table.place().get()) {
  const StoreTraits& traits = table.store()->traits();
  if (traits.remote || traits.lists_in_order || writing_to) table_ = nullptr;
}

// The folders that are locked are there whenever a table has rows, and nobody else locks them.
std::optional<Descriptor> WriterTurn::wait_for(std::string_view folder) const {
  using Clock = std::chrono::steady_clock;
  StorePath versions = table_->base.child("_versions");
  for (;;) {
    auto changed = last_change(versions);
    auto last = Clock::now() + std::chrono::seconds(1);
    auto turn = take_turn(table_->base.child(folder), last);
    if (turn || Clock::now() < last) return turn;
    if (changed == last_change(versions) || last > begun_waiting_ + std::chrono::seconds(5)) return std::nullopt;
  }
}

void WriterTurn::come_near() {
  if (table_) next_ = wait_for("data");
}

void WriterTurn::begin() {
  if (!table_) return;
  turn_ = wait_for("_transactions");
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
