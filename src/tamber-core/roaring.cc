#include "tamber-core/roaring.h"

#include <fmt/format.h>

#include <array>

namespace tamber {
namespace {

constexpr uint64_t kEverything = uint64_t(1) << 32;
constexpr uint16_t high(uint32_t value) { return static_cast<uint16_t>(value >> 16); }
constexpr uint16_t low(uint32_t value) { return static_cast<uint16_t>(value); }

}  // namespace

// A container expanded to 65536 bits, which makes every operation simple.
struct RoaringBitmap::Bits {
  std::array<uint64_t, 1024> words = {};

  Bits() = default;
  explicit Bits(const Container& container) {
    if (container.is_bits())
      std::memcpy(words.data(), container.data.data(), sizeof words);
    else
      for (uint16_t value : container.data) words[value / 64] |= uint64_t(1) << value % 64;
  }
  void set_range(size_t begin, size_t end) {
    for (size_t word = begin / 64; word * 64 < end; ++word) {
      uint64_t from = begin > word * 64 ? ~uint64_t(0) << (begin - word * 64) : ~uint64_t(0);
      uint64_t to = end < word * 64 + 64 ? (uint64_t(1) << (end - word * 64)) - 1 : ~uint64_t(0);
      words[word] |= from & to;
    }
  }
  Container pack(uint16_t key) const {
    uint32_t count = 0;
    for (uint64_t word : words) count += std::popcount(word);
    Container container{key, count, {}};
    if (container.is_bits()) {
      container.data.resize(Container::kMaxValues);
      std::memcpy(container.data.data(), words.data(), sizeof words);
      return container;
    }
    container.data.reserve(count);
    for (size_t word = 0; word < words.size(); ++word)
      for (uint64_t bits = words[word]; bits; bits &= bits - 1)
        container.data.push_back(static_cast<uint16_t>(word * 64 + std::countr_zero(bits)));
    return container;
  }
};

std::vector<RoaringBitmap::Container>::iterator RoaringBitmap::find(uint16_t key) {
  return std::ranges::lower_bound(containers_, key, {}, &Container::key);
}
std::vector<RoaringBitmap::Container>::const_iterator RoaringBitmap::find(uint16_t key) const {
  return std::ranges::lower_bound(containers_, key, {}, &Container::key);
}

void RoaringBitmap::insert(uint32_t value) {
  auto at = find(high(value));
  if (at == containers_.end() || at->key != high(value)) {
    containers_.insert(at, Container{high(value), 1, {low(value)}});
    return;
  }
  if (at->is_bits()) {
    uint16_t bit = uint16_t(1) << low(value) % 16;
    at->count += !(at->data[low(value) / 16] & bit);
    at->data[low(value) / 16] |= bit;
    return;
  }
  auto place = std::ranges::lower_bound(at->data, low(value));
  if (place != at->data.end() && *place == low(value)) return;
  if (at->count < Container::kMaxValues) {
    at->data.insert(place, low(value));
    ++at->count;
    return;
  }
  Bits bits(*at);
  bits.set_range(low(value), low(value) + size_t(1));
  *at = bits.pack(at->key);
}

void RoaringBitmap::insert(std::span<const uint32_t> values) {
  if (!std::ranges::is_sorted(values, std::less_equal<>())) {
    std::vector<uint32_t> sorted(values.begin(), values.end());
    std::ranges::sort(sorted);
    sorted.erase(std::ranges::unique(sorted).begin(), sorted.end());
    return insert(sorted);
  }
  RoaringBitmap added;
  for (size_t i = 0; i < values.size();) {
    uint16_t key = high(values[i]);
    size_t end = i;
    while (end < values.size() && high(values[end]) == key) ++end;
    if (end - i > Container::kMaxValues) {
      Bits bits;
      for (; i < end; ++i) bits.words[low(values[i]) / 64] |= uint64_t(1) << values[i] % 64;
      added.containers_.push_back(bits.pack(key));
    } else {
      Container container{key, static_cast<uint32_t>(end - i), {}};
      for (; i < end; ++i) container.data.push_back(low(values[i]));
      added.containers_.push_back(std::move(container));
    }
  }
  *this |= added;
}

void RoaringBitmap::insert_range(uint64_t begin, uint64_t end) {
  RoaringBitmap added;
  while (begin < end) {
    uint64_t base = begin & ~uint64_t(0xFFFF), last = std::min(end, base + 65536);
    Bits bits;
    bits.set_range(begin - base, last - base);
    added.containers_.push_back(bits.pack(high(static_cast<uint32_t>(begin))));
    begin = last;
  }
  *this |= added;
}

void RoaringBitmap::remove(uint32_t value) {
  if (!contains(value)) return;
  auto at = find(high(value));
  if (at->is_bits()) {
    Bits bits(*at);
    bits.words[low(value) / 64] &= ~(uint64_t(1) << value % 64);
    *at = bits.pack(at->key);
    return;
  }
  at->data.erase(std::ranges::lower_bound(at->data, low(value)));
  if (--at->count == 0) containers_.erase(at);
}

bool RoaringBitmap::contains(uint32_t value) const {
  auto at = find(high(value));
  return at != containers_.end() && at->key == high(value) && at->contains(low(value));
}

bool RoaringBitmap::contains_range(uint64_t begin, uint64_t end) const {
  if (begin >= end) return true;
  uint64_t below = begin ? rank(static_cast<uint32_t>(begin - 1)) : 0;
  return end <= kEverything && rank(static_cast<uint32_t>(end - 1)) - below == end - begin;
}

uint64_t RoaringBitmap::size() const {
  uint64_t size = 0;
  for (const auto& container : containers_) size += container.count;
  return size;
}

uint64_t RoaringBitmap::rank(uint32_t value) const {
  uint64_t rank = 0;
  for (const auto& container : containers_) {
    if (container.key > high(value)) break;
    if (container.key < high(value)) {
      rank += container.count;
    } else if (container.is_bits()) {
      auto word = [&](size_t i) {
        uint64_t bits;
        std::memcpy(&bits, container.data.data() + 4 * i, sizeof bits);
        return bits;
      };
      size_t last = low(value) / 64;
      for (size_t i = 0; i < last; ++i) rank += std::popcount(word(i));
      rank += std::popcount(word(last) << (63 - low(value) % 64));
    } else {
      rank += std::ranges::upper_bound(container.data, low(value)) - container.data.begin();
    }
  }
  return rank;
}

bool RoaringBitmap::intersects(const RoaringBitmap& other) const {
  RoaringBitmap both = *this;
  both &= other;
  return !both.empty();
}

template <class Combine>
void RoaringBitmap::combine(const RoaringBitmap& other, bool keep_left, bool keep_right, Combine&& combine) {
  std::vector<Container> result;
  auto left = containers_.begin();
  auto right = other.containers_.begin();
  while (left != containers_.end() || right != other.containers_.end()) {
    bool has_left = left != containers_.end() && (right == other.containers_.end() || left->key <= right->key);
    bool has_right = right != other.containers_.end() && (left == containers_.end() || right->key <= left->key);
    if (has_left && has_right) combine(*left, *right);
    if (has_left && (has_right || keep_left) && left->count) result.push_back(std::move(*left));
    if (!has_left && keep_right) result.push_back(*right);
    left += has_left;
    right += has_right;
  }
  containers_ = std::move(result);
}

RoaringBitmap& RoaringBitmap::operator|=(const RoaringBitmap& other) {
  if (this == &other || other.empty()) return *this;
  // Fast path for appending: all members of `other` come after ours, or this set is empty.
  if (empty() || containers_.back().key < other.containers_.front().key) {
    containers_.insert(containers_.end(), other.containers_.begin(), other.containers_.end());
    return *this;
  }
  combine(other, true, true, [](Container& left, const Container& right) {
    if (left.count + right.count <= Container::kMaxValues) {
      std::vector<uint16_t> values;
      std::ranges::set_union(left.data, right.data, std::back_inserter(values));
      left.count = static_cast<uint32_t>(values.size());
      left.data = std::move(values);
      return;
    }
    Bits bits(left), more(right);
    for (size_t i = 0; i < bits.words.size(); ++i) bits.words[i] |= more.words[i];
    left = bits.pack(left.key);
  });
  return *this;
}

RoaringBitmap& RoaringBitmap::operator&=(const RoaringBitmap& other) {
  if (this == &other) return *this;
  combine(other, false, false, [](Container& left, const Container& right) {
    if (!left.is_bits()) {
      std::erase_if(left.data, [&](uint16_t value) { return !right.contains(value); });
      left.count = static_cast<uint32_t>(left.data.size());
      return;
    }
    Bits bits(left), mask(right);
    for (size_t i = 0; i < bits.words.size(); ++i) bits.words[i] &= mask.words[i];
    left = bits.pack(left.key);
  });
  return *this;
}

RoaringBitmap& RoaringBitmap::operator-=(const RoaringBitmap& other) {
  if (this == &other) return *this = RoaringBitmap();
  combine(other, true, false, [](Container& left, const Container& right) {
    if (!left.is_bits()) {
      std::erase_if(left.data, [&](uint16_t value) { return right.contains(value); });
      left.count = static_cast<uint32_t>(left.data.size());
      return;
    }
    Bits bits(left), gone(right);
    for (size_t i = 0; i < bits.words.size(); ++i) bits.words[i] &= ~gone.words[i];
    left = bits.pack(left.key);
  });
  return *this;
}

std::vector<uint32_t> RoaringBitmap::to_vector() const {
  std::vector<uint32_t> values;
  values.reserve(size());
  for_each(0, kEverything, [&](uint32_t value) { values.push_back(value); });
  return values;
}

// -- Portable format -----------------------------------------------------------------------------------------------
//
// A cookie and the number of containers; for each container its key and its count minus one; the position of each
// container; their data. Files with run containers have another cookie, which includes the number of containers, and a
// bitmap that tells which ones are runs.

namespace {
constexpr uint32_t kCookie = 12346, kCookieWithRuns = 12347;
constexpr size_t kAlwaysWithPositions = 4;  // files with runs have no positions for fewer containers
}  // namespace

size_t RoaringBitmap::serialized_size() const {
  size_t size = 8;
  for (const auto& container : containers_) size += 8 + container.data.size() * 2;
  return size;
}

void RoaringBitmap::serialize(MutableBuffer& into) const {
  into.reserve(into.size() + serialized_size());
  into.append_value(kCookie);
  into.append_value(static_cast<uint32_t>(containers_.size()));
  for (const auto& container : containers_) {
    into.append_value(container.key);
    into.append_value(static_cast<uint16_t>(container.count - 1));
  }
  auto position = static_cast<uint32_t>(8 + 8 * containers_.size());
  for (const auto& container : containers_) {
    into.append_value(position);
    position += static_cast<uint32_t>(container.data.size() * 2);
  }
  for (const auto& container : containers_) into.append(container.data.data(), container.data.size() * 2);
}

Result<std::span<const uint8_t>> take_first(std::span<const uint8_t>& bytes, size_t size) {
  if (size > bytes.size()) return fail(kIo, "failed to fill whole buffer");
  auto taken = bytes.first(size);
  bytes = bytes.subspan(size);
  return taken;
}

Result<RoaringBitmap> RoaringBitmap::read(std::span<const uint8_t>& bytes) {
  auto numbers = [&](size_t count) -> Result<std::vector<uint16_t>> {
    auto taken = TRY(take_first(bytes, count * 2));
    std::vector<uint16_t> values(count);
    if (count) std::memcpy(values.data(), taken.data(), taken.size());
    return values;
  };
  auto wrong_count = [](size_t stated, size_t found) {
    return fail(kIo, fmt::format("Expected cardinality was {} but was {}", stated, found));
  };

  auto cookie = TRY(numbers(2));
  bool with_runs = cookie[0] == kCookieWithRuns;
  if (!with_runs && (cookie[0] != kCookie || cookie[1] != 0)) return fail(kIo, "unknown cookie value");
  size_t count = cookie[1] + size_t(1);
  if (!with_runs) {
    auto stated = TRY(numbers(2));
    count = stated[0] | size_t(stated[1]) << 16;
  }
  if (count > 65536) return fail(kIo, "size is greater than supported");
  auto run_flags = TRY(take_first(bytes, with_runs ? (count + 7) / 8 : 0));
  auto headers = TRY(numbers(count * 2));
  if (!with_runs || count >= kAlwaysWithPositions) TRY(take_first(bytes, count * 4));

  RoaringBitmap result;
  for (size_t i = 0; i < count; ++i) {
    Container container{headers[2 * i], headers[2 * i + 1] + uint32_t(1), {}};
    if (i && container.key <= headers[2 * i - 2])
      return fail(kIo, fmt::format("A container was out of order at index: {}", i));
    if (with_runs && run_flags[i / 8] >> (i % 8) & 1) {
      auto runs = TRY(numbers(TRY(numbers(1))[0] * size_t(2)));
      Bits bits;
      size_t next = 0;  // smallest valid start of the next run
      for (size_t k = 0; k < runs.size(); k += 2) {
        if (runs[k] < next) return fail(kIo, fmt::format("An element was out of order at index: {}", k / 2));
        next = runs[k] + runs[k + 1] + size_t(1);
        if (next > 65536) return fail(kIo, "A run passes the end of its container");
        bits.set_range(runs[k], next);
      }
      uint32_t stated = container.count;
      container = bits.pack(container.key);
      if (container.count != stated) return wrong_count(stated, container.count);
    } else if (container.is_bits()) {
      container.data = TRY(numbers(Container::kMaxValues));
      size_t found = 0;
      for (uint16_t word : container.data) found += std::popcount(word);
      if (found != container.count) return wrong_count(container.count, found);
    } else {
      container.data = TRY(numbers(container.count));
      for (size_t k = 1; k < container.data.size(); ++k) {
        if (container.data[k] == container.data[k - 1])
          return fail(kIo, fmt::format("Duplicate element found at index: {}", k));
        if (container.data[k] < container.data[k - 1])
          return fail(kIo, fmt::format("An element was out of order at index: {}", k));
      }
    }
    result.containers_.push_back(std::move(container));
  }
  return result;
}

}  // namespace tamber
