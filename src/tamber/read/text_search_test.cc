#include "tamber/read/text_search.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "platform/arrow/text.h"
#include "platform/base/random.h"
#include "tamber/read/scan.h"
#include "tamber/read/scanner.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

Dataset insert_rows(auto&& target, std::string_view json, WriteMode mode = WriteMode::Create, TypePtr text = utf8(),
                    bool stable_row_ids = false) {
  auto columns = schema({field("id", int32()), field("title", utf8()), field("body", std::move(text))});
  auto batch = parse_batch(columns, json).value();
  InsertOptions options{.mode = mode, .limits = {.max_rows = 40}, .stable_row_ids = stable_row_ids};
  return insert(target, *stream_of(columns, {batch}), options).value();
}

Dataset with_index(const Dataset& table, std::string column) {
  TextParams params{.with_position = true, .remove_stop_words = false};
  return create_index(table, {.column = std::move(column), .kind = "Inverted", .params = params}).value();
}

// Ids, the best first, or what is wrong.
std::string search(const Dataset& table, FtsQuery query, std::string filter = "", std::optional<uint64_t> limit = {},
                   uint64_t offset = 0) {
  Scanner scanner{
      .dataset = table, .columns = {{"id"}}, .text = std::move(query), .filter_first = true, .limit = limit};
  scanner.offset = offset;
  if (!filter.empty()) scanner.filter = filter;
  auto stream = scanner.stream();
  if (!stream) return stream.error().message();
  auto batches = collect(**stream);
  if (!batches) return batches.error().message();
  std::string ids;
  for (const auto& batch : *batches)
    for (int32_t id : batch.column<int32_t>(0)) ids += std::to_string(id) + " ";
  return ids;
}

FtsQuery match(std::string terms, std::optional<std::string> column = "body") {
  return {MatchQuery{.column = std::move(column), .terms = std::move(terms)}};
}
FtsQuery phrase(std::string terms) { return {PhraseQuery{.column = "body", .terms = std::move(terms)}}; }

TEST(TextSearch, puts_queries_together) {
  Dataset table = insert_rows("memory:///" + make_uuid_text(), R"([
    {"id": 1, "title": "red", "body": "red apple red"}, {"id": 2, "title": "apple", "body": "green apple tree leaf"},
    {"id": 3, "title": "car", "body": "red car engine"}, {"id": 4, "title": null, "body": null}])");
  EXPECT_EQ(search(table, match("red")), "Column body has no inverted index");
  EXPECT_EQ(search(table, match("red", {})),
            "Cannot perform full text search unless an INVERTED index has been created on at least one column");
  table = with_index(table, "body");
  EXPECT_TRUE(prewarm_index(table, "body_idx"));
  EXPECT_EQ(search(table, match("red")), "1 3 ");
  EXPECT_EQ(search(table, match("red", {})), "1 3 ");
  EXPECT_EQ(search(table, match("red"), "id > 1"), "3 ");
  EXPECT_EQ(search(table, match("red"), "", 1), "1 ");
  EXPECT_EQ(search(table, {MatchQuery{.column = "body", .terms = "red", .boost = -2}}, "", 1), "1 ");
  EXPECT_EQ(search(table, phrase("red apple")), "1 ");
  EXPECT_EQ(search(table, phrase("apple red tree")), "");
  EXPECT_EQ(search(table, {MatchQuery{.column = "body", .terms = "APPLES", .fuzziness = 1}}), "1 2 ");
  EXPECT_EQ(search(table, {MatchQuery{.column = "body", .terms = "gren", .fuzziness = 1}}), "2 ");

  auto share = [](FtsQuery query) { return std::make_shared<const FtsQuery>(std::move(query)); };
  EXPECT_EQ(search(table, {BoostQuery{share(match("red")), share(match("apple")), 5}}), "3 1 ");
  EXPECT_EQ(search(table, {BooleanQuery{.must = {match("red"), match("apple")}}}), "1 ");
  EXPECT_EQ(search(table, {BooleanQuery{.should = {match("engine")}, .must = {match("red")}}}), "3 1 ");
  EXPECT_EQ(search(table, {BooleanQuery{.should = {match("red"), match("leaf")}, .must_not = {match("engine")}}}),
            "2 1 ");
  EXPECT_EQ(search(table, {BooleanQuery{.must_not = {match("red")}}}),
            "boolean query must have at least one should/must query");

  Scanner after{.dataset = table, .columns = {{"id"}}, .filter = "_score < 0.5 AND id > 1", .text = match("red")};
  EXPECT_EQ(to_json(*(*after.stream().value()->next().value()).columns[0]), "[3]");
  // The best row alone doesn't pass.
  after.limit = 1;
  EXPECT_FALSE(*after.stream().value()->next());
  after.text_limit = 10;
  EXPECT_TRUE(*after.stream().value()->next());

  table = with_index(table, "title");
  EXPECT_EQ(search(table, match("red", {})).size(), 4);  // found in both columns, each row once
  EXPECT_EQ(search(table, {PhraseQuery{.terms = "red"}}), "the column must be specified in the query");
}

