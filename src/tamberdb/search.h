// Searches: by SQL conditions, nearest neighbours (kNN), full text, or both together.
#pragma once

#include <chrono>

#include "tamber/read/scanner.h"
#include "tamberdb/embeddings.h"
#include "tamberdb/hybrid.h"

namespace tamber::db {

// What to search for. Without a query it is a scan. With a vector it gives the nearest rows, and the column _distance;
// with a text the rows that match it, and _score; with both it is a hybrid search, which gives _relevance_score.
//
// Each of several vectors gets its own nearest rows, and the column query_index says whose they are. A column of lists
// of vectors is searched with all of them at once.
struct SearchRequest {
  std::optional<std::vector<std::string>> columns = {};  // dotted paths; all when not given
  // Behind these, names with SQL expressions: {{"total", "price * count"}}. They may use _distance and _score.
  std::vector<std::pair<std::string, std::string>> computed_columns = {};
  std::optional<std::string> filter = {};  // SQL
  std::optional<uint64_t> limit = {};      // 10 of the nearest rows when not given
  uint64_t offset = 0;

  // Nearest neighbours.
  std::vector<std::vector<float>> query_vectors = {};
  std::optional<std::string> text_to_embed = {};            // becomes a query vector by the column's embedding function
  std::optional<std::string> vector_column = {};            // must be given where several have the query's dimension
  std::optional<DistanceType> distance_type = {};           // that of the column's index when not given, L2 without one
  std::optional<float> lower_bound = {}, upper_bound = {};  // of the distance: from the one up to below the other
  bool prefilter = true;     // the nearest of the rows that pass the filter, not those of the nearest that pass it
  bool use_index = true;     // false compares all vectors
  bool fast_search = false;  // leaves out rows that no index has yet
  // How thoroughly an index is searched: partitions looked into, candidates in a graph (HNSW), and how many times as
  // many rows as wanted are compared exactly.
  uint64_t minimum_nprobes = 20;
  std::optional<uint64_t> maximum_nprobes = {};  // as many as it takes to find enough rows when not given
  std::optional<uint64_t> ef = {};
  std::optional<uint32_t> refine_factor = {};

  // Full-text search.
  std::optional<FtsQuery> text_query = {};
  float wand_factor = 1;  // above 1 it is faster, and may miss some of the best rows

  // Of a hybrid search. Scores are brought to a scale from 0 to 1 before they are ranked, as they are or by rank.
  RerankerPtr reranker = {};  // reciprocal rank fusion when not given
  ScoreNormalization normalization = ScoreNormalization::ByScore;

  bool with_row_id = false;                 // column _rowid, for take_rows()
  std::optional<uint32_t> batch_size = {};  // rows; what suits the columns' width when not given
  // From the first batch that is asked for. Then the search ends with kQueryTimeout.
  std::optional<std::chrono::nanoseconds> timeout = {};
};

// All that a search found.
struct SearchResult {
  ArrowSchemaPtr schema;
  std::vector<RecordBatch> batches;

  size_t num_rows() const;
};

// The request with a query vector in place of the text to embed.
Result<SearchRequest> embed_query(const Schema& schema, SearchRequest request,
                                  const EmbeddingFunctionRegistry& functions);

// The steps of a search over one version. Not of a hybrid search, which is two of them and a reranker.
Result<PlanNodePtr> plan_search(const Dataset& dataset, const SearchRequest& request);
Result<BatchStreamPtr> start_search(const Dataset& dataset, const SearchRequest& request);

Result<std::string> explain_plan(const Dataset& dataset, const SearchRequest& request);
Result<std::string> analyze_plan(const Dataset& dataset, const SearchRequest& request);

}  // namespace tamber::db
