// Full-text queries over the columns of a table: words and phrases, alone or put together.
#pragma once

#include <variant>

#include "platform/engine/expression.h"
#include "tamber/dataset/index.h"

namespace tamber {

// Words, in one column.
struct MatchQuery {
  std::optional<std::string> column = {};  // every column with a full-text index when not given
  std::string terms;
  float boost = 1;               // what scores are multiplied with
  uint32_t fuzziness = 0;        // characters of each word that may be wrong
  uint64_t max_expansions = 50;  // words that those with typos may be meant for, all together
  bool all = false;              // each word must occur
  uint32_t prefix_length = 0;    // bytes of a word that must be right
};

// Words one behind the other, each up to `slop` further than typed.
struct PhraseQuery {
  std::optional<std::string> column = {};
  std::string terms;
  uint32_t slop = 0;
};

struct FtsQuery;

// What `positive` finds. Rows that `negative` finds too lose that score, multiplied with `negative_boost`.
struct BoostQuery {
  std::shared_ptr<const FtsQuery> positive, negative;
  float negative_boost = 0.5;
};

// In several columns; the best score counts.
struct MultiMatchQuery {
  std::vector<MatchQuery> match_queries;
};

// Scores of `must` and `should` are added up. Where something must be found, `should` finds no further rows.
struct BooleanQuery {
  std::vector<FtsQuery> should = {}, must = {}, must_not = {};
};

struct FtsQuery {
  std::variant<MatchQuery, PhraseQuery, BoostQuery, MultiMatchQuery, BooleanQuery> node;
};

// Whether a match or a phrase names no column.
bool has_missing_column(const FtsQuery& query);
// The query with these columns, which have an index, where none is named: a match then looks into all of them.
Result<FtsQuery> fill_columns(const FtsQuery& query, std::span<const std::string> columns);
// What was typed, for those who rank results by it. Empty for boolean queries.
std::string query_text(const FtsQuery& query);

inline constexpr std::string_view kScore = "_score";
const ArrowFieldPtr& score_field();

// The full-text index of a column. Nothing when there is none.
Result<std::optional<TableIndex>> find_text_index(const Dataset& dataset, std::string_view column);

// The rows whose texts match, the best first: _rowaddr and _score. Scores are those of BM25, whether or not an index
// has the rows yet. A filter, which may be null, decides beforehand which rows are searched. See TextQuery for the
// last.
Result<PlanNodePtr> search_texts(const Dataset& dataset, const FtsQuery& query, std::optional<uint64_t> limit,
                                 const ExpressionPtr& filter = {}, const FragmentList& fragments = {},
                                 float wand_factor = 1);

}  // namespace tamber
