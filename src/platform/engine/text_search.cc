#include "platform/engine/text_search.h"

#include <immintrin.h>

namespace tamber::platform {

size_t find_text(std::string_view text, std::string_view wanted, size_t from) {
  if (wanted.empty()) return from;  // also if text.data() is null
  text.remove_prefix(from);
  const void* found = memmem(text.data(), text.size(), wanted.data(), wanted.size());
  return found ? static_cast<const char*>(found) - text.data() + from : text.npos;
}

namespace {

// SIMD substring search: compares the first and last byte at 32 positions at once. Returns `end` if there is no match.
const char* find(const char* at, const char* end, std::string_view wanted) {
  constexpr size_t kLong = 256;  // comparing longer ones at each candidate takes too long
  const __m256i first = _mm256_set1_epi8(wanted.front()), last = _mm256_set1_epi8(wanted.back());
  auto places = [&](const char* from, __m256i byte) {
    return _mm256_cmpeq_epi8(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)), byte);
  };
  size_t size = wanted.size();
  for (; size <= kLong && end - at >= static_cast<ptrdiff_t>(size + 31); at += 32) {
    __m256i both = _mm256_and_si256(places(at, first), places(at + size - 1, last));
    for (auto bits = static_cast<uint32_t>(_mm256_movemask_epi8(both)); bits; bits &= bits - 1)
      if (const char* place = at + std::countr_zero(bits); std::memcmp(place, wanted.data(), size) == 0) return place;
  }
  size_t found = find_text({at, static_cast<size_t>(end - at)}, wanted);
  return found == std::string_view::npos ? end : at + found;
}

template <class Offset>
Bitmap search(const Array& texts, std::string_view wanted) {
  auto offsets = texts.offsets<Offset>();
  const char* bytes = reinterpret_cast<const char*>(texts.bytes.data());
  const char* end = bytes + offsets.back();
  std::vector<uint64_t> matching_rows((texts.length + 63) / 64);
  size_t row = 0;
  for (const char* at = bytes + offsets[0]; (at = find(at, end, wanted)) != end;) {
    while (bytes + offsets[row + 1] <= at) ++row;
    const char* row_end = bytes + offsets[row + 1];
    if (row_end - at < static_cast<ptrdiff_t>(wanted.size())) {
      // The match spans two rows, so it doesn't count. None can begin before the next row that is long enough.
      while (++row < texts.length && offsets[row + 1] - offsets[row] < static_cast<Offset>(wanted.size())) {
      }
      at = bytes + offsets[row];
      continue;
    }
    matching_rows[row / 64] |= uint64_t(1) << row % 64;
    at = row_end;
  }
  return Bitmap(Buffer::adopt(std::move(matching_rows)), 0, texts.length);
}

}  // namespace

Bitmap rows_containing(const Array& texts, std::string_view wanted) {
  if (wanted.empty() || texts.length == 0) {
    BitmapBuilder all(texts.length);
    all.append(texts.length, true);
    return std::move(all).finish();
  }
  return layout_of(*texts.type) == Layout::Bytes64 ? search<int64_t>(texts, wanted) : search<int32_t>(texts, wanted);
}

}  // namespace tamber::platform
