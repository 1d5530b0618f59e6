#include "tamber-encoding/page_bytes.h"

namespace tamber {

Result<Buffer> UnpackedPages::get(uint64_t offset, const std::function<Result<Buffer>()>& unpack) {
  {
    std::lock_guard lock(mutex_);
    if (auto found = pages_.find(offset); found != pages_.end()) return found->second;
  }
  // Two threads may unpack the same page at the same time; that is rare and harmless.
  Buffer bytes = TRY(unpack());
  std::lock_guard lock(mutex_);
  pages_[offset] = bytes;
  if (pages_.size() > kMostPages) pages_.erase(pages_.begin());
  return bytes;
}

std::optional<std::vector<Buffer>> PageBytes::get(std::span<const ByteRange> ranges) {
  if (ranges.empty()) return std::vector<Buffer>();
  Key key{ranges.front().begin, ranges.back().end, ranges.size()};
  if (auto found = fetched_.find(key); found != fetched_.end()) return found->second;
  if (auto cached = file_.read_now(ranges)) {
    // Kept only if this round will have to be repeated.
    if (!missing_.empty()) fetched_.emplace(key, *cached);
    return cached;
  }
  missing_.emplace(key, std::vector<ByteRange>(ranges.begin(), ranges.end()));
  return std::nullopt;
}

std::optional<Buffer> PageBytes::get_joined(std::span<const ByteRange> ranges) {
  auto pieces = get(ranges);
  if (!pieces) return std::nullopt;
  if (pieces->empty()) return Buffer();
  if (pieces->size() == 1) return std::move(pieces->front());
  MutableBuffer joined;
  size_t size = 0;
  for (const Buffer& piece : *pieces) size += piece.size();
  joined.reserve(size);
  for (const Buffer& piece : *pieces) joined.append(piece.data(), piece.size());
  return std::move(joined).freeze();
}

Result<> PageBytes::fetch() {
  std::vector<ByteRange> all;
  for (const auto& [key, ranges] : missing_) all.insert(all.end(), ranges.begin(), ranges.end());
  auto buffers = TRY(file_.read(all, priority_));
  size_t at = 0;
  for (const auto& [key, ranges] : missing_) {
    fetched_[key] = {buffers.begin() + at, buffers.begin() + at + ranges.size()};
    at += ranges.size();
  }
  missing_.clear();
  return {};
}

}  // namespace tamber
