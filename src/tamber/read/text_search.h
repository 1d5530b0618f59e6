// Full-text search (FTS) over the columns of a table: match, phrase, boost, multi-match and boolean queries.
#pragma once

#include <variant>

#include "platform/engine/expression.h"
#include "tamber/dataset/index.h"

namespace tamber {

// Matches words in one column, ranked by BM25.
struct MatchQuery {
  std::optional<std::string> column = {};  // default: every column with a full-text index
  std::string terms;
  float boost = 1;               // factor for the scores
  uint32_t fuzziness = 0;        // maximum edit distance of each word, as the index has it: its stem
  uint64_t max_expansions = 50;  // limit of the indexed words that fuzzy matching considers, for all terms together
  bool all = false;              // AND: every word must occur. Otherwise OR
  uint32_t prefix_length = 0;    // bytes at the start of a word that must match exactly
};

// Matches words one after the other, with at most `slop` more words between two of them than in the query.
struct PhraseQuery {
  std::optional<std::string> column = {};
  std::string terms;
  uint32_t slop = 0;
};

struct FtsQuery;

// The matches of `positive`. If `negative` matches, too, its score × `negative_boost` is subtracted.
struct BoostQuery {
  std::shared_ptr<const FtsQuery> positive, negative;
  float negative_boost = 0.5;
};

// Several columns; a row gets its best score.
struct MultiMatchQuery {
  std::vector<MatchQuery> match_queries;
};

// Adds up the scores of `must` and `should`. If there is a `must`, `should` only affects scores.
struct BooleanQuery {
  std::vector<FtsQuery> should = {}, must = {}, must_not = {};
};

struct FtsQuery {
  std::variant<MatchQuery, PhraseQuery, BoostQuery, MultiMatchQuery, BooleanQuery> node;
};

// Whether any match or phrase has no column.
bool has_missing_column(const FtsQuery& query);
// Fills in missing columns: `columns` are those with an index, and a match searches all of them.
Result<FtsQuery> fill_columns(const FtsQuery& query, std::span<const std::string> columns);
// The text of the query, for rerankers. Empty for boolean queries.
std::string query_text(const FtsQuery& query);

inline constexpr std::string_view kScore = "_score";
const ArrowFieldPtr& score_field();

// The full-text index of a column. Nothing if there is none.
Result<std::optional<TableIndex>> find_text_index(const Dataset& dataset, std::string_view column);

// Returns the matching rows as _rowaddr and _score (BM25), best first. Also searches rows that the index doesn't have
// yet. `filter` is a prefilter and may be null. For `wand_factor` see TextQuery.
Result<PlanNodePtr> search_texts(const Dataset& dataset, const FtsQuery& query, std::optional<uint64_t> limit,
                                 const ExpressionPtr& filter = {}, const FragmentList& fragments = {},
                                 float wand_factor = 1);

}  // namespace tamber