// An index only tells where to look: the same rows come in the same order.
TEST(TextSearch, finds_pieces_with_and_without_an_index) {
  std::string json = "[";
  for (int i = 0; i < 200; ++i)
    json += fmt::format(R"({}{{"id": {}, "title": "t{}", "body": {}}})", i ? ", " : "", i, i,
                        i % 9 ? fmt::format("\"row {} of ABC{}\"", i * i, i % 7) : "null");
  Dataset plain = insert_rows("memory:///" + make_uuid_text(), json + "]");
  Dataset indexed = create_index(plain, {.column = "body", .kind = "NGram"}).value();
  indexed = insert_rows(indexed, R"([{"id": 900, "title": "", "body": "row 144 of ABC5"}])", WriteMode::Append);
  auto ids = [](const Dataset& table, const std::string& filter) {
    Scanner scanner{.dataset = table, .columns = {{"id"}}, .filter = filter};
    std::string found;
    auto batches = collect(*scanner.stream().value()).value();
    for (const auto& batch : batches)
      for (int32_t id : batch.column<int32_t>(0)) found += std::to_string(id) + " ";
    return found;
  };
  for (std::string condition : {"contains(body, 'ABC3')", "contains(body, '144')", "contains(body, 'abc')",
                                "contains(body, 'w 1')", "NOT contains(body, 'ABC3')", "contains(body, 'none of it')",
                                "contains(body, '100') OR contains(body, 'ABC5') AND id > 100"}) {
    auto old = "id < 900 AND (" + condition + ")";
    EXPECT_EQ(ids(indexed, old), ids(plain, old)) << condition;
  }
  EXPECT_EQ(ids(indexed, "contains(body, '144 of')"), "12 900 ");
}

// A table may well have a column of this name, say of results that were kept.
TEST(TextSearch, leaves_stored_scores_alone) {
  auto columns = schema({field("id", int32()), field("_score", float32())});
  auto batch =
      parse_batch(columns, R"([{"id": 1, "_score": 2}, {"id": 2, "_score": 1}, {"id": 3, "_score": 3}])").value();
  Dataset table = insert("memory:///" + make_uuid_text(), *stream_of(columns, {batch}), {}).value();
  Scanner scanner{.dataset = table, .columns = {{"id"}}, .filter = "_score < 3", .ordering = {{"_score"}}};
  EXPECT_EQ(to_json(*(*scanner.stream().value()->next().value()).columns[0]), "[2,1]");
}

