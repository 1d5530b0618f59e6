#include "tamber-encoding/page_bytes.h"

#include <algorithm>
#include <atomic>

#include "platform/runtime/parallel.h"

namespace tamber {
namespace {

// From this many reads or bytes on, a read is split over all cores. Scans, which read batches in parallel, stay below.
constexpr size_t kSharedOut = 256;
constexpr uint64_t kReadByAll = 64 << 20;

// Ranges with a gap up to kNear are read together, up to kTogether bytes: one system call and a copy are cheaper than
// two system calls. The block fits on the stack and into the L2 cache.
constexpr uint64_t kNear = 8 << 10;
constexpr uint64_t kTogether = 64 << 10;

// A range of the file, and where to copy it.
struct Place {
  ByteRange bytes;
  uint8_t* to;
};

// Adds places for ranges that are stored one after the other from `to` on.
void add_places(std::span<const ByteRange> ranges, uint8_t* to, std::vector<Place>& places) {
  for (const ByteRange& range : ranges) {
    places.push_back({range, to});
    to += range.size();
  }
}

// Fills all places from the page cache; returns false if it doesn't have all bytes. Faster if places are sorted by
// their position in the file.
bool fill_now(const FileScheduler& file, std::span<const Place> places) {
  struct Read {
    size_t first;  // the first of the places that this read fills
    ByteRange bytes;
  };
  std::vector<Read> reads;
  uint64_t size = 0;
  for (size_t i = 0; i < places.size(); ++i) {
    const ByteRange& range = places[i].bytes;
    ByteRange* last = reads.empty() ? nullptr : &reads.back().bytes;
    if (last && range.begin >= last->end && range.begin - last->end <= kNear && range.end - last->begin <= kTogether)
      last->end = range.end;
    else
      reads.push_back({i, range});
    size += range.size();
  }
  std::atomic<bool> complete = true;
  auto read_some = [&](size_t begin, size_t end) -> Result<> {
    uint8_t block[kTogether];
    for (size_t i = begin; i < end && complete; ++i) {
      const auto& [first, bytes] = reads[i];
      auto served = places.subspan(first, (i + 1 < reads.size() ? reads[i + 1].first : places.size()) - first);
      bool alone = served.size() == 1;
      if (!file.try_read_into(bytes.begin, {alone ? served[0].to : block, bytes.size()})) complete = false;
      if (alone) continue;
      for (const Place& place : served)
        std::memcpy(place.to, block + (place.bytes.begin - bytes.begin), place.bytes.size());
    }
    return {};
  };
  bool by_all = reads.size() >= 2 * kSharedOut || size >= kReadByAll;
  auto read =
      by_all ? parallel_for(reads.size(), size >= kReadByAll ? 1 : kSharedOut, read_some) : read_some(0, reads.size());
  return read && complete;
}

std::optional<std::vector<Buffer>> try_read(const FileScheduler& file, std::span<const ByteRange> ranges) {
  if (ranges.size() < 2 * kSharedOut) return file.try_read(ranges);
  std::vector<Buffer> all(ranges.size());
  std::atomic<bool> complete = true;
  auto read = parallel_for(ranges.size(), kSharedOut, [&](size_t begin, size_t end) -> Result<> {
    auto some = complete ? file.try_read(ranges.subspan(begin, end - begin)) : std::nullopt;
    if (some)
      std::ranges::move(*some, all.begin() + static_cast<ptrdiff_t>(begin));
    else
      complete = false;
    return {};
  });
  if (!read || !complete) return std::nullopt;
  return all;
}

uint64_t size_of(std::span<const ByteRange> ranges) {
  uint64_t size = 0;
  for (const ByteRange& range : ranges) size += range.size();
  return size;
}

Buffer joined(std::span<const Buffer> pieces) {
  size_t size = 0;
  for (const Buffer& piece : pieces) size += piece.size();
  MutableBuffer all;
  all.reserve(size);
  for (const Buffer& piece : pieces) all.append(piece.data(), piece.size());
  return std::move(all).freeze();
}

}  // namespace

std::optional<std::vector<Buffer>> PageBytes::get(std::span<const ByteRange> ranges) {
  if (ranges.empty()) return std::vector<Buffer>();
  std::vector key(ranges.begin(), ranges.end());
  if (auto found = fetched_.find(key); found != fetched_.end()) return found->second;
  if (auto cached = try_read(file_, ranges)) {
    // Only needed again if decoding will be repeated.
    if (!missing_.empty()) fetched_.emplace(std::move(key), *cached);
    return cached;
  }
  missing_.push_back(std::move(key));
  return std::nullopt;
}

std::optional<Buffer> PageBytes::get_joined(std::span<const ByteRange> ranges) {
  if (ranges.size() > 1 && fetched_.empty() && missing_.empty() && !file_.reader()->resident()) {
    MutableBuffer all(size_of(ranges));
    std::vector<Place> places;
    add_places(ranges, all.data(), places);
    if (fill_now(file_, places)) return std::move(all).freeze();
  }
  auto pieces = get(ranges);
  if (!pieces) return std::nullopt;
  return pieces->size() == 1 ? std::move(pieces->front()) : joined(*pieces);
}

std::optional<Buffer> PageBytes::join_later(std::vector<ByteRange> ranges) {
  if (!fetched_.empty() || !missing_.empty() || file_.reader()->resident()) return get_joined(ranges);
  MutableBuffer all(size_of(ranges));
  uint8_t* to = all.data();
  Buffer promised = std::move(all).freeze();
  later_.push_back({std::move(ranges), promised, to});
  return promised;
}

bool PageBytes::complete() {
  auto later = std::exchange(later_, {});
  if (missing_.empty()) {
    std::vector<Place> places;
    for (const Later& each : later) add_places(each.ranges, each.to, places);
    std::ranges::sort(places, {}, [](const Place& place) { return place.bytes.begin; });
    if (fill_now(file_, places)) return true;
  }
  for (Later& each : later) missing_.push_back(std::move(each.ranges));
  return false;
}

Result<> PageBytes::fetch() {
  std::vector<ByteRange> all;
  for (const auto& ranges : missing_) all.insert(all.end(), ranges.begin(), ranges.end());
  auto buffers = TRY(file_.read(all, priority_));
  auto next = buffers.begin();
  for (auto& ranges : missing_) {
    auto end = next + static_cast<ptrdiff_t>(ranges.size());
    fetched_.emplace(std::move(ranges), std::vector(next, end));
    next = end;
  }
  missing_.clear();
  return {};
}

}  // namespace tamber
