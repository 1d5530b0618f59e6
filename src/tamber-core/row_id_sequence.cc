#include "tamber-core/row_id_sequence.h"

#include <cmath>
#include <cstring>

#include "tamber-core/protobuf.h"
#include "tamber-core/row_ids.pb.h"

namespace tamber {
namespace {

constexpr uint64_t kMaxRows = uint64_t(1) << 32;

std::unexpected<Error> invalid(std::string what, std::source_location where = std::source_location::current()) {
  return fail(kInvalidInput, std::move(what), where);
}
std::unexpected<Error> damaged(std::source_location where = std::source_location::current()) {
  return invalid("the stable row ids of a fragment are damaged", where);
}

template <class T>
Result<std::vector<uint64_t>> numbers(std::string_view bytes, uint64_t base) {
  if (bytes.size() % sizeof(T) != 0)
    return invalid("Must have even number of bytes to store u" + std::to_string(8 * sizeof(T)) + " array");
  std::vector<uint64_t> values(bytes.size() / sizeof(T));
  for (size_t i = 0; i < values.size(); ++i) {
    T value;
    std::memcpy(&value, bytes.data() + i * sizeof(T), sizeof(T));
    values[i] = base + value;
  }
  return values;
}

Result<std::vector<uint64_t>> read_values(const ids::EncodedU64Array& array) {
  switch (array.array_case()) {
    case ids::EncodedU64Array::kU16Array:
      return numbers<uint16_t>(array.u16_array().offsets(), array.u16_array().base());
    case ids::EncodedU64Array::kU32Array:
      return numbers<uint32_t>(array.u32_array().offsets(), array.u32_array().base());
    case ids::EncodedU64Array::kU64Array: return numbers<uint64_t>(array.u64_array().values(), 0);
    default: return invalid("missing array type");
  }
}

template <class T>
void write_numbers(const std::vector<uint64_t>& values, uint64_t base, std::string& into) {
  into.reserve(values.size() * sizeof(T));
  for (uint64_t value : values) {
    T offset = static_cast<T>(value - base);
    into.append(reinterpret_cast<const char*>(&offset), sizeof offset);
  }
}

// Writes values with as few bytes each as possible.
void write_values(const std::vector<uint64_t>& values, ids::EncodedU64Array& into) {
  auto [least, most] = std::ranges::minmax(values);
  if (most - least <= UINT16_MAX) {
    into.mutable_u16_array()->set_base(least);
    write_numbers<uint16_t>(values, least, *into.mutable_u16_array()->mutable_offsets());
  } else if (most - least <= UINT32_MAX) {
    into.mutable_u32_array()->set_base(least);
    write_numbers<uint32_t>(values, least, *into.mutable_u32_array()->mutable_offsets());
  } else {
    write_numbers<uint64_t>(values, 0, *into.mutable_u64_array()->mutable_values());
  }
}

// Writes ascending ids with gaps, in the form that is likely the smallest.
void write_with_gaps(const std::vector<uint64_t>& values, ids::U64Segment& into) {
  uint64_t start = values.front(), end = values.back() + 1;
  auto span = static_cast<double>(end - start), missing = span - static_cast<double>(values.size());
  double holes = 4 * missing, bitmap = std::ceil(span / 8), list = 2 * static_cast<double>(values.size());
  if (holes <= bitmap && holes <= list) {
    auto& segment = *into.mutable_range_with_holes();
    segment.set_start(start);
    segment.set_end(end);
    std::vector<uint64_t> gone;
    uint64_t next = start;
    for (uint64_t id : values) {
      for (; next < id; ++next) gone.push_back(next);
      ++next;
    }
    write_values(gone, *segment.mutable_holes());
  } else if (bitmap <= list) {
    auto& segment = *into.mutable_range_with_bitmap();
    segment.set_start(start);
    segment.set_end(end);
    std::string& bits = *segment.mutable_bitmap();
    bits.resize((end - start + 7) / 8);
    for (uint64_t id : values) bits[(id - start) / 8] |= static_cast<char>(1 << (id - start) % 8);
  } else {
    write_values(values, *into.mutable_sorted_array());
  }
}

}  // namespace

size_t RowIdSequence::run_of(uint64_t row) const {
  return std::ranges::upper_bound(runs_, row, {}, &Run::row) - runs_.begin() - 1;
}

void RowIdSequence::copy(uint64_t begin, std::span<uint64_t> into) const {
  for (size_t run = run_of(begin), at = 0; at < into.size(); ++run) {
    uint64_t first = runs_[run].id + (begin + at - runs_[run].row);
    auto part = into.subspan(at, std::min<uint64_t>(end_of(run) - (begin + at), into.size() - at));
    for (size_t i = 0; i < part.size(); ++i) part[i] = first + i;
    at += part.size();
  }
}

void RowIdSequence::Reader::find(uint32_t row) {
  size_t run = ids_.run_of(row);
  begin_ = ids_.runs_[run].row;
  count_ = ids_.end_of(run) - begin_;
  first_ = ids_.runs_[run].id;
}

void RowIdSequence::append(uint64_t id, uint64_t count, bool same_segment) {
  if (count == 0) return;
  bool follows = !runs_.empty() && runs_.back().id + (size_ - runs_.back().row) == id;
  if (!follows) {
    uint32_t segment = runs_.empty() ? 0 : runs_.back().segment + !same_segment;
    runs_.push_back({id, static_cast<uint32_t>(size_), segment});
  }
  size_ += count;
}

std::optional<uint32_t> RowIdSequence::unordered_segment_across(uint64_t row) const {
  if (row == 0 || row >= size_) return std::nullopt;
  size_t after = run_of(row);
  uint32_t segment = runs_[after].segment;
  if (runs_[run_of(row - 1)].segment != segment) return std::nullopt;
  auto runs = std::ranges::equal_range(runs_, segment, {}, &Run::segment);
  return std::ranges::is_sorted(runs, {}, &Run::id) ? std::nullopt : std::optional(segment);
}

void RowIdSequence::append(const RowIdSequence& other, uint64_t begin, uint64_t end) {
  if (begin >= end) return;
  // If a segment is split, its parts must not overlap either. If its ids are not ascending, this is only sure for
  // single runs, so each becomes a segment.
  auto cut_before = other.unordered_segment_across(begin), cut_behind = other.unordered_segment_across(end);
  auto same_segment = [&](const Run& last, const Run& next) {
    return last.segment == next.segment && cut_before != next.segment && cut_behind != next.segment;
  };
  size_t first = other.run_of(begin);
  for (size_t i = first; i < other.runs_.size() && other.runs_[i].row < end; ++i) {
    const Run& run = other.runs_[i];
    uint64_t from = std::max<uint64_t>(run.row, begin), to = std::min(other.end_of(i), end);
    append(run.id + (from - run.row), to - from, i > first && same_segment(other.runs_[i - 1], run));
  }
}

RowIdSequence RowIdSequence::without(const RoaringBitmap& rows) const {
  RowIdSequence remaining_rows;
  std::optional<uint32_t> segment;  // segment of the last run with rows left
  for (size_t i = 0; i < runs_.size(); ++i) {
    const Run& run = runs_[i];
    uint64_t at = run.row;
    auto keep = [&](uint64_t end) {
      if (at == end) return;
      remaining_rows.append(run.id + (at - run.row), end - at, segment == run.segment);
      segment = run.segment;
    };
    rows.for_each(run.row, end_of(i), [&](uint32_t row) {
      keep(row);
      at = row + uint64_t(1);
    });
    keep(end_of(i));
  }
  return remaining_rows;
}

Result<RowIdSequence> read_row_ids(std::string_view bytes) {
  auto message = TRY(decode<ids::RowIdSequence>(bytes));
  RowIdSequence ids;
  for (const auto& segment : message.segments()) {
    bool same = false;  // a segment begins with its first existing id, since a range may begin with a hole
    auto append = [&](uint64_t id, uint64_t count) {
      if (count > 0) ids.append(id, count, std::exchange(same, true));
    };
    auto fits = [&](uint64_t start, uint64_t end) { return start <= end && end - start <= kMaxRows - ids.size(); };
    switch (segment.segment_case()) {
      case ids::U64Segment::kRange: {
        const auto& range = segment.range();
        if (!fits(range.start(), range.end())) return damaged();
        append(range.start(), range.end() - range.start());
        break;
      }
      case ids::U64Segment::kRangeWithHoles: {
        const auto& range = segment.range_with_holes();
        if (!range.has_holes()) return invalid("missing hole");
        auto holes = TRY(read_values(range.holes()));
        if (range.end() < range.start()) return damaged();
        uint64_t next = range.start();
        holes.push_back(range.end());
        for (uint64_t hole : holes) {
          if (hole < next || hole > range.end() || !fits(next, hole)) return damaged();
          append(next, hole - next);
          next = hole + 1;
        }
        break;
      }
      case ids::U64Segment::kRangeWithBitmap: {
        const auto& range = segment.range_with_bitmap();
        const std::string& bits = range.bitmap();
        if (range.end() < range.start() || range.end() - range.start() > 8 * bits.size()) return damaged();
        for (uint64_t i = 0; i < range.end() - range.start(); ++i) {
          if (!(bits[i / 8] >> i % 8 & 1)) continue;
          if (ids.size() == kMaxRows) return damaged();
          append(range.start() + i, 1);
        }
        break;
      }
      case ids::U64Segment::kSortedArray:
      case ids::U64Segment::kArray: {
        bool sorted = segment.has_sorted_array();
        auto values = TRY(read_values(sorted ? segment.sorted_array() : segment.array()));
        if (values.size() > kMaxRows - ids.size() || (sorted && !std::ranges::is_sorted(values))) return damaged();
        for (uint64_t id : values) {
          if (id == UINT64_MAX) return damaged();
          append(id, 1);
        }
        break;
      }
      default: return invalid("missing segment type");
    }
  }
  return ids;
}

std::string write_row_ids(const RowIdSequence& ids) {
  ids::RowIdSequence message;
  const auto& runs = ids.runs_;
  for (size_t begin = 0, end; begin < runs.size(); begin = end) {
    bool ascending = true;
    for (end = begin + 1; end < runs.size() && runs[end].segment == runs[begin].segment; ++end)
      ascending &= runs[end].id > runs[end - 1].id;
    auto& segment = *message.add_segments();
    if (end == begin + 1) {
      segment.mutable_range()->set_start(runs[begin].id);
      segment.mutable_range()->set_end(runs[begin].id + (ids.end_of(begin) - runs[begin].row));
      continue;
    }
    std::vector<uint64_t> values;
    for (size_t i = begin; i < end; ++i)
      for (uint64_t row = runs[i].row; row < ids.end_of(i); ++row) values.push_back(runs[i].id + (row - runs[i].row));
    if (ascending)
      write_with_gaps(values, segment);
    else
      write_values(values, *segment.mutable_array());
  }
  return message.SerializeAsString();
}

}  // namespace tamber