TEST(TextSearch, looks_into_structs) {
  auto text = field("text", utf8());
  auto columns = schema({field("id", int32()), field("note", struct_type({text}))});
  auto add = [&](auto&& target, std::string_view json, WriteMode mode) {
    return insert(target, *stream_of(columns, {parse_batch(columns, json).value()}), {.mode = mode}).value();
  };
  Dataset table =
      add("memory:///" + make_uuid_text(), R"([{"id": 1, "note": {"text": "red car"}}])", WriteMode::Create);
  table = add(with_index(table, "note.text"), R"([{"id": 2, "note": {"text": "red"}}])", WriteMode::Append);
  EXPECT_EQ(search(table, match("red", "note.text")), "2 1 ");
}

using Scores = std::map<uint64_t, float>;                // by row address
using Ranked = std::vector<std::pair<float, uint64_t>>;  // scores and addresses, the best first

// Rows of equal scores are ranked by address, so that pages follow each other.
Ranked ranked(const Scores& scores, size_t limit = SIZE_MAX) {
  Ranked rows;
  for (auto& [row, score] : scores) rows.emplace_back(score, row);
  std::ranges::stable_sort(rows, std::greater(), &Ranked::value_type::first);
  rows.resize(std::min(rows.size(), limit));
  return rows;
}

enum class Moved { Nothing, Rows, RowsButNotIndexes, RowsWithStableIds };

