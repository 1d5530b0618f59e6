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

// A filter on rows: only those of a set, or all but those. Any combination of filters is again one of the two.
class RowIdMask {
 public:
  RowIdMask() = default;  // every row passes
  static RowIdMask allow(RowIdTreeMap rows) { return RowIdMask(std::move(rows), true); }
  static RowIdMask block(RowIdTreeMap rows) { return RowIdMask(std::move(rows), false); }

  bool selected(uint64_t address) const { return rows_.contains(address) == allows_; }
  // Positions of the addresses that pass.
  std::vector<uint64_t> selected_indices(std::span<const uint64_t> addresses) const;
  bool selects_all() const { return !allows_ && rows_.empty(); }

  // The rows that pass, or null when the filter says which do not; and the other way round.
  const RowIdTreeMap* allow_list() const { return allows_ ? &rows_ : nullptr; }
  const RowIdTreeMap* block_list() const { return allows_ ? nullptr : &rows_; }

  friend RowIdMask operator&(RowIdMask left, const RowIdMask& right);
  friend RowIdMask operator|(RowIdMask left, const RowIdMask& right);
  friend RowIdMask operator~(RowIdMask mask) {
    mask.allows_ = !mask.allows_;
    return mask;
  }
  bool operator==(const RowIdMask&) const = default;

  // Two binary values, the block list and the allow list: how filters travel between steps of a plan.
  Result<ArrayPtr> to_arrow() const;
  static Result<RowIdMask> from_arrow(const Array& array);

 private:
  RowIdMask(RowIdTreeMap rows, bool allows) : rows_(std::move(rows)), allows_(allows) {}

  RowIdTreeMap rows_;
  bool allows_ = false;
};

inline size_t memory_size(const RowIdMask& mask) {
  return sizeof mask + memory_size(mask.allow_list() ? *mask.allow_list() : *mask.block_list());
}

}  // namespace tamber
