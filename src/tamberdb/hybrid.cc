/*
 * Joins the rows of a vector search and a text search into one ranking. rank_together first scales
 * the distances and the scores, then hands both batches to the reranker, checks what comes back,
 * cuts it to the limit and removes the row ids unless they were asked for. The default reranker
 * looks only at the places of the rows, so the scaling changes the score column it returns but not
 * its order.
 */
#include "tamberdb/hybrid.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "platform/arrow/batch.h"
#include "platform/arrow/check.h"
#include "platform/arrow/compute.h"

namespace tamber::db {
namespace {

constexpr std::string_view kRowId = "_rowid", kDistance = "_distance", kScore = "_score";

std::string names_of(const RecordBatch& batch) {
  std::vector<std::string> names;
  for (const auto& field : batch.schema->fields) names.push_back('"' + field->name + '"');
  return fmt::format("[{}]", fmt::join(names, ", "));
}

Result<size_t> find(const RecordBatch& batch, std::string_view name, std::string_view where) {
  if (auto at = batch.schema->index_of(name)) return *at;
  return fail(kInvalidInput,
              fmt::format("expected column {} not found in {}. found columns {}", name, where, names_of(batch)));
}

// Scales scores to 0 … 1.
Result<> rescale(RecordBatch& batch, std::string_view name, bool by_rank) {
  size_t at = TRY(find(batch, name, "rank"));
  if (batch.num_rows == 0) return {};
  const auto& column = *batch.columns[at];
  if (column.type->id != TypeId::Float32) return fail(kInvalidInput, fmt::format("{} are no scores", name));
  auto given = column.as<float>();
  std::vector<float> values(given.begin(), given.end()), sorted;
  for (size_t i = 0; i < values.size(); ++i)
    if (column.is_valid(i)) sorted.push_back(values[i]);
  // strong_order also gives NaN a fixed place. With a plain `<`, NaN would break the ordering that
  // sort and upper_bound rely on.
  std::ranges::sort(sorted, [](float left, float right) { return std::strong_order(left, right) < 0; });
  if (by_rank) {
    // Equal scores share their highest rank. Nulls come first.
    auto nulls = static_cast<float>(values.size() - sorted.size());
    auto rank = [&](float value) {
      // The rank is the number of values up to and including the last equal one, plus the nulls.
      // For 0.3, 0.1, 0.1 the ranks are 3, 2, 2, which scale to 1, 0, 0.
      auto after = std::ranges::upper_bound(sorted, value,
                                            [](float left, float right) { return std::strong_order(left, right) < 0; });
      return static_cast<float>(after - sorted.begin()) + nulls;
    };
    for (size_t i = 0; i < values.size(); ++i) values[i] = column.is_valid(i) ? rank(values[i]) : nulls;
    sorted = {std::ranges::min(values), std::ranges::max(values)};
  }
  float least = sorted.empty() ? 0 : sorted.front(), most = sorted.empty() ? 0 : sorted.back();
  // For nearly equal values the largest serves as the range: 0.5, 0.5 gives 0 / 0.5 = 0 for both.
  // If that is 0 too, the division is skipped, and zeros stay zeros.
  float range = most - least < 0.0001f ? most : most - least;
  if (range != 0)
    for (float& value : values) value = (value - least) / range;
  // Ranking gave the nulls a value as well, so only scaling by score keeps them null.
  batch.columns[at] = make_fixed(float32(), std::move(values), by_rank ? Bitmap() : column.validity);
  return {};
}

}  // namespace

Result<RecordBatch> RRFReranker::rerank_hybrid(std::string_view, const RecordBatch& vectors,
                                               const RecordBatch& texts) const {
  auto vector_ids = vectors.column<uint64_t>(TRY(find(vectors, kRowId, "vector_results")));
  auto text_ids = texts.column<uint64_t>(TRY(find(texts, kRowId, "fts_results")));
  std::unordered_map<uint64_t, float> relevance;
  for (auto ids : {vector_ids, text_ids})
    for (size_t place = 0; place < ids.size(); ++place) relevance[ids[place]] += 1 / (static_cast<float>(place) + k_);

  // Rows that both searches found are taken from the vector search.
  RecordBatch both[] = {vectors, texts};
  // The schemas differ only in _distance and _score. Under the schema of `texts`, rows from the
  // vector search carry their scaled distance as _score.
  auto merged = TRY(concat(texts.schema, both));
  auto ids = merged.column<uint64_t>(*texts.schema->index_of(kRowId));
  std::vector<uint32_t> rows;
  std::unordered_set<uint64_t> seen;
  for (uint32_t row = 0; row < ids.size(); ++row)
    if (seen.insert(ids[row]).second) rows.push_back(row);
  // Equal relevance keeps the order of `merged`, with the vector search first. A row in second
  // place of one search ties with the second of the other at 1 / 61 if k is 60.
  std::ranges::stable_sort(rows, std::greater(), [&](uint32_t row) { return relevance[ids[row]]; });
  std::vector<float> scores;
  for (uint32_t row : rows) scores.push_back(relevance[ids[row]]);
  return with_column(TRY(take(merged, rows)), field(std::string(kRelevance), float32(), false),
                     make_fixed(float32(), std::move(scores)));
}

Result<RecordBatch> rank_together(std::string_view text, RecordBatch vectors, RecordBatch texts,
                                  const HybridOptions& options) {
  bool by_rank = options.normalization == ScoreNormalization::ByRank;
  TRY(rescale(vectors, kDistance, by_rank));
  TRY(rescale(texts, kScore, by_rank));
  // Created once and never destroyed, so it can still be used while the program exits.
  static const auto* const fusion = new RRFReranker;
  const Reranker& reranker = options.reranker ? *options.reranker : *fusion;
  auto result = TRY(call_program([&] { return reranker.rerank_hybrid(text, vectors, texts); }));
  TRY(check(result, true));
  if (!result.schema->index_of(kRelevance))
    return fail(kSchema, fmt::format("rerank_hybrid must return a RecordBatch with a column named {}", kRelevance));
  // Nothing is sorted here, so a reranker has to return its best rows first.
  result = result.slice(0, std::min<uint64_t>(result.num_rows, options.limit.value_or(10)));
  return options.with_row_id ? result : without_column(result, kRowId);
}

}  // namespace tamber::db
