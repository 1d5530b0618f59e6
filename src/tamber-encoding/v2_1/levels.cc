/*
 * Converts nulls and lists to levels and back. For writing, a Nesting is extended from the
 * outermost layer inwards with in_lists and in_items, and join turns the parts of a page into
 * stored levels. For reading, LevelReader collects the entries of pages with append; take_items
 * and take_lists then peel off layers from the innermost outwards. The writer numbers its layers
 * from the outside in and the reader from the inside out, with one number for an item layer and
 * two for a list layer: null, then empty.
 */
#include "tamber-encoding/v2_1/levels.h"

#include <algorithm>

#include "tamber-encoding/damaged.h"

namespace tamber::v2_1 {

// -- Writing ---------------------------------------------------------------------------------------------------------

Nesting Nesting::in_items(const Bitmap& validity) const {
  Nesting inner = *this;
  inner.lists_.push_back(false);
  // The number is used up even if nothing is null, so that parts with and without nulls number
  // their layers alike.
  uint16_t null = inner.next_++;
  if (!validity.present() || validity.all()) return inner;
  size_t entries = begins_.empty() ? rows_ : begins_.size();
  inner.missing_.resize(entries);
  // `item` must advance at every entry with a place, so the validity is read before asking whether
  // something is missing already. A number from an outer layer stays, as the outermost null
  // decides.
  for (size_t entry = 0, item = 0; entry < entries; ++entry)
    if (has_place(entry) && !validity[item++] && !inner.missing_[entry]) inner.missing_[entry] = null;
  return inner;
}

// Every outer entry becomes one entry per item, or a single one if its list is null or empty. With
// next_ = 1, the lists [a, b], [] and null give begins 1, 0, 1, 1 and missing 0, 0, 2, 1.
Nesting Nesting::in_lists(const Bitmap& validity, std::span<const int64_t> offsets) const {
  Nesting inner(rows_);
  inner.lists_ = lists_;
  inner.lists_.push_back(true);
  inner.next_ = next_ + 2;
  inner.lists_end_ = next_ + 1;
  uint16_t depth = static_cast<uint16_t>(std::ranges::count(inner.lists_, true));
  size_t entries = begins_.empty() ? rows_ : begins_.size();
  size_t most = entries + static_cast<size_t>(offsets.back() - offsets.front());
  inner.begins_.reserve(most);
  inner.missing_.reserve(most);
  for (size_t entry = 0, list = 0; entry < entries; ++entry) {
    uint16_t begins = begins_.empty() ? 0 : begins_[entry], missing = missing_.empty() ? 0 : missing_[entry];
    int64_t length = 0;
    if (has_place(entry)) {
      // Depth 1 is the outermost list. If an outer list begins here too, its smaller depth stays,
      // since it implies that the inner ones begin.
      if (!begins) begins = depth;
      length = offsets[list + 1] - offsets[list];
      bool valid = !validity.present() || validity[list];
      if (!missing && length == 0) missing = valid ? next_ + 1 : next_;
      ++list;
    }
    inner.begins_.push_back(begins);
    inner.missing_.push_back(missing);
    // The other items begin no list and miss nothing yet, so zeros are right for both.
    if (length > 1) {
      inner.begins_.resize(inner.begins_.size() + length - 1);
      inner.missing_.resize(inner.missing_.size() + length - 1);
    }
  }
  // An empty vector means that nothing is missing, which lets join leave out the definition
  // levels.
  if (std::ranges::count(inner.missing_, 0) == static_cast<ptrdiff_t>(inner.missing_.size())) inner.missing_.clear();
  return inner;
}

PageLevels Nesting::join(std::span<const Nesting> parts) {
  const std::vector<bool>& lists = parts[0].lists_;
  PageLevels levels;
  bool any_missing = false, any_lists = std::ranges::count(lists, true) > 0;
  for (const Nesting& part : parts) any_missing |= !part.missing_.empty();
  for (const Nesting& part : parts) {
    if (any_lists) levels.repetition.insert(levels.repetition.end(), part.begins_.begin(), part.begins_.end());
    if (!any_missing) continue;
    levels.definition.insert(levels.definition.end(), part.missing_.begin(), part.missing_.end());
    // As soon as one part has nulls, the others need zeros, or the levels would shift against the
    // entries.
    if (part.missing_.empty())
      levels.definition.resize(levels.definition.size() + (any_lists ? part.begins_.size() : part.rows_));
  }
  std::vector<bool> used(parts[0].next_);
  for (uint16_t number : levels.definition) used[number] = true;

  // Stored levels are counted from the inside out, and skip what doesn't occur.
  std::vector<uint16_t> stored(parts[0].next_);
  uint16_t next = 1, number = parts[0].next_;
  // For nullable items in lists, the writer's numbers are 1 null list, 2 empty list, 3 null item.
  // If only 2 and 3 occur, 3 is stored as 1 and 2 as 2.
  for (size_t i = lists.size(); i-- > 0;) {
    number -= lists[i] ? 2 : 1;
    bool null = used[number], empty = lists[i] && used[number + 1];
    // At the innermost list, `next` - 1 is the highest level given to the items within. Entries up
    // to it have a value, if only a null one.
    if (lists[i] && levels.rows_begin++ == 0) levels.max_visible = next - 1;
    if (null) stored[number] = next++;
    if (empty) stored[number + 1] = next++;
    levels.layers.push_back(!lists[i]       ? (null ? encodings::RepdefNullableItem : encodings::RepdefAllValidItem)
                            : null && empty ? encodings::RepdefNullAndEmptyList
                            : null          ? encodings::RepdefNullableList
                            : empty         ? encodings::RepdefEmptyableList
                                            : encodings::RepdefAllValidList);
  }
  for (uint16_t& level : levels.definition) level = stored[level];
  // Turned round, so that the highest level begins a row: of two lists, depth 1 becomes 2 and
  // depth 2 becomes 1.
  for (uint16_t& level : levels.repetition) level = level ? levels.rows_begin + 1 - level : 0;
  return levels;
}

// -- Reading ---------------------------------------------------------------------------------------------------------

Result<std::vector<uint16_t>> LevelReader::numbers_of(std::span<const int> layers) const {
  // Builds the table from stored levels to the reader's numbers, which have no gaps for absent
  // kinds. A nullable item in an emptyable list gives {0, 1, 3}.
  if (layers.size() != lists_.size()) return damaged("it has other layers than its column");
  std::vector<uint16_t> numbers = {0};
  uint16_t number = 1;
  for (size_t i = 0; i < layers.size(); ++i) {
    int layer = layers[i];
    bool lists = layer == encodings::RepdefAllValidList || layer == encodings::RepdefNullableList ||
                 layer == encodings::RepdefEmptyableList || layer == encodings::RepdefNullAndEmptyList;
    bool items = layer == encodings::RepdefAllValidItem || layer == encodings::RepdefNullableItem;
    if (lists == items || lists != lists_[i]) return damaged("it has other layers than its column");
    if (layer == encodings::RepdefNullableItem || layer == encodings::RepdefNullableList ||
        layer == encodings::RepdefNullAndEmptyList)
      numbers.push_back(number);
    if (layer == encodings::RepdefEmptyableList || layer == encodings::RepdefNullAndEmptyList)
      numbers.push_back(number + 1);
    number += lists ? 2 : 1;
  }
  return numbers;
}

// All pages must be appended before the first layer is taken, as taking lists shrinks the entries
// in place. A definition list that isn't empty must have `entries` levels.
Result<> LevelReader::append(size_t entries, std::span<const uint16_t> repetition, std::span<const uint16_t> definition,
                             std::span<const uint16_t> numbers) {
  repetition_.insert(repetition_.end(), repetition.begin(), repetition.end());
  if (!definition.empty() && numbers.size() > 1) {
    // Also fills in zeros for earlier pages that had no definition levels.
    missing_.resize(entries_ + entries);
    uint16_t highest = 0;
    for (uint16_t level : definition) highest = std::max(highest, level);
    if (highest >= numbers.size()) return damaged("it has more levels than layers");
    for (size_t i = 0; i < entries; ++i) missing_[entries_ + i] = numbers[definition[i]];
  }
  entries_ += entries;
  if (!missing_.empty()) missing_.resize(entries_);
  return {};
}

// Numbers from this one on mean that a list further out is null or empty, so there is no place for
// an item. Without such a list, the result is above all numbers.
uint16_t LevelReader::next_list() const {
  uint16_t number = number_;
  for (size_t i = layer_; i < lists_.size(); ++i) {
    if (lists_[i]) return number;
    ++number;
  }
  return UINT16_MAX;
}

Result<Bitmap> LevelReader::take_items(size_t length) {
  uint16_t end = next_list(), null = number_++;
  ++layer_;
  if (missing_.empty()) return Bitmap();
  BitmapBuilder validity(missing_.size());
  // Without lists, every entry is an item, so 64 can be packed at a time.
  if (end == UINT16_MAX && repetition_.empty()) {
    for (size_t at = 0; at < missing_.size(); at += 64) {
      size_t count = std::min<size_t>(64, missing_.size() - at);
      uint64_t word = 0;
      for (size_t i = 0; i < count; ++i) word |= uint64_t(missing_[at + i] < null) << i;
      validity.append_word(word, count);
    }
  } else {
    for (uint16_t missing : missing_)
      if (missing < end) validity.append(missing < null);
  }
  if (validity.length() != length) return damaged("its levels tell of other values than it has");
  Bitmap bits = std::move(validity).finish();
  return bits.all() ? Bitmap() : bits;
}

Result<LevelReader::Lists> LevelReader::take_lists() {
  uint16_t null = number_, empty = number_ + 1;
  ++layer_;
  number_ += 2;
  // Must come after number_ and layer_ have moved on, to find the next list outwards and not this
  // one.
  uint16_t end = next_list();
  Lists lists;
  lists.offsets.reserve(repetition_.size() + 1);
  BitmapBuilder validity(repetition_.size());
  int64_t items = 0;
  size_t num_outer_entries = 0;
  bool any_null = false;
  // Rewrites the entries in place as those of the next layer outwards; the write position never
  // passes the read position. With null = 2 and empty = 3, repetition 1, 0, 1, 1 and missing 0, 0,
  // 3, 2 give offsets 0, 2, 2, 2, and only the last list is null.
  for (size_t entry = 0; entry < repetition_.size(); ++entry) {
    if (repetition_[entry] == 0) {
      ++items;
      continue;
    }
    uint16_t missing = missing_.empty() ? 0 : missing_[entry];
    repetition_[num_outer_entries] = repetition_[entry] - 1;
    if (!missing_.empty()) missing_[num_outer_entries] = missing;
    ++num_outer_entries;
    if (missing >= end) continue;  // there is no list here: an outer one is null or empty
    lists.offsets.push_back(items);
    bool valid = missing < null || missing == empty;
    validity.append(valid);
    any_null |= !valid;
    // The entry that begins a list is also its first item, unless the list is null or empty.
    items += missing < null;
  }
  lists.offsets.push_back(items);
  if (any_null) lists.validity = std::move(validity).finish();
  repetition_.resize(num_outer_entries);
  if (!missing_.empty()) missing_.resize(num_outer_entries);
  entries_ = num_outer_entries;
  return lists;
}

}  // namespace tamber::v2_1
