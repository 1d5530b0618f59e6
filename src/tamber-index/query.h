// The queries that indexes answer: predicates, vector search and full-text search.
#pragma once

#include <variant>

#include "platform/arrow/array.h"
#include "tamber-core/row_moves.h"
#include "tamber-io/row_selection.h"
#include "tamber-linalg/column_query.h"

namespace tamber {

// A predicate on the indexed column. Values have its type, or the type of its items for lists, and are never null. They
// compare as in compare(); an index whose files sort numbers differently translates them.
struct IndexQuery {
  enum class Kind : uint8_t { Range, In, IsNull, HasAll, HasAny, Contains };
  struct Range {
    ArrayPtr lower = {}, upper = {};  // one row each; null: unbounded
    bool with_lower = false, with_upper = false;
  };
  Kind kind = Kind::IsNull;
  Range range = {};
  ArrayPtr values = {};  // In: equal to one of these; HasAll, HasAny: items of a list; Contains: a substring
  bool exact = true;     // if false, find() may return false positives: every row must be checked
};

struct VectorQuery {
  ArrayPtr vector;  // for score() on columns with lists of vectors: several, end to end
  uint64_t count = 10;
  DistanceRange range = {};
  RowRange partitions = {0, 20};           // nprobes: which partitions to search, counted from the nearest
  std::optional<uint64_t> ef_search = {};  // ef_search of HNSW: the number of candidates
  // Of equally near rows, those with the lowest addresses are found. Null: their ids in the index have this order.
  RowMovesPtr moves = {};
};

// A match or a phrase. Or a boolean query, which has `must` and `should` instead of words, and of the other settings
// only `count`, `wand_factor`, `one_text` and `moves`.
struct TextQuery {
  std::string words;
  uint64_t count = 10;
  bool all = false;                        // AND instead of OR: each word must occur
  std::optional<uint32_t> slop = {};       // phrase search: how many words may come between
  std::optional<uint32_t> max_edits = {};  // fuzzy search: the largest edit distance (Levenshtein) of each word
  uint32_t prefix = 0;                     // length in bytes of the prefix that must match exactly
  uint64_t expansions = 50;                // fuzzy search: the most tokens that the words expand to, in total
  float wand_factor = 1;   // WAND pruning: texts with scores below this factor times the k-th best may be skipped
  bool one_text = false;   // each row has one text: if the index has several, the last one is current
  RowMovesPtr moves = {};  // as above, for rows with equal scores

  // Finds the rows that all of `must` find, or if there are none, some of `should`; without those that `must_not`
  // finds. The score is the sum of `must` and `should`, each times its `boost`. Needs `one_text` if rows have several
  // texts.
  std::vector<TextQuery> must = {}, should = {}, must_not = {};
  float boost = 1;  // only within another query

  bool is_boolean() const { return !must.empty() || !should.empty(); }
};
using RankQuery = std::variant<VectorQuery, TextQuery>;

}  // namespace tamber
