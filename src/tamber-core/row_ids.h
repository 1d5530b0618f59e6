// Row addresses, and sets of rows across a whole table.
#pragma once

#include <map>

#include "platform/arrow/array.h"
#include "tamber-core/roaring.h"

namespace tamber {

// A row address: the fragment id in the upper 32 bits, the offset in the fragment in the lower 32.
constexpr uint64_t row_address(uint32_t fragment, uint32_t offset) { return uint64_t(fragment) << 32 | offset; }
constexpr uint32_t fragment_of(uint64_t address) { return static_cast<uint32_t>(address >> 32); }
constexpr uint32_t offset_of(uint64_t address) { return static_cast<uint32_t>(address); }

// A set of rows of one fragment, or its complement (`inverted`).
struct FragmentRows {
  RoaringBitmap rows;
  bool inverted = false;

  static FragmentRows all() { return {{}, true}; }
  bool is_all() const { return inverted && rows.empty(); }
  bool is_none() const { return !inverted && rows.empty(); }
  bool contains(uint32_t offset) const { return rows.contains(offset) != inverted; }
  bool operator==(const FragmentRows&) const = default;
};

// A set of row addresses: a Roaring bitmap per fragment. Whole fragments take no space, however many rows they have. A
// value.
class RowIdTreeMap {
 public:
  RowIdTreeMap() = default;
  explicit RowIdTreeMap(std::span<const uint64_t> addresses);

  void insert(uint64_t address);
  void insert_range(uint64_t begin, uint64_t end);
  void insert_fragment(uint32_t fragment);  // all rows of a fragment
  void insert(uint32_t fragment, FragmentRows rows);
  void remove(uint64_t address);
  void remove_fragment(uint32_t fragment) { fragments_.erase(fragment); }
  void retain_fragments(std::span<const uint32_t> fragments);

  bool contains(uint64_t address) const;
  bool empty() const { return fragments_.empty(); }
  // nullopt if the set contains a whole fragment, or a fragment without some rows: their number of rows is not known
  // here.
  std::optional<uint64_t> size() const;
  std::optional<std::vector<uint64_t>> addresses() const;  // ascending

  RowIdTreeMap& operator|=(const RowIdTreeMap& other);
  RowIdTreeMap& operator&=(const RowIdTreeMap& other);
  RowIdTreeMap& operator-=(const RowIdTreeMap& other);
  bool operator==(const RowIdTreeMap&) const = default;

  // Sorted by fragment; no entry is empty.
  const std::map<uint32_t, FragmentRows>& fragments() const { return fragments_; }
  const FragmentRows* find(uint32_t fragment) const;

  // The form in which index files store sets.
  size_t serialized_size() const;
  void serialize(MutableBuffer& into) const;
  static Result<RowIdTreeMap> deserialize(std::span<const uint8_t> bytes);

 private:
  void drop_empty();

  std::map<uint32_t, FragmentRows> fragments_;
};

size_t memory_size(const RowIdTreeMap& rows);

}  // namespace tamber
