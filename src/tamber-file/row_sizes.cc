/*
 * Keeps row sizes as pieces of equal size and counts how many selected rows fit a byte budget. The
 * add methods cut the map at the edges of the given rows and raise the pieces between them, while
 * rows_within() walks selection and pieces together, taking whole stretches of equal rows at a
 * time.
 */
#include "tamber-file/row_sizes.h"

#include <algorithm>

namespace tamber {
namespace {

constexpr uint64_t kMostOfRow = uint64_t(1) << 40;  // damaged files may claim any size: avoids overflow

// Neighbouring rows of a selection, from the one at `position` on.
struct Run {
  uint64_t first;
  uint64_t count;
};
Run run_at(const RowSelection& rows, uint64_t position) {
  if (auto* offsets = rows.get_if<Buffer>()) return {offsets->as<uint32_t>()[position], 1};
  if (auto* range = rows.get_if<RowSelection::Range>()) return {range->begin.value_or(0) + position, UINT64_MAX};
  for (const RowRange& range : **rows.get_if<RowSelection::Ranges>()) {
    // `position` counts selected rows, so the rows of the ranges before it are taken off. With
    // ranges 10-15 and 40-50, position 7 is row 42 with 8 rows left.
    if (position < range.size()) return {range.begin + position, range.size() - position};
    position -= range.size();
  }
  return {0, 1};
}

}  // namespace

std::map<uint64_t, uint64_t>::iterator RowSizes::split(uint64_t row) {
  // The key 0 is there from the start, so a piece before `next` exists. If a piece already begins
  // at `row`, it is returned unchanged.
  auto next = bytes_.upper_bound(row);
  return bytes_.emplace_hint(next, row, std::prev(next)->second);
}

void RowSizes::add_each(RowRange rows, uint64_t bytes_of_row) {
  if (rows.size() == 0 || bytes_of_row == 0) return;
  auto begin = split(rows.begin), end = split(rows.end);
  for (; begin != end; ++begin)
    begin->second = std::min(begin->second + std::min(bytes_of_row, kMostOfRow), kMostOfRow);
}

void RowSizes::add(RowRange rows, uint64_t bytes) {
  if (rows.size() > 0) add_each(rows, bytes / rows.size());
}

void RowSizes::add(const RowSizes& columns, uint64_t times) {
  for (auto at = columns.bytes_.begin(); at != columns.bytes_.end(); ++at) {
    auto next = std::next(at);
    add_each({at->first, next == columns.bytes_.end() ? UINT64_MAX : next->first}, at->second * times);
  }
}

uint32_t RowSizes::rows_within(uint64_t max_bytes, const RowSelection& rows, uint64_t position,
                               uint32_t max_rows) const {
  uint64_t count = 0;
  auto next = bytes_.begin();
  while (count < max_rows) {
    auto [row, neighbours] = run_at(rows, position + count);
    if (next == bytes_.begin() || std::prev(next)->first > row || (next != bytes_.end() && next->first <= row))
      next = bytes_.upper_bound(row);
    uint64_t bytes = std::max<uint64_t>(std::prev(next)->second, 1);
    uint64_t alike = std::min(neighbours, next == bytes_.end() ? UINT64_MAX : next->first - row);
    // With 1500 bytes, 10 rows of 100 and then rows of 300, this takes 10 rows, then 1 of the
    // remaining 500 bytes: 11.
    uint64_t taken = std::min({alike, max_bytes / bytes, max_rows - count});
    if (taken == 0) break;
    count += taken;
    max_bytes -= taken * bytes;
  }
  // A row larger than the budget still counts as one, so that a read advances.
  return static_cast<uint32_t>(std::max<uint64_t>(count, 1));
}

}  // namespace tamber
