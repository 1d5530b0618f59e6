#include "tamber-encoding/page_bytes.h"

#include <algorithm>
#include <atomic>

#include "platform/runtime/parallel.h"

namespace tamber {
namespace {

// From this size on a piece is worth a read of its own, straight to where it belongs.
constexpr uint64_t kReadInPlace = 64 << 10;
// And from this size on a column is worth all cores. Scans, which read many batches at once, stay below it.
constexpr uint64_t kReadByAll = 64 << 20;

// So many ranges make it worth to share the system calls among all cores.
constexpr size_t kSharedOut = 256;

std::optional<std::vector<Buffer>> read_now(const FileScheduler& file, std::span<const ByteRange> ranges) {
  if (ranges.size() < 2 * kSharedOut) return file.read_now(ranges);
  std::vector<Buffer> all(ranges.size());
  std::atomic<bool> complete = true;
  auto read = parallel_for(ranges.size(), kSharedOut, [&](size_t begin, size_t end) -> Result<> {
    auto some = complete ? file.read_now(ranges.subspan(begin, end - begin)) : std::nullopt;
    if (some)
      std::ranges::move(*some, all.begin() + static_cast<ptrdiff_t>(begin));
    else
      complete = false;
    return {};
  });
  if (!read || !complete) return std::nullopt;
  return all;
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
  if (auto cached = read_now(file_, ranges)) {
    // Kept only if this round will have to be repeated.
    if (!missing_.empty()) fetched_.emplace(std::move(key), *cached);
    return cached;
  }
  missing_.push_back(std::move(key));
  return std::nullopt;
}

std::optional<Buffer> PageBytes::get_joined(std::span<const ByteRange> ranges) {
  uint64_t size = 0;
  for (const ByteRange& range : ranges) size += range.size();
  if (ranges.size() > 1 && size / ranges.size() >= kReadInPlace && fetched_.empty() && missing_.empty()) {
    MutableBuffer all(size);
    std::vector<uint64_t> places;
    for (uint64_t at = 0; const ByteRange& range : ranges) {
      places.push_back(at);
      at += range.size();
    }
    std::atomic<bool> complete = true;
    auto read =
        parallel_for(ranges.size(), size < kReadByAll ? ranges.size() : 1, [&](size_t begin, size_t end) -> Result<> {
          for (size_t i = begin; i < end && complete; ++i)
            if (!file_.read_into_now(ranges[i].begin, {all.data() + places[i], ranges[i].size()})) complete = false;
          return {};
        });
    if (read && complete) return std::move(all).freeze();
  }
  auto pieces = get(ranges);
  if (!pieces) return std::nullopt;
  return pieces->size() == 1 ? std::move(pieces->front()) : joined(*pieces);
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
