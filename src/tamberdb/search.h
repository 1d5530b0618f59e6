// Searches: by SQL conditions, nearest neighbours (kNN), full text, or both together.
#pragma once

#include <chrono>

#include "tamber/read/scanner.h"
#include "tamberdb/embeddings.h"
#include "tamberdb/hybrid.h"

namespace tamber::db {

// A search request. Without a query it is a scan. With a vector it returns the nearest rows, with a column _distance;
// with a text query the matching rows, best first, with _score; with both it is a hybrid search, with _relevance_score.
//
// Several vectors are searched side by side, and the column query_index tells whose results a row belongs to. A column
// of lists of vectors (multivectors) is searched with all of them at once.
struct SearchRequest {
  std::optional<std::vector<std::string>> columns = {};  // dotted paths; default: all
  // More output columns, names with SQL expressions: {{"total", "price * count"}}. They may use _distance and _score.
  std::vector<std::pair<std::string, std::string>> computed_columns = {};
  std::optional<std::string> filter = {};  // SQL
  std::optional<uint64_t> limit = {};      // default: 10 for vector and hybrid searches, otherwise all rows
  // Pages of a hybrid search, or of a vector search with an index, may overlap, since each search ranks other
  // candidates: take all pages from one.
  uint64_t offset = 0;

  // Nearest neighbours. Columns of 64-bit floats are searched with the nearest 32-bit ones.
  std::vector<std::vector<float>> query_vectors = {};
  std::optional<std::string> text_to_embed = {};   // the column's embedding function makes a query vector of it
  std::optional<std::string> vector_column = {};   // needed if several columns have vectors of this dimension
  std::optional<DistanceType> distance_type = {};  // default: that of the column's index, or L2 without one
  std::optional<float> lower_bound = {}, upper_bound = {};  // distance range: includes the lower bound, not the upper
  bool prefilter = true;     // apply the filter before the search; false: to the rows that the search found
  bool use_index = true;     // false: exact search, which compares all vectors
  bool fast_search = false;  // ignore rows that were added after the index was built
  // Recall against speed of an index search. `nprobes`: how many partitions (IVF) are searched; more than the minimum
  // only while there are too few results. `ef`: number of candidates in a graph (HNSW), at least `limit`.
  // `refine_factor`: re-ranks so many times `limit` rows by their exact distance.
  uint64_t minimum_nprobes = 20;
  std::optional<uint64_t> maximum_nprobes = {};  // default: all
  std::optional<uint64_t> ef = {};
  std::optional<uint32_t> refine_factor = {};

  // Full-text search. Name the column in a MatchQuery if several have a full-text index: without it, the query loses
  // its `all`, `fuzziness` and `boost` there.
  std::optional<FtsQuery> text_query = {};
  // The most rows that the text query finds, before `offset`, and before the filter without `prefilter`. Default: as
  // many as `limit` and `offset` need.
  std::optional<uint64_t> text_limit = {};
  float wand_factor = 1;  // WAND pruning: above 1 the search is faster, and may miss some of the best rows

  // Hybrid search: how both results are ranked together. Scores are scaled to 0 … 1 before.
  RerankerPtr reranker = {};  // default: reciprocal rank fusion (RRF)
  ScoreNormalization normalization = ScoreNormalization::ByScore;

  bool with_row_id = false;                 // adds a column _rowid, for take_rows()
  std::optional<uint32_t> batch_size = {};  // rows per batch; default: depends on the width of the columns
  // Counts from the first call of next(); hybrid searches run in search() already. When it has passed, the search fails
  // with kQueryTimeout.
  std::optional<std::chrono::nanoseconds> timeout = {};
};

// The complete result of a search.
struct SearchResult {
  ArrowSchemaPtr schema;
  std::vector<RecordBatch> batches;

  size_t num_rows() const;
};

// Replaces `text_to_embed` by a query vector.
Result<SearchRequest> embed_query(const Schema& schema, SearchRequest request,
                                  const EmbeddingFunctionRegistry& functions);

// The query plan. Not for hybrid searches, which are two plans and a reranker.
Result<PlanNodePtr> plan_search(const Dataset& dataset, const SearchRequest& request);
Result<BatchStreamPtr> start_search(const Dataset& dataset, const SearchRequest& request);

Result<std::string> explain_plan(const Dataset& dataset, const SearchRequest& request);
Result<std::string> analyze_plan(const Dataset& dataset, const SearchRequest& request);

}  // namespace tamber::db
