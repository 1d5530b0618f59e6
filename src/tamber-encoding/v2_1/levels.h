// Repetition and definition levels: how the nulls and lists of nested columns are stored.
//
// Only leaf fields have columns. The structs and lists around a value are its layers. A page has entries: one for each
// value, and one for each list that is null or empty, since that has no value. Each entry has two small numbers:
// - repetition level: which lists begin here. 0: none, 1: the innermost, and so on outwards; the highest begins a row.
// - definition level: what is null or empty. 0: nothing, 1: the value, higher ones: a struct or list further out. Only
//   what occurs in the page has a level: a layer without nulls has none for them.
//
// Example: the rows [1, null], null, [], [3] have the repetition levels 1 0 1 1 1, the definition levels 0 1 2 3 0, and
// the values 1, null, 3.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/error.h"
#include "tamber-encoding/encodings.pb.h"

namespace tamber::v2_1 {

// The levels of a page as stored.
struct PageLevels {
  std::vector<int> layers;            // encodings::RepDefLayer; from the values themselves outwards
  std::vector<uint16_t> repetition;   // empty if there are no lists
  std::vector<uint16_t> definition;   // empty if there are no nulls and no empty lists
  uint16_t rows_begin = 0;            // the repetition level that begins a row: the number of list layers
  uint16_t max_visible = UINT16_MAX;  // entries with a higher definition level have no value

  bool begins_row(size_t entry) const { return repetition.empty() || repetition[entry] == rows_begin; }
  bool has_value(size_t entry) const { return definition.empty() || definition[entry] <= max_visible; }
};

// The writer's side: the nulls and lists around an array, built layer by layer from the top-level field down to the
// values. An immutable value.
//
// Stored levels skip layers without nulls, which are only known when the page is complete. Until then each layer has
// fixed numbers, counted from the outside in; join() converts them.
class Nesting {
 public:
  explicit Nesting(size_t rows) : rows_(rows) {}

  // Adds a layer for a struct, or for the values themselves.
  Nesting in_items(const Bitmap& validity) const;
  // Adds a layer for lists. Lists that are null, or inside something null, must have no items.
  Nesting in_lists(const Bitmap& validity, std::span<const int64_t> offsets) const;

  // The levels of a page made of several arrays.
  static PageLevels join(std::span<const Nesting> parts);

  size_t memory() const { return 2 * (begins_.size() + missing_.size()); }

 private:
  // Whether the innermost layer so far has an element for the entry: there is none in null and empty lists.
  bool has_place(size_t entry) const { return missing_.empty() || !missing_[entry] || missing_[entry] > lists_end_; }

  size_t rows_;
  std::vector<bool> lists_;        // for each layer, whether it is a list; the outermost first
  std::vector<uint16_t> begins_;   // for each entry, the outermost list that begins there, from 1; empty without lists
  std::vector<uint16_t> missing_;  // for each entry, the number of what is null or empty, or 0; empty if nothing is
  uint16_t next_ = 1;              // the number of the next layer; lists have two: for null and for empty
  uint16_t lists_end_ = 0;         // the last number of the innermost list layer
};

// The reader's side: rebuilds nulls and lists from the levels of any number of pages. First append() all entries, then
// take each layer once, from the values outwards. Levels come from files, so all of them are checked.
class LevelReader {
 public:
  // `lists`: for each layer, whether it is a list; the innermost first.
  explicit LevelReader(std::vector<bool> lists) : lists_(std::move(lists)) {}

  // Converts a page's definition levels to fixed numbers: index by level. Fails if the page has other layers than the
  // column.
  Result<std::vector<uint16_t>> numbers_of(std::span<const int> layers) const;
  // Adds entries. A span is empty if the page has no such levels.
  Result<> append(size_t entries, std::span<const uint16_t> repetition, std::span<const uint16_t> definition,
                  std::span<const uint16_t> numbers);

  // The validity of the next layer, which are `length` values or structs; absent if none is null.
  Result<Bitmap> take_items(size_t length);
  struct Lists {
    std::vector<int64_t> offsets;
    Bitmap validity;
  };
  Result<Lists> take_lists();

 private:
  uint16_t next_list() const;  // the first number of the next list layer outwards

  std::vector<bool> lists_;
  size_t entries_ = 0;
  std::vector<uint16_t> repetition_;  // empty without lists
  std::vector<uint16_t> missing_;     // numbers counted from the inside out; empty if nothing is null or empty
  size_t layer_ = 0;
  uint16_t number_ = 1;  // of the current layer
};

}  // namespace tamber::v2_1
