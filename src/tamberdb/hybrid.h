// Hybrid search: ranks the results of a vector search and of a full-text search together.
#pragma once

#include "platform/arrow/array.h"
#include "tamberdb/error.h"

namespace tamber::db {

inline constexpr std::string_view kRelevance = "_relevance_score";

// Merges both results into one ranking. Must be thread-safe.
class Reranker {
 public:
  virtual ~Reranker() = default;
  // `vectors` has a column _distance, `texts` has _score; all other columns are the same. The result needs a column
  // _relevance_score.
  virtual Result<RecordBatch> rerank_hybrid(std::string_view text, const RecordBatch& vectors,
                                            const RecordBatch& texts) const = 0;
};
using RerankerPtr = std::shared_ptr<const Reranker>;

// Reciprocal rank fusion (RRF): a row scores 1 / (rank + k) for each result that contains it.
class RRFReranker final : public Reranker {
 public:
  explicit RRFReranker(float k = 60) : k_(k) {}
  Result<RecordBatch> rerank_hybrid(std::string_view text, const RecordBatch& vectors,
                                    const RecordBatch& texts) const override;

 private:
  float k_;
};

// Whether scores are scaled as they are, or replaced by their ranks first.
enum class ScoreNormalization : uint8_t { ByScore, ByRank };

struct HybridOptions {
  ScoreNormalization normalization = ScoreNormalization::ByScore;
  RerankerPtr reranker = {};           // default: RRFReranker
  std::optional<uint64_t> limit = {};  // default: 10
  bool with_row_id = false;
};

// `text`: the query text, for the reranker. Both results need a column _rowid.
Result<RecordBatch> rank_together(std::string_view text, RecordBatch vectors, RecordBatch texts,
                                  const HybridOptions& options);

}  // namespace tamber::db
