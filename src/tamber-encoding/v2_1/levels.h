// Repetition and definition levels: how a column keeps the nulls and lists around its values.
//
// Only values have columns. The structs and lists that a value lies in are layers around it, and what they tell is
// stored as two small numbers for each entry of a page:
// - the repetition level says which lists begin here: 0 none, 1 the innermost one, and so on outwards. The highest one
//   begins a row.
// - the definition level says what is missing: 0 nothing, 1 the value, higher ones a struct or list further out. Layers
//   in which nothing is missing have no level.
// There is an entry for each value and, since it has none, for each list that is null or empty. [[1, null], null, [],
// [3]] has the repetition levels 1 0 1 1 1, the definition levels 0 1 2 3 0, and the values 1, null, 3.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/error.h"
#include "tamber-encoding/encodings.pb.h"

namespace tamber::v2_1 {

// The levels of a page, as it stores them.
struct PageLevels {
  std::vector<int> layers;            // encodings::RepDefLayer; the innermost, the values themselves, first
  std::vector<uint16_t> repetition;   // empty when there are no lists
  std::vector<uint16_t> definition;   // empty when nothing is missing
  uint16_t rows_begin = 0;            // the repetition level that begins a row: how many layers are lists
  uint16_t max_visible = UINT16_MAX;  // entries of higher definition levels have no value

  bool begins_row(size_t entry) const { return repetition.empty() || repetition[entry] == rows_begin; }
  bool has_value(size_t entry) const { return definition.empty() || definition[entry] <= max_visible; }
};

// What lies around the rows of an array: the way from the top of a table down to it. A value, extended layer by layer.
// While columns are gathered nobody knows yet which layers lack something, so each has its numbers, counted from the
// outside in.
class Nesting {
 public:
  explicit Nesting(size_t rows) : rows_(rows) {}

  // Adds a struct, or the values themselves, which have these nulls.
  Nesting in_items(const Bitmap& validity) const;
  // Adds lists. Those that are null, or lie in something null, must have no items.
  Nesting in_lists(const Bitmap& validity, std::span<const int64_t> offsets) const;

  // The levels of several arrays of one column, one behind the other.
  static PageLevels join(std::span<const Nesting> parts);

  size_t memory() const { return 2 * (begins_.size() + missing_.size()); }

 private:
  // Whether the innermost layer so far has a place for the entry.
  bool has_place(size_t entry) const { return missing_.empty() || !missing_[entry] || missing_[entry] > lists_end_; }

  size_t rows_;
  std::vector<bool> lists_;        // of each layer whether it is one of lists, the outermost first
  std::vector<uint16_t> begins_;   // the outermost list that begins at an entry, from 1; empty without lists
  std::vector<uint16_t> missing_;  // a number of the layer that lacks something; empty when all is there
  uint16_t next_ = 1;              // the number of the next layer; lists have two: null and empty
  uint16_t lists_end_ = 0;         // the last number of the innermost lists
};

// Puts nulls and lists back around values that come from any number of pages. Layers are taken from the inside out,
// each once. All is checked: levels come from a file.
class LevelReader {
 public:
  // `lists` tells of each layer whether it is one of lists, the innermost first.
  explicit LevelReader(std::vector<bool> lists) : lists_(std::move(lists)) {}

  // How a page's definition levels are to be read; without an error when its layers are those of this column.
  Result<std::vector<uint16_t>> numbers_of(std::span<const int> layers) const;
  // The next entries. Either span may be empty, when the page has no such levels.
  Result<> append(size_t entries, std::span<const uint16_t> repetition, std::span<const uint16_t> definition,
                  std::span<const uint16_t> numbers);

  // The nulls of so many values or structs; absent when there are none.
  Result<Bitmap> take_items(size_t length);
  struct Lists {
    std::vector<int64_t> offsets;
    Bitmap validity;
  };
  Result<Lists> take_lists();

 private:
  uint16_t next_list() const;  // the first number of the lists outside the current layer

  std::vector<bool> lists_;
  size_t entries_ = 0;
  std::vector<uint16_t> repetition_;  // empty without lists
  std::vector<uint16_t> missing_;     // numbers counted from the inside out; empty when all is there
  size_t layer_ = 0;
  uint16_t number_ = 1;  // of the current layer
};

}  // namespace tamber::v2_1
