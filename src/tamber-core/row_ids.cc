/*
 * Keeps a set of 64-bit row addresses as a sorted map from fragment id to a bitmap, which lists
 * either the rows in the set or, when inverted, the rows left out. Single-row changes edit the
 * bitmap in the direction the flag demands, while the set operators go fragment by fragment
 * through intersect, unite and inverse. A fragment without rows has no entry: whatever can empty
 * an entry also drops it, so empty() and operator== need only look at the map. deserialize
 * rebuilds the map through insert and so keeps that rule.
 */
#include "tamber-core/row_ids.h"

#include "platform/arrow/builder.h"

namespace tamber {
namespace {

// One more than a uint32_t can hold, so range arithmetic stays in 64 bits.
constexpr uint64_t kFragmentRows = uint64_t(1) << 32;

// Intersection, union and complement of sets that may be stored as their complement.
FragmentRows intersect(FragmentRows left, const FragmentRows& right) {
  // Rows outside both lists are those outside their union: all but {1} and all but {2} give all
  // but {1, 2}. No other case gives an inverted result.
  if (left.inverted && right.inverted)
    left.rows |= right.rows;
  else if (!left.inverted && !right.inverted)
    left.rows &= right.rows;
  else if (right.inverted)
    left.rows -= right.rows;
  else {
    // Only left is a complement, so the result is right without the rows that left excludes.
    RoaringBitmap rows = right.rows;
    rows -= left.rows;
    left = {std::move(rows), false};
  }
  return left;
}
FragmentRows inverse(FragmentRows selection) {
  selection.inverted = !selection.inverted;
  return selection;
}
FragmentRows unite(FragmentRows left, const FragmentRows& right) {
  if (!left.inverted && !right.inverted) {
    left.rows |= right.rows;
    return left;
  }
  // De Morgan: {1} with all but {1, 2} becomes all but {1} intersected with {1, 2}, which is {2},
  // and its inverse is all but {2}.
  return inverse(intersect(inverse(std::move(left)), inverse(right)));
}

}  // namespace

RowIdTreeMap::RowIdTreeMap(std::span<const uint64_t> addresses) {
  std::vector<uint64_t> sorted;
  if (!std::ranges::is_sorted(addresses)) {
    // The span is read-only, so sorting needs a copy, which must live as long as the loop below
    // reads from it.
    sorted.assign(addresses.begin(), addresses.end());
    std::ranges::sort(sorted);
    addresses = sorted;
  }
  std::vector<uint32_t> offsets;
  for (size_t i = 0; i < addresses.size();) {
    uint32_t fragment = fragment_of(addresses[i]);
    offsets.clear();
    // Advances the outer loop's index, by at least one. Sorting puts the rows of a fragment side
    // by side, so each fragment is inserted once.
    for (; i < addresses.size() && fragment_of(addresses[i]) == fragment; ++i)
      offsets.push_back(offset_of(addresses[i]));
    insert(fragment, {RoaringBitmap(offsets), false});
  }
}

void RowIdTreeMap::insert(uint64_t address) {
  FragmentRows& selection = fragments_[fragment_of(address)];
  // In a complement, adding a row means taking it off the excluded ones.
  if (selection.inverted)
    selection.rows.remove(offset_of(address));
  else
    selection.rows.insert(offset_of(address));
}

void RowIdTreeMap::insert_range(uint64_t begin, uint64_t end) {
  while (begin < end) {
    // Cuts the range at fragment ends. From offset 0xFFFFFFFE of fragment 1 to offset 2 of
    // fragment 3, the pieces have 2, 2^32 and 2 rows, and the middle one is stored as a whole
    // fragment without a bitmap.
    uint64_t offset = offset_of(begin), count = std::min(end - begin, kFragmentRows - offset);
    if (count == kFragmentRows) {
      insert_fragment(fragment_of(begin));
    } else {
      RoaringBitmap rows;
      rows.insert_range(offset, offset + count);
      insert(fragment_of(begin), {std::move(rows), false});
    }
    begin += count;
  }
}

void RowIdTreeMap::insert_fragment(uint32_t fragment) { fragments_[fragment] = FragmentRows::all(); }

void RowIdTreeMap::insert(uint32_t fragment, FragmentRows rows) {
  if (rows.is_none()) return;
  // try_emplace leaves rows untouched if the fragment already has an entry, so the next line can
  // still read it.
  auto [at, is_new] = fragments_.try_emplace(fragment, std::move(rows));
  if (!is_new) at->second = unite(std::move(at->second), rows);
}

void RowIdTreeMap::remove(uint64_t address) {
  auto at = fragments_.find(fragment_of(address));
  if (at == fragments_.end()) return;
  if (at->second.inverted)
    at->second.rows.insert(offset_of(address));
  else
    at->second.rows.remove(offset_of(address));
  if (at->second.is_none()) fragments_.erase(at);
}

// Moves map nodes instead of copying bitmaps. Ids that are unknown or repeated extract nothing and
// are skipped.
void RowIdTreeMap::retain_fragments(std::span<const uint32_t> fragments) {
  std::map<uint32_t, FragmentRows> retained_fragments;
  for (uint32_t fragment : fragments)
    if (auto node = fragments_.extract(fragment)) retained_fragments.insert(std::move(node));
  fragments_ = std::move(retained_fragments);
}

const FragmentRows* RowIdTreeMap::find(uint32_t fragment) const {
  auto at = fragments_.find(fragment);
  return at == fragments_.end() ? nullptr : &at->second;
}

bool RowIdTreeMap::contains(uint64_t address) const {
  auto selection = find(fragment_of(address));
  return selection && selection->contains(offset_of(address));
}

std::optional<uint64_t> RowIdTreeMap::size() const {
  uint64_t size = 0;
  for (const auto& [fragment, selection] : fragments_) {
    if (selection.inverted) return std::nullopt;
    size += selection.rows.size();
  }
  return size;
}

std::optional<std::vector<uint64_t>> RowIdTreeMap::addresses() const {
  auto count = size();
  if (!count) return std::nullopt;
  std::vector<uint64_t> addresses;
  addresses.reserve(*count);
  for (const auto& [fragment, selection] : fragments_)
    for (uint32_t offset : selection.rows.to_vector()) addresses.push_back(row_address(fragment, offset));
  return addresses;
}

RowIdTreeMap& RowIdTreeMap::operator|=(const RowIdTreeMap& other) {
  if (this == &other) return *this;
  for (const auto& [fragment, selection] : other.fragments_) insert(fragment, selection);
  return *this;
}

RowIdTreeMap& RowIdTreeMap::operator&=(const RowIdTreeMap& other) {
  // Without this check, intersect would read its right side from the bitmap just moved into its
  // left.
  if (this == &other) return *this;
  for (auto& [fragment, selection] : fragments_) {
    auto theirs = other.find(fragment);
    // Only empties the entry here, since erasing it would break the loop over the map; drop_empty
    // removes it afterwards.
    selection = theirs ? intersect(std::move(selection), *theirs) : FragmentRows();
  }
  drop_empty();
  return *this;
}

RowIdTreeMap& RowIdTreeMap::operator-=(const RowIdTreeMap& other) {
  if (this == &other) return *this = RowIdTreeMap();
  // A minus B is A intersected with the complement of B; fragments that other lacks stay as they
  // are.
  for (auto& [fragment, selection] : fragments_)
    if (auto theirs = other.find(fragment)) selection = intersect(std::move(selection), inverse(*theirs));
  drop_empty();
  return *this;
}

void RowIdTreeMap::drop_empty() {
  std::erase_if(fragments_, [](const auto& entry) { return entry.second.is_none(); });
}

// Format: the number of fragments, then for each its id, the length of its bitmap, and the bitmap. Length 0 means all
// rows. A complement ("all but these") has kAllBut before the length; only filters passed between the steps of a query
// use it, never files.
constexpr uint32_t kAllBut = ~uint32_t(0);

// Must agree with serialize: rows 1 and 2 of one fragment take 4 bytes for the count, 8 for id and
// length, and 20 for the bitmap, 32 in all.
size_t RowIdTreeMap::serialized_size() const {
  size_t size = 4;
  for (const auto& [fragment, selection] : fragments_)
    size += selection.is_all() ? 8 : (selection.inverted ? 12 : 8) + selection.rows.serialized_size();
  return size;
}

void RowIdTreeMap::serialize(MutableBuffer& into) const {
  into.append_value(static_cast<uint32_t>(fragments_.size()));
  for (const auto& [fragment, selection] : fragments_) {
    into.append_value(fragment);
    if (selection.is_all()) {
      into.append_value(uint32_t(0));
      continue;
    }
    if (selection.inverted) into.append_value(kAllBut);
    into.append_value(static_cast<uint32_t>(selection.rows.serialized_size()));
    selection.rows.serialize(into);
  }
}

Result<RowIdTreeMap> RowIdTreeMap::deserialize(std::span<const uint8_t> bytes) {
  auto number = [&]() -> Result<uint32_t> {
    uint32_t value;
    std::memcpy(&value, TRY(take_first(bytes, 4)).data(), 4);
    return value;
  };
  RowIdTreeMap result;
  uint32_t count = TRY(number());
  // A count larger than the entries present ends in a failed read, not in a large allocation.
  for (uint32_t i = 0; i < count; ++i) {
    uint32_t fragment = TRY(number());
    uint32_t length = TRY(number());
    FragmentRows selection = FragmentRows::all();
    if (length) {
      selection.inverted = length == kAllBut;
      if (selection.inverted) length = TRY(number());
      selection.rows = TRY(RoaringBitmap::deserialize(TRY(take_first(bytes, length))));
    }
    result.fragments_.erase(fragment);  // the last entry of a fragment wins
    // Drops an entry whose bitmap is empty, so even then the earlier entry of that fragment is
    // gone.
    result.insert(fragment, std::move(selection));
  }
  return result;
}

size_t memory_size(const RowIdTreeMap& rows) {
  size_t size = sizeof rows;
  for (const auto& [fragment, selection] : rows.fragments()) size += 64 + memory_size(selection.rows);
  return size;
}

}  // namespace tamber
