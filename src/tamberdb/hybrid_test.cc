/*
 * Checks hybrid ranking at two levels: rank_together with small batches written as JSON, and a
 * search of a real table that has both a query vector and a text query. To see the scaled
 * distances, which are otherwise an intermediate result, a reranker of the test's own records what
 * it is given.
 */
#include "tamberdb/hybrid.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "tamberdb/database.h"

namespace tamber::db {
namespace {

RecordBatch found(std::string_view score, std::string_view rows) {
  auto columns = schema({field("name", utf8()), field(std::string(score), float32()), field("_rowid", uint64())});
  return parse_batch(columns, rows).value();
}

// Gives back what it gets from the side of the vectors.
struct Watcher final : Reranker {
  // Column 1 is _distance in the batches of the scaling test. The result lacks _relevance_score,
  // so rank_together fails after the recording.
  Result<RecordBatch> rerank_hybrid(std::string_view, const RecordBatch& vectors, const RecordBatch&) const override {
    seen = to_json(*vectors.columns[1]);
    return vectors;
  }
  // Mutable because rerank_hybrid is const.
  mutable std::string seen;
};

TEST(Hybrid, ranks_rows_of_both_searches) {
  auto vectors = found("_distance", R"([{"name": "a", "_distance": 2, "_rowid": 1},
                                        {"name": "b", "_distance": 4, "_rowid": 2},
                                        {"name": "c", "_distance": 6, "_rowid": 3}])");
  auto texts = found("_score", R"([{"name": "c", "_score": 9, "_rowid": 3}, {"name": "d", "_score": 1, "_rowid": 4}])");
  auto result = rank_together("x", vectors, texts, {.limit = 3, .with_row_id = true});
  ASSERT_TRUE(result) << result.error().display();
  EXPECT_EQ(to_json(*result->find("name")), R"(["c","a","b"])");
  // Rows a and b keep their scaled distances under the name _score: 2, 4, 6 become 0, 0.5, 1. Row
  // d ties with b at 1 / 61 but comes from the text search, so the limit of 3 drops it.
  EXPECT_EQ(to_json(*result->find("_score")), "[1.0,0.0,0.5]");
  auto relevance = result->find("_relevance_score")->as<float>();
  // Row c is third by distance and first by text, with places counted from 0: 60 + 2 and 60 + 0.
  EXPECT_FLOAT_EQ(relevance[0], 1 / 62.f + 1 / 60.f);
  EXPECT_FLOAT_EQ(relevance[1], 1 / 60.f);
  EXPECT_EQ(rank_together("x", vectors, texts, {})->find("_rowid"), nullptr);
  EXPECT_EQ(rank_together("x", vectors.slice(0, 0), texts.slice(0, 0), {})->num_rows, 0);
}

TEST(Hybrid, searches_a_table_both_ways) {
  auto database = Database::connect("memory:///", {}).value();
  auto columns =
      schema({field("id", int32()), field("text", utf8()), field("at", fixed_size_list(item_field(float32()), 2))});
  auto rows = parse_batch(columns, R"([{"id": 1, "text": "far but red", "at": [9, 9]},
                                       {"id": 2, "text": "near and red", "at": [0, 1]},
                                       {"id": 3, "text": "the nearest", "at": [0, 0]}])");
  auto table = database->create_table("t", *rows).value();
  ASSERT_TRUE(table->create_index({.column = "text", .index = FtsIndex{}}));
  SearchRequest request{.columns = {{"id"}}, .limit = 2, .query_vectors = {{0, 0}}};
  request.text_query = FtsQuery{MatchQuery{.terms = "red"}};
  auto found = table->search(request);
  ASSERT_TRUE(found) << found.error().display();
  auto batch = (*found)->next().value();
  // If each search gives two rows, row 2 is in both and wins with at least 2 / 61. Row 3 leads the
  // vector search with 1 / 60. Row 1 can at most equal that through the text search, and a tie
  // goes to the row from the vector search.
  EXPECT_EQ(to_json(*batch->columns[0]), "[2,3]");
  EXPECT_EQ(batch->schema->fields.back()->name, "_relevance_score");
}

TEST(Hybrid, brings_scores_to_one_scale) {
  struct {
    ScoreNormalization normalization;
    std::string_view distances, scaled;
  } cases[] = {
      {ScoreNormalization::ByScore, "[0.5, 0.5]", "[0.0,0.0]"},
      {ScoreNormalization::ByScore, "[0, 0]", "[0.0,0.0]"},
      {ScoreNormalization::ByScore, "[2, null, 6]", "[0.0,null,1.0]"},
      {ScoreNormalization::ByRank, "[0.3, 0.1, 0.1]", "[1.0,0.0,0.0]"},
  };
  for (const auto& test : cases) {
    auto distances = parse_array(float32(), test.distances).value();
    RecordBatch vectors{schema({field("_rowid", uint64()), field("_distance", float32())}),
                        distances->length,
                        {make_fixed(uint64(), std::vector<uint64_t>(distances->length)), distances}};
    // With no rows, `texts` passes through the scaling untouched, and only the distances matter.
    RecordBatch texts{schema({field("_rowid", uint64()), field("_score", float32())}),
                      0,
                      {make_nulls(uint64(), 0), make_nulls(float32(), 0)}};
    auto watcher = std::make_shared<Watcher>();
    auto result = rank_together("", vectors, texts, {.normalization = test.normalization, .reranker = watcher});
    EXPECT_EQ(watcher->seen, test.scaled);
    // The error is expected in each case, since Watcher adds no relevance. What it saw was stored
    // before.
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().message(), "rerank_hybrid must return a RecordBatch with a column named _relevance_score");
  }
}

}  // namespace
}  // namespace tamber::db
