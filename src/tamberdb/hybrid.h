// Hybrid search: what a vector search and a full-text search found, ranked together.
#pragma once

#include "platform/arrow/array.h"
#include "tamberdb/error.h"

namespace tamber::db {

inline constexpr std::string_view kRelevance = "_relevance_score";

// Ranks the rows of both searches. Any thread may call it.
class Reranker {
 public:
  virtual ~Reranker() = default;
  // Both have the same columns, but for _distance in the place of _score. The result needs a column _relevance_score.
  virtual Result<RecordBatch> rerank_hybrid(std::string_view text, const RecordBatch& vectors,
                                            const RecordBatch& texts) const = 0;
};
using RerankerPtr = std::shared_ptr<const Reranker>;

// Reciprocal rank fusion: a row counts 1 / (place + k) in each search that found it.
class RRFReranker final : public Reranker {
 public:
  explicit RRFReranker(float k = 60) : k_(k) {}
  Result<RecordBatch> rerank_hybrid(std::string_view text, const RecordBatch& vectors,
                                    const RecordBatch& texts) const override;

 private:
  float k_;
};

enum class ScoreNormalization : uint8_t { ByScore, ByRank };

struct HybridOptions {
  ScoreNormalization normalization = ScoreNormalization::ByScore;  // before scores are brought between 0 and 1
  RerankerPtr reranker = {};                                       // RRFReranker when not given
  std::optional<uint64_t> limit = {};                              // 10 when not given
  bool with_row_id = false;
};

// `text` is what was typed. Both results have a column _rowid.
Result<RecordBatch> rank_together(std::string_view text, RecordBatch vectors, RecordBatch texts,
                                  const HybridOptions& options);

}  // namespace tamber::db