// Rows that came after the index are ranked as if it had them, and deleted ones are gone.
void compare_with_every_score(TypePtr text, Moved moved) {
  auto& random = thread_random();
  auto rows = [&](int32_t first, size_t count) {
    std::string json = "[";
    for (size_t i = 0; i < count; ++i) {
      std::string text;
      for (size_t words = 1 + random() % 8; words--;) text += std::string("abcdef").substr(random() % 6, 1) + "x ";
      json += fmt::format(R"({}{{"id": {}, "title": "", "body": "{}"}})", i ? ", " : "", first + i, text);
    }
    return json + "]";
  };
  Dataset table = insert_rows("memory:///" + make_uuid_text(), rows(0, 100), WriteMode::Create, text,
                              moved == Moved::RowsWithStableIds);
  table = insert_rows(with_index(table, "body"), rows(100, 60), WriteMode::Append, text);
  table = delete_rows(table, "id % 5 = 0 AND id NOT BETWEEN 80 AND 99").value();
  std::pair<std::string, std::string> title{"title", "'new'"};
  table = update_rows(table, "id % 35 = 1", {&title, 1}).value().dataset;
  // Moves rows behind those of the third fragment.
  CompactionOptions compaction{.target_rows_per_fragment = 18, .defer_index_remap = moved == Moved::RowsButNotIndexes};
  if (moved != Moved::Nothing) table = compact_files(table, compaction).value().dataset;

  // The same index, asked to score every text.
  auto index = find_text_index(table, "body").value()->parts[0].index;
  auto all = [&](const TextQuery& query) {
    auto texts = std::make_shared<const Schema>(table.schema()->project({"body"}).value());
    auto scored = index->score(query, scan_fragments(table, {.projection = texts, .with_row_address = true})).value();
    Scores scores;
    auto batches = collect(*scored->execute({}).value()).value();
    for (const auto& batch : batches)
      for (size_t i = 0; i < batch.num_rows; ++i) scores[batch.column<uint64_t>(1)[i]] = batch.column<float>(0)[i];
    return scores;
  };
  auto found = [&](const FtsQuery& query, std::optional<uint64_t> limit = {}) {
    Ranked rows;
    auto batches = collect(*search_texts(table, query, limit).value()->execute({}).value()).value();
    for (const auto& batch : batches)
      for (size_t i = 0; i < batch.num_rows; ++i)
        rows.emplace_back(batch.column<float>(1)[i], batch.column<uint64_t>(0)[i]);
    return rows;
  };
  for (std::string words : {"ax", "ax bx", "cx dx ax"})
    for (int kind : {0, 1, 2}) {
      FtsQuery query = kind == 2 ? phrase(words)
                                 : FtsQuery{MatchQuery{.column = "body", .terms = words, .boost = 2, .all = kind == 1}};
      TextQuery plain{.words = words, .count = UINT64_MAX, .all = kind == 1};
      if (kind == 2) plain.slop = 0;
      Scores expected = all(plain);
      for (auto& [row, score] : expected) score *= kind == 2 ? 1 : 2;
      EXPECT_EQ(found(query), ranked(expected)) << words << " " << kind;
      for (size_t limit : {1, 4, 10, 30})
        EXPECT_EQ(found(query, limit), ranked(expected, limit)) << words << " " << kind;
      EXPECT_FALSE(kind == 0 && expected.empty());
    }

  // Queries made of queries, and what their parts come to.
  using Answer = std::pair<FtsQuery, Scores>;
  std::function<Answer(int)> any = [&](int depth) -> Answer {
    if (depth == 0 || (depth < 3 && random() % 3 == 0)) {
      std::string words;
      for (size_t count = 1 + random() % 3; count--;) words += std::string("abcdef").substr(random() % 6, 1) + "x ";
      MatchQuery query{.column = "body",
                       .terms = words,
                       .boost = std::array{1.f, 2.5f, 0.f}[random() % 3],
                       .all = random() % 3 == 0};
      Scores scores = all({.words = words, .count = UINT64_MAX, .all = query.all});
      for (auto& [row, score] : scores) score *= query.boost;
      return {{query}, scores};
    }
    if (random() % 3 == 0) {
      auto [positive, scores] = any(depth - 1);
      auto [negative, others] = any(depth - 1);
      for (auto& [row, score] : scores)
        if (others.contains(row)) score -= 0.25f * others[row];
      auto share = [](const FtsQuery& query) { return std::make_shared<const FtsQuery>(query); };
      return {{BoostQuery{share(positive), share(negative), 0.25f}}, scores};
    }
    BooleanQuery query;
    std::vector<Scores> must, should, must_not;
    auto add = [&](std::vector<FtsQuery>& queries, std::vector<Scores>& scores, size_t count) {
      while (count--) {
        auto [part, of_part] = any(depth - 1);
        queries.push_back(part);
        scores.push_back(of_part);
      }
    };
    add(query.must, must, random() % 3);
    add(query.should, should, random() % 2 + must.empty());
    add(query.must_not, must_not, random() % 2);
    Scores scores;
    for (const Fragment& fragment : *table.manifest()->fragments)
      for (uint32_t offset = 0; offset < *fragment.physical_rows; ++offset) {
        uint64_t row = row_address(fragment.id, offset);
        auto has = [&](const Scores& part) { return part.contains(row); };
        if (!std::ranges::all_of(must, has) || std::ranges::any_of(must_not, has)) continue;
        if (must.empty() && std::ranges::none_of(should, has)) continue;
        float sum = 0;
        for (const auto* parts : {&must, &should})
          for (const Scores& part : *parts)
            if (has(part)) sum += part.at(row);
        scores[row] = sum;
      }
    return {{query}, scores};
  };
  for (int i = 0; i < 15; ++i) {
    auto [query, expected] = any(3);
    EXPECT_EQ(found(query), ranked(expected)) << i;
    size_t limit = 1 + random() % 20;
    EXPECT_EQ(found(query, limit), ranked(expected, limit)) << i;
  }

  for (std::string filter : {"", "id % 3 = 0"}) {
    std::string pages;
    for (uint64_t page = 0; page < 10; ++page) pages += search(table, match("ax bx"), filter, 4, 4 * page);
    EXPECT_EQ(pages, search(table, match("ax bx"), filter, 40)) << filter;
  }
}

TEST(TextSearch, finds_rows_that_no_index_has) {
  for (Moved moved : {Moved::Nothing, Moved::Rows, Moved::RowsButNotIndexes, Moved::RowsWithStableIds}) {
    SCOPED_TRACE(static_cast<int>(moved));
    compare_with_every_score(moved == Moved::Rows ? dictionary(int32(), utf8()) : utf8(), moved);
  }
}

}  // namespace
}  // namespace tamber
