// Sets of rows across a whole table.
#pragma once

#include <map>

#include "platform/arrow/array.h"
#include "tamber-core/roaring.h"

namespace tamber {

// Where a row lies: its fragment in the upper half, its offset in the fragment in the lower.
constexpr uint64_t row_address(uint32_t fragment, uint32_t offset) { return uint64_t(fragment) << 32 | offset; }
constexpr uint32_t fragment_of(uint64_t address) { return static_cast<uint32_t>(address >> 32); }
constexpr uint32_t offset_of(uint64_t address) { return static_cast<uint32_t>(address); }

// Rows of one fragment: those in the set, or all but those.
struct FragmentRows {
  RoaringBitmap rows;
  bool inverted = false;

  static FragmentRows all() { return {{}, true}; }
  bool is_all() const { return inverted && rows.empty(); }
  bool is_none() const { return !inverted && rows.empty(); }
  bool contains(uint32_t offset) const { return rows.contains(offset) != inverted; }
  bool operator==(const FragmentRows&) const = default;
};

// A set of row addresses. Fragments can be in it as a whole, however many rows they have. A value.
class RowIdTreeMap {
 public:
  RowIdTreeMap() = default;
  explicit RowIdTreeMap(std::span<const uint64_t> addresses);

  void insert(uint64_t address);
  void insert_range(uint64_t begin, uint64_t end);
  void insert_fragment(uint32_t fragment);  // all rows of it
  void insert(uint32_t fragment, FragmentRows rows);
  void remove(uint64_t address);
  void remove_fragment(uint32_t fragment) { fragments_.erase(fragment); }
  void retain_fragments(std::span<const uint32_t> fragments);

  bool contains(uint64_t address) const;
  bool empty() const { return fragments_.empty(); }
  // Unknown when a fragment is in the set as a whole, or but for some rows.
  std::optional<uint64_t> size() const;
  std::optional<std::vector<uint64_t>> addresses() const;  // ascending

  RowIdTreeMap& operator|=(const RowIdTreeMap& other);
  RowIdTreeMap& operator&=(const RowIdTreeMap& other);
  RowIdTreeMap& operator-=(const RowIdTreeMap& other);
  bool operator==(const RowIdTreeMap&) const = default;

  // By fragment, ascending; none of the selections is empty.
  const std::map<uint32_t, FragmentRows>& fragments() const { return fragments_; }
  const FragmentRows* find(uint32_t fragment) const;

  // The form in which index files keep sets.
  size_t serialized_size() const;
  void serialize(MutableBuffer& into) const;
  static Result<RowIdTreeMap> deserialize(std::span<const uint8_t> bytes);

 private:
  void drop_empty();

  std::map<uint32_t, FragmentRows> fragments_;
};

size_t memory_size(const RowIdTreeMap& rows);

}  // namespace tamber
