/*
 * Implements the three forms of a selection, each method handling them in turn with get_if().
 * Checks and slices work on the form itself, without listing rows; to_offsets() is what expands
 * ranges to single offsets. Row numbers have 64 bits in ranges but 32 in offsets, so sums saturate
 * and ends are checked before anything is narrowed.
 */
#include "tamber-io/row_selection.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <limits>
#include <numeric>

#include "tamber-core/error.h"

namespace tamber {
namespace {

constexpr uint64_t kMaxOffsets = std::numeric_limits<uint32_t>::max();

// A sum that wrapped around would look small and pass the limit checks; the largest number fails
// them.
uint64_t saturated_sum(uint64_t a, uint64_t b) {
  uint64_t sum;
  return __builtin_add_overflow(a, b, &sum) ? std::numeric_limits<uint64_t>::max() : sum;
}

// An empty text marks the first range, as each range adds at least "0..0".
std::string joined(const std::vector<RowRange>& ranges, std::string_view separator) {
  std::string text;
  for (auto range : ranges) {
    if (!text.empty()) text += separator;
    text += fmt::format("{}..{}", range.begin, range.end);
  }
  return text;
}

}  // namespace

RowSelection RowSelection::ranges(std::vector<RowRange> ranges) {
  return RowSelection(std::make_shared<const std::vector<RowRange>>(std::move(ranges)));
}

RowSelection RowSelection::offsets(std::vector<uint32_t> offsets) {
  return RowSelection(Buffer::adopt(std::move(offsets)));
}

bool RowSelection::fits_within(uint64_t rows) const {
  // An open end is no obstacle: from(5) fits within 6 rows, but not within 5, where it would begin
  // at the end.
  if (auto* range = get_if<Range>())
    return (!range->begin || *range->begin < rows) && (!range->end || *range->end <= rows);
  if (auto* ranges = get_if<Ranges>())
    return std::ranges::all_of(**ranges, [&](RowRange range) { return range.end <= rows; });
  return std::ranges::all_of(get_if<Buffer>()->as<uint32_t>(), [&](uint32_t offset) { return offset < rows; });
}

Result<RowSelection> RowSelection::slice(uint64_t start, uint64_t length) const {
  auto too_long = [&](uint64_t size) {
    return fail(kInvalidInput,
                fmt::format("Cannot slice from {} with length {} given a selection of size {}", start, length, size));
  };
  if (auto* range = get_if<Range>()) {
    uint64_t begin = saturated_sum(range->begin.value_or(0), start);
    uint64_t end = saturated_sum(begin, length);
    // For 10..20, slice(3, 4) gives 13..17, and slice(8, 5) fails, since 23 is above 20. Without
    // an end there is no size to check against. The minimum keeps the reported size at 0 if the
    // range ends before it begins.
    if (range->end && end > *range->end) return too_long(*range->end - std::min(*range->end, range->begin.value_or(0)));
    return RowSelection::range(begin, end);
  }
  if (auto* offsets = get_if<Buffer>()) {
    uint64_t size = offsets->size() / sizeof(uint32_t);
    if (saturated_sum(start, length) > size) return too_long(size);
    return RowSelection(offsets->slice(start * sizeof(uint32_t), length * sizeof(uint32_t)));
  }
  std::vector<RowRange> rest;
  // `start` is used up first, then `length`. From 0..10 and 20..30, slice(8, 5) takes 8..10, which
  // leaves 3 rows, and then 20..23. Empty ranges are skipped.
  for (auto range : **get_if<Ranges>()) {
    if (length == 0) break;
    if (start >= range.size()) {
      start -= range.size();
      continue;
    }
    uint64_t count = std::min(range.size() - start, length);
    rest.push_back({range.begin + start, range.begin + start + count});
    length -= count;
    start = 0;
  }
  return ranges(std::move(rest));
}

Result<Buffer> RowSelection::to_offsets(std::optional<uint64_t> rows) const {
  if (auto* offsets = get_if<Buffer>()) return *offsets;
  // A single range becomes a list of one, so that both forms share the loops below. With 5 rows,
  // from(2) gives 2, 3, 4. The number of rows matters only if the end is open.
  std::vector<RowRange> open(1);
  const auto* ranges = &open;
  if (auto* range = get_if<Range>()) {
    if (!range->end && !rows)
      return fail(kInvalidInput, range->begin ? "cannot materialize RangeFrom" : "cannot materialize RangeFull");
    open[0] = {range->begin.value_or(0), range->end ? *range->end : *rows};
  } else {
    ranges = get_if<Ranges>()->get();
  }
  uint64_t count = 0;
  for (auto range : *ranges) {
    // An empty range may lie beyond 32 bits, since it lists nothing; the cast below then does no
    // harm.
    if (range.size() > 0 && range.end > kMaxOffsets)
      return fail(kInvalidInput, fmt::format("cannot list the rows of {}: offsets have 32 bits", text()));
    count = saturated_sum(count, range.size());
  }
  // Ranges may overlap or repeat, so their sum can be too large even if each end is in bounds.
  // Checking it here also keeps the size of the buffer from overflowing.
  if (count > kMaxOffsets) return fail(kInvalidInput, fmt::format("cannot list {} rows at once", count));
  MutableBuffer offsets(count * sizeof(uint32_t));
  auto* next = offsets.as<uint32_t>();
  for (auto range : *ranges) {
    std::iota(next, next + range.size(), static_cast<uint32_t>(range.begin));
    next += range.size();
  }
  return std::move(offsets).freeze();
}

std::string RowSelection::text() const {
  if (auto* range = get_if<Range>()) {
    if (range->begin && range->end) return fmt::format("Range({}..{})", *range->begin, *range->end);
    if (range->begin) return fmt::format("RangeFrom({})", *range->begin);
    if (range->end) return fmt::format("RangeTo({})", *range->end);
    return "RangeFull";
  }
  if (auto* ranges = get_if<Ranges>()) return "Ranges(" + joined(**ranges, ",") + ")";
  return fmt::format("Indices({})", fmt::join(get_if<Buffer>()->as<uint32_t>(), ","));
}

std::string RowSelection::debug_text() const {
  if (auto* range = get_if<Range>()) {
    if (range->begin && !range->end) return fmt::format("RangeFrom({}..)", *range->begin);
    if (!range->begin && range->end) return fmt::format("RangeTo(..{})", *range->end);
    // What is left is a range with both ends or with neither, which text() writes the same way.
    return text();
  }
  if (auto* ranges = get_if<Ranges>()) return "Ranges([" + joined(**ranges, ", ") + "])";
  return fmt::format("Indices([{}])", fmt::join(get_if<Buffer>()->as<uint32_t>(), ", "));
}

}  // namespace tamber
