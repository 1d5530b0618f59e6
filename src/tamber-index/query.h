// What indexes are asked.
#pragma once

#include <variant>

#include "platform/arrow/array.h"
#include "tamber-io/row_selection.h"
#include "tamber-linalg/column_query.h"

namespace tamber {

// A condition on the indexed column. Values have its type, or that of its items, and are never null. They mean what
// they mean to compare(): where files keep another order of numbers, the index translates.
struct IndexQuery {
  enum class Kind : uint8_t { Range, In, IsNull, HasAll, HasAny, Contains };
  struct Range {
    ArrayPtr lower = {}, upper = {};  // one row each; null: no bound
    bool with_lower = false, with_upper = false;
  };
  Kind kind = Kind::IsNull;
  Range range = {};
  ArrayPtr values = {};  // In: one of these; HasAll, HasAny: what a list has; Contains: a part of a text
  bool exact = true;     // else find() gives some rows more, and all must be tested
};

struct VectorQuery {
  ArrayPtr vector;  // for score(), where rows are lists of vectors, several end to end
  uint64_t count = 10;
  DistanceRange range = {};
  RowRange partitions = {0, 20};        // to look into, counted from the nearest
  std::optional<uint64_t> effort = {};  // rows that a graph search keeps in sight
};

struct TextQuery {
  std::string words;
  uint64_t count = 10;
  bool all = false;                    // each word must occur
  std::optional<uint32_t> slop = {};   // as a phrase
  std::optional<uint32_t> typos = {};  // that each word may have: characters inserted, left out or replaced
  uint32_t prefix = 0;                 // bytes of a word that have none
  uint64_t expansions = 50;            // tokens that the words may be meant for, all together
  float wand_factor = 1;               // texts below so many times the worst score found may be left out
  bool one_text = false;               // rows have one text each: of several in an index, the last is today's
};
using RankQuery = std::variant<VectorQuery, TextQuery>;

}  // namespace tamber
