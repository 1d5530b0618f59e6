#include "tamber-index/text/inverted.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>
#include <numeric>
#include <set>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/base/random.h"
#include "platform/engine/batches.h"
#include "tamber-index/text/partition.h"

namespace tamber {
namespace {

// Reference implementation: scores every text by the BM25 formula, without an index.
struct PlainSearch {
  std::vector<std::pair<uint64_t, std::vector<std::string>>> rows;  // tokens by position; empty: dropped
  double tokens = 0;

  void add(uint64_t row, std::string_view text) {
    auto& words = rows.emplace_back(row, std::vector<std::string>()).second;
    for (const auto& token : Tokenizer::make({})->tokens(text)) {
      words.resize(token.position + 1);
      words.back() = token.text;
      ++tokens;
    }
  }

  static bool similar(const std::string& left, const std::string& right, size_t max_edits) {
    std::vector<size_t> row(right.size() + 1);
    for (size_t j = 0; j < row.size(); ++j) row[j] = j;
    for (size_t i = 1; i <= left.size(); ++i) {
      size_t diagonal = std::exchange(row[0], i);
      for (size_t j = 1; j <= right.size(); ++j)
        diagonal =
            std::exchange(row[j], std::min({diagonal + (left[i - 1] != right[j - 1]), row[j] + 1, row[j - 1] + 1}));
    }
    return row.back() <= max_edits;
  }

  // Phrase search: whether the words from `next` on can follow the one at `place`.
  static bool follows(const std::vector<std::string>& text, std::span<const Token> phrase, size_t next, size_t place,
                      size_t slop) {
    if (next == phrase.size()) return true;
    size_t from = place + phrase[next].position - phrase[next - 1].position;
    for (size_t at = from; at <= from + slop && at < text.size(); ++at)
      if (text[at] == phrase[next].text && follows(text, phrase, next + 1, at, slop)) return true;
    return false;
  }

  std::map<uint64_t, double> scores(const TextQuery& query) const {
    const std::vector<Token> words = Tokenizer::make({})->tokens(query.words);
    const size_t max_edits = query.max_edits.value_or(0);
    auto is = [&](const Token& word, const std::string& token) {
      return !token.empty() && similar(word.text, token, max_edits);
    };
    std::set<std::string> tokens_meant;
    for (const auto& [row, text] : rows) tokens_meant.insert(text.begin(), text.end());
    std::erase_if(tokens_meant, [&](auto& token) {
      return std::ranges::none_of(words, [&](auto& word) { return is(word, token); });
    });
    std::map<std::string, double> documents;
    for (const auto& [row, text] : rows)
      for (const auto& token : tokens_meant) documents[token] += std::ranges::find(text, token) != text.end();

    std::map<uint64_t, double> result;
    double average = tokens / rows.size(), all = rows.size();
    for (const auto& [row, text] : rows) {
      double length = text.size() - std::ranges::count(text, ""), score = 0;
      for (const auto& [token, count] : documents) {
        double frequency = std::ranges::count(text, token);
        score += frequency * 2.2 / ((length * 0.75 / average + 0.25) * 1.2 + frequency) *
                 std::log((all - count + 0.5) / (count + 0.5) + 1);
      }
      if (query.all || query.slop)
        for (const auto& word : words)
          if (std::ranges::none_of(text, [&](auto& token) { return is(word, token); })) score = 0;
      if (query.slop && score > 0) {
        bool found = false;
        for (size_t at = 0; at < text.size() && !found; ++at)
          found = text[at] == words[0].text && follows(text, words, 1, at, *query.slop);
        if (!found) score = 0;
      }
      if (score > 0) result[row] = std::max(result[row], score);
    }
    return result;
  }
};

using Texts = std::vector<std::pair<uint64_t, std::string>>;

struct TestIndex {
  IndexFolder folder{ObjectStore::memory(), StorePath::parse("index").value(), Cache(64 << 20)};

  static IndexedRows rows_of(const Texts& texts, size_t batch_size = 300, const TypePtr& type = utf8()) {
    std::vector<RecordBatch> batches;
    auto columns = schema({field("text", type), field("_rowid", uint64())});
    for (size_t i = 0; i < texts.size(); i += batch_size) {
      std::vector<std::string> some;
      std::vector<uint64_t> ids;
      for (size_t k = i; k < std::min(i + batch_size, texts.size()); ++k) {
        some.push_back(texts[k].second);
        ids.push_back(texts[k].first);
      }
      batches.push_back({columns, ids.size(), {cast(make_text(some), type).value(), make_fixed(uint64(), ids)}});
    }
    return {texts.size(), rows_in_memory(columns, std::move(batches)), nullptr};
  }

  Result<IndexPtr> build(const IndexedRows& rows, TextParams params = {.with_position = true},
                         const TaskContext& context = {}) const {
    TRY(build_inverted(rows, params, folder, context));
    return open_inverted(folder);
  }
};

// A budget that is used up at once, so that builds spill every batch, and merge long lists in parts.
TaskContext little_memory() { return {.memory = std::make_shared<MemoryPool>(1000)}; }

// Search results with scores, best first. Rows of equal scores are ordered by id.
Result<std::vector<std::pair<double, uint64_t>>> search(const Index& index, const TextQuery& query,
                                                        RowSet allowed = nullptr) {
  auto tasks = TRY(index.rank(query, allowed, {}));
  std::vector<std::pair<double, uint64_t>> found;
  while (auto work = TRY(tasks->next())) {
    auto batch = TRY((*work)()).batch;
    for (size_t i = 0; i < batch.num_rows; ++i)
      found.emplace_back(batch.column<float>(1)[i], batch.column<uint64_t>(0)[i]);
  }
  std::ranges::sort(found, {}, [](const auto& row) { return std::pair(-row.first, row.second); });
  if (found.size() > query.count) found.resize(query.count);
  return found;
}

// Compares scores in order. Rows with equal scores may differ.
void expect_same(const std::vector<std::pair<double, uint64_t>>& found, const std::map<uint64_t, double>& expected,
                 const TextQuery& query) {
  std::vector<double> scores;
  for (const auto& [row, score] : expected) scores.push_back(score);
  std::ranges::sort(scores, std::greater());
  if (scores.size() > query.count) scores.resize(query.count);
  auto what = fmt::format("\"{}\" all {} slop {} max_edits {} count {}", query.words, query.all,
                          int(query.slop.value_or(-1)), query.max_edits.value_or(0), query.count);
  ASSERT_EQ(found.size(), scores.size()) << what;
  std::set<uint64_t> rows;
  for (size_t i = 0; i < found.size(); ++i) {
    ASSERT_NEAR(found[i].first, scores[i], 1e-4 * scores[i]) << what << " at " << i;
    ASSERT_TRUE(expected.contains(found[i].second)) << what;
    ASSERT_NEAR(found[i].first, expected.at(found[i].second), 1e-4 * scores[i]) << what;
    ASSERT_TRUE(rows.insert(found[i].second).second) << what;
  }
}

// A few frequent words and many rare ones, short so that fuzzy search finds matches. Some come several times in a row.
std::string random_text(std::mt19937_64& random, size_t words) {
  std::string text;
  for (size_t i = random() % words + 1; i--;) {
    uint64_t number = 1.0 / (random() % 3000 / 3000.0 + 0.0004);
    std::string word;
    for (++number; number; number /= 6) word += "bdfklm"[number % 6];
    word += random() % 10 ? " " : " the ";
    for (size_t times = random() % 8 ? 1 : 1 + random() % 5; times--;) text += word;
  }
  return text;
}

TextQuery random_query(std::mt19937_64& random) {
  TextQuery query{.words = random_text(random, 3), .count = random() % 4 ? 1 + random() % 20 : 100'000};
  query.wand_factor = random() % 2 ? 1 : 0.5f;  // above 1 results may be missing
  switch (random() % 4) {
    case 0: query.all = true; break;
    case 1: query.slop = random() % 3; break;
    case 2:
      query.max_edits = 1;
      query.all = random() % 2;
      query.expansions = 10'000;
      break;
  }
  return query;
}

TEST(Inverted, finds_what_scoring_every_text_finds) {
  auto& random = thread_random();
  // From a single text to more documents than one search window has.
  struct Case {
    size_t count;
    bool with_position;
    TypePtr type;
  };
  for (const auto& [count, with_position, type] :
       {Case{1, true, utf8()}, {200, true, dictionary(int32(), utf8())}, {200, false, utf8()}, {9000, true, utf8()}}) {
    PlainSearch plain;
    std::vector<std::pair<uint64_t, std::string>> texts;
    for (uint64_t i = 0; i < count; ++i) {
      texts.emplace_back(i * 3, random_text(random, i % 4000 < 50 ? 3 : 30));
      plain.add(i * 3, texts.back().second);
    }
    TestIndex test;
    auto index = test.build(TestIndex::rows_of(texts, 300, type), {.with_position = with_position},
                            count % 2 ? TaskContext() : little_memory());
    ASSERT_TRUE(index) << index.error().display();
    for (size_t i = 0; i < (count > 1000 ? 12 : 30); ++i) {
      auto query = random_query(random);
      if (!with_position) query.slop.reset();
      auto expected = plain.scores(query);
      auto found = search(**index, query);
      ASSERT_TRUE(found) << found.error().display();
      expect_same(*found, expected, query);
      // A search for more rows begins with the same ones.
      auto more = query;
      more.count += 1 + random() % 20;
      auto begin = search(**index, more).value();
      begin.resize(found->size());
      EXPECT_EQ(begin, *found) << query.words;

      // A prefilter that allows half of the rows.
      RowIdTreeMap allowed;
      for (uint64_t row = 0; row < count * 3; row += 6) allowed.insert(row);
      std::erase_if(expected, [](const auto& row) { return row.first % 6; });
      expect_same(*search(**index, query, std::make_shared<RowIdTreeMap>(allowed)), expected, query);
    }
  }
}

// The same files, however little memory a build has, and whether lists are read and written whole or in parts.
TEST(Inverted, writes_the_same_files_in_little_memory) {
  auto& random = thread_random();
  Texts texts;
  for (uint64_t row = 0; row < 70'000; ++row) {
    // More postings than are read at once, some of them with many positions.
    texts.emplace_back(row, row % 100 ? "often" : "often rare bdf often " + random_text(random, 10));
    if (row % 20'000 == 0)
      for (int i = 0; i < 500; ++i) texts.back().second += " often";
  }
  TestIndex plain, small, copied, copied_small;
  // One batch, since the order of documents depends on who takes the next one.
  auto rows = TestIndex::rows_of(texts, texts.size());
  auto index = plain.build(rows).value();
  ASSERT_TRUE(small.build(rows, {.with_position = true}, little_memory()));
  auto live = std::make_shared<RowIdTreeMap>();
  live->insert_fragment(0);
  IndexPart part{index, std::make_shared<RowMoves>(std::vector<Compaction>(), live)};
  ASSERT_TRUE(rewrite_inverted({&part, 1}, nullptr, copied.folder, {}).value());
  ASSERT_TRUE(rewrite_inverted({&part, 1}, nullptr, copied_small.folder, little_memory()).value());
  for (std::string name : {"part_0_tokens.tamber", "part_0_invert.tamber", "part_0_docs.tamber"}) {
    auto contents = [&](const TestIndex& test) {
      auto file = test.folder.open(name).value();
      return file.read_all({}, FileProjection::whole(*file.metadata())).value();
    };
    for (const auto* other : {&small, &copied, &copied_small})
      EXPECT_TRUE(equal(contents(plain), contents(*other))) << name;
  }
}

void write_elsewhere(const IndexFolder& into, const Texts& texts, bool legacy);

// Boolean queries give what their parts give together, to the same bits.
TEST(Inverted, combines_matches_and_phrases) {
  auto& random = thread_random();
  Texts texts;
  for (uint64_t row = 0; row < 9000; ++row) texts.emplace_back(row, random_text(random, 20));
  TestIndex legacy;  // stores no bounds of scores
  write_elsewhere(legacy.folder, texts, true);
  IndexPtr indexes[] = {TestIndex().build(TestIndex::rows_of(texts)).value(), open_inverted(legacy.folder).value()};
  for (int i = 0; i < 80; ++i) {
    const IndexPtr& index = indexes[i % 2];
    TextQuery query{.count = 10, .one_text = true};
    std::map<uint64_t, float> expected;
    auto add = [&](std::vector<TextQuery>& into, size_t count, auto&& take) {
      while (count--) {
        auto& part = into.emplace_back(random_query(random));
        part.boost = std::array{1.f, 1.f, 2.5f, -0.5f, 0.f}[random() % 5];
        part.count = texts.size();
        part.wand_factor = 1;
        std::map<uint64_t, float> found;
        auto rows = search(*index, part).value();
        for (auto [score, row] : rows) found[row] = static_cast<float>(score) * part.boost;
        take(found);
      }
    };
    add(query.must, random() % 3, [&, first = true](const auto& found) mutable {
      if (std::exchange(first, false)) expected = found;
      std::erase_if(expected, [&](const auto& row) { return !found.contains(row.first); });
      if (query.must.size() > 1)
        for (auto& [row, score] : expected) score += found.at(row);
    });
    add(query.should, random() % 2 + query.must.empty(), [&](const auto& found) {
      for (auto& [row, score] : found)
        if (query.must.empty() || expected.contains(row)) expected[row] += score;
    });
    add(query.must_not, random() % 2, [&](const auto& found) {
      std::erase_if(expected, [&](const auto& row) { return found.contains(row.first); });
    });
    std::vector<float> best, scores;
    for (auto [row, score] : expected) best.push_back(score);
    std::ranges::sort(best, std::greater());
    best.resize(std::min<size_t>(best.size(), 10));
    auto found = search(*index, query).value();
    for (auto [score, row] : found) {
      scores.push_back(static_cast<float>(score));
      EXPECT_EQ(expected.at(row), scores.back());
    }
    EXPECT_EQ(scores, best) << i;
  }
}

Texts random_texts(std::mt19937_64& random, uint64_t first, size_t count) {
  Texts texts;
  for (uint64_t row = first; row < first + count; ++row) texts.emplace_back(row, random_text(random, 20));
  return texts;
}

void expect_same(const Index& index, const Texts& texts, std::mt19937_64& random, size_t queries) {
  PlainSearch plain;
  for (const auto& [row, text] : texts) plain.add(row, text);
  while (queries--) {
    auto query = random_query(random);
    auto found = search(index, query);
    ASSERT_TRUE(found) << found.error().display();
    expect_same(*found, plain.scores(query), query);
  }
}

TEST(Inverted, follows_its_rows_and_takes_new_ones) {
  auto& random = thread_random();
  auto texts = random_texts(random, 0, 500), added = random_texts(random, 1000, 300);
  TestIndex old, now;
  auto index = old.build(TestIndex::rows_of(texts)).value();
  auto live = std::make_shared<RowIdTreeMap>();
  std::erase_if(texts, [&](auto&) { return random() % 3 == 0; });
  for (const auto& [row, text] : texts) live->insert(row);
  IndexPart part{index, std::make_shared<RowMoves>(std::vector<Compaction>(), live)};
  auto more = TestIndex::rows_of(added);
  ASSERT_TRUE(rewrite_inverted({&part, 1}, &more, now.folder, little_memory()).value());
  texts.insert(texts.end(), added.begin(), added.end());
  expect_same(*open_inverted(now.folder).value(), texts, random, 30);
}

// Unindexed rows are ranked together with indexed ones, so their scores must have the same bits.
TEST(Inverted, scores_texts_to_the_same_bits) {
  auto& random = thread_random();
  auto texts = random_texts(random, 0, 1000);
  auto index = TestIndex().build(TestIndex::rows_of(texts)).value();
  for (size_t i = 0; i < 30; ++i) {
    auto query = random_query(random);
    query.count = texts.size();
    auto scored = index->score(query, TestIndex::rows_of(texts).rows).value()->execute({}).value();
    std::vector<std::pair<double, uint64_t>> found;
    while (auto batch = scored->next().value())
      for (size_t row = 0; row < batch->num_rows; ++row)
        found.emplace_back(batch->column<float>(0)[row], batch->column<uint64_t>(1)[row]);
    EXPECT_TRUE(std::ranges::is_sorted(found, std::greater(), &std::pair<double, uint64_t>::first));
    auto expected = search(*index, query).value();
    std::ranges::sort(found);
    std::ranges::sort(expected);
    EXPECT_EQ(found, expected) << query.words;
  }
  // Even an empty index has the tokenizer settings.
  auto empty = TestIndex().build(TestIndex::rows_of({{0, " "}})).value();
  auto scored = empty->score(TextQuery{.words = "bd"}, TestIndex::rows_of({{1, "bd"}, {2, "df"}}).rows).value();
  EXPECT_EQ(scored->execute({}).value()->next().value()->num_rows, 1);
}

// The exact word is found first, however many fuzzy matches there are.
TEST(Inverted, finds_a_word_without_typos_first) {
  Texts texts;
  for (std::string word : {"bdb", "bdc", "bdf", "bdg", "bdk"}) texts.emplace_back(texts.size(), word);
  auto index = TestIndex().build(TestIndex::rows_of(texts)).value();
  auto found = search(*index, {.words = "bdk", .max_edits = 1, .expansions = 2}).value();
  ASSERT_EQ(found.size(), 2);
  EXPECT_TRUE(found[0].second == 4 || found[1].second == 4);
  // Also if only a row that came later has it.
  auto scored =
      index->score(TextQuery{.words = "bdm", .max_edits = 1, .expansions = 2}, TestIndex::rows_of({{9, "bdm"}}).rows);
  EXPECT_EQ(scored.value()->execute({}).value()->next().value()->num_rows, 1);
  // Without it the nearest word is found first, and the other words of a query leave room for it.
  found = search(*index, {.words = "bdm abdk", .max_edits = 2, .expansions = 2}).value();
  ASSERT_EQ(found.size(), 2);
  EXPECT_TRUE(found[0].second == 4 || found[1].second == 4);
  EXPECT_EQ(search(*index, {.words = "bdm", .max_edits = 1, .expansions = UINT64_MAX})->size(), 5);
  EXPECT_EQ(search(*index, {.words = "fmk", .max_edits = 3, .expansions = 1})->at(0).second, 4);
}

// The limit counts each token once, whichever words of the query mean it.
TEST(Inverted, finds_all_similar_words_that_fit_into_the_limit) {
  Texts texts;
  for (std::string word : {"bdb", "bdc", "bdf", "bdg", "bdk"}) texts.emplace_back(texts.size(), word);
  auto index = TestIndex().build(TestIndex::rows_of(texts)).value();
  for (const auto& [words, all] : {std::pair("bdm abdk", false), {"abdk bdm", false}, {"bdm bdm", true}}) {
    TextQuery query{.words = words, .all = all, .max_edits = 1, .expansions = 5};
    EXPECT_EQ(search(*index, query)->size(), 5) << words;
    // Then similar words that are new to the index are found, too.
    auto scored = index->score(query, TestIndex::rows_of({{9, "bdl"}}).rows).value()->execute({}).value();
    auto batch = scored->next().value();
    EXPECT_TRUE(batch && batch->num_rows == 1) << words;
    query.expansions = 4;
    EXPECT_EQ(search(*index, query)->size(), 4) << words;
  }
}

// Such scores are so small that rounding matters.
TEST(Inverted, ranks_by_a_word_that_all_texts_have) {
  Texts texts;
  auto repeated = [](size_t times) {
    std::string text;
    while (times--) text += "bd ";
    return text;
  };
  for (uint64_t row = 0; row < 30'068; ++row) texts.emplace_back(row, repeated(row < 10 ? 50 : 1));
  texts.back().second = repeated(60);
  auto found = search(*TestIndex().build(TestIndex::rows_of(texts)).value(), {.words = "bd", .count = 10}).value();
  ASSERT_EQ(found.size(), 10);
  EXPECT_EQ(found[0].second, texts.back().first);
}

TEST(Inverted, counts_a_row_of_several_texts_once) {
  for (const TypePtr& text : {utf8(), dictionary(int32(), utf8())}) {
    auto column = parse_array(list(item_field(text)), R"([["red", "red red", null], null, ["blue"], ["red blue"]])");
    RecordBatch batch{schema({field("tags", (*column)->type), field("_rowid", uint64())}),
                      4,
                      {*column, make_fixed(uint64(), std::vector<uint64_t>{1, 2, 3, 4})}};
    TestIndex test;
    auto index = test.build({4, rows_in_memory(batch.schema, {batch}), nullptr}).value();
    auto found = search(*index, {.words = "red", .count = 2}).value();
    ASSERT_EQ(found.size(), 2);
    EXPECT_EQ(found[0].second, 1);
    EXPECT_EQ(found[1].second, 4);
  }
}

// Some programs add the new text of an updated row, and keep the old one.
TEST(Inverted, counts_a_row_once_whose_texts_lie_apart) {
  Texts texts = {{1, "red"}, {0, "blue"}, {2, "car"}, {0, "red red"}, {2, "red"}};
  auto index = TestIndex().build(TestIndex::rows_of(texts)).value();
  struct {
    std::string words;
    bool one_text;
    std::set<uint64_t> rows;
  } cases[] = {
      {"red blue", false, {0, 1, 2}}, {"blue", false, {0}}, {"red blue", true, {0, 1, 2}}, {"blue car", true, {}}};
  for (auto& [words, one_text, rows] : cases) {
    auto found = search(*index, {.words = words, .one_text = one_text}).value();
    std::set<uint64_t> ids;
    for (auto& [score, row] : found) ids.insert(row);
    EXPECT_EQ(ids, rows) << words;
    EXPECT_EQ(found.size(), rows.size()) << words;
  }
}

TEST(Inverted, finds_a_long_text_as_a_phrase) {
  std::string all;
  Texts texts;
  for (uint64_t row = 0; row < 3000; ++row) {
    texts.emplace_back(row, fmt::format("q{}q q{}q", row % 600, row % 600 + 1));
    if (row < 600) all += texts.back().second + " ";
  }
  texts[2500].second = all;
  auto index = TestIndex().build(TestIndex::rows_of(texts)).value();
  auto found = search(*index, {.words = all, .slop = 0}).value();
  ASSERT_EQ(found.size(), 1);
  EXPECT_EQ(found[0].second, 2500);
  EXPECT_EQ(search(*index, {.words = all + "none", .slop = 0})->size(), 0);
}

// Writes an index like other programs do: several partitions, unsorted token ids, scores without the constant factor;
// or the legacy layout with one partition, whose posting lists have row ids.
void write_elsewhere(const IndexFolder& into, const Texts& texts, bool legacy) {
  auto write = [&](const std::string& name, std::vector<ArrowFieldPtr> fields, std::vector<ArrayPtr> columns,
                   Metadata metadata = {}) {
    auto columns_of_file = schema(std::move(fields));
    auto file = into.create(name, *columns_of_file).value();
    size_t rows = columns.empty() ? 0 : columns[0]->length;
    ASSERT_TRUE(rows == 0 || file.write({columns_of_file, rows, columns}));
    for (const auto& [key, value] : metadata) file.add_schema_metadata(key, value);
    ASSERT_TRUE(file.finish());
  };
  auto blocks_of = list(item_field(large_binary()));
  size_t parts = legacy ? 1 : 3;
  for (size_t part = 0; part < parts; ++part) {
    auto tokenizer = Tokenizer::make({}).value();
    std::map<std::string, std::map<uint32_t, std::vector<uint32_t>>> postings;  // positions by token and document
    std::vector<uint64_t> row_ids;
    std::vector<uint32_t> num_tokens;
    for (size_t i = part; i < texts.size(); i += parts) {
      auto found = tokenizer.tokens(texts[i].second);
      for (const auto& token : found) postings[token.text][row_ids.size()].push_back(token.position);
      row_ids.push_back(texts[i].first);
      num_tokens.push_back(found.size());
    }
    auto name = legacy ? "" : fmt::format("part_{}_", part * 5);
    size_t count = postings.size();
    double average = std::accumulate(num_tokens.begin(), num_tokens.end(), 0.0) / row_ids.size();

    std::vector<std::string> tokens;
    std::vector<uint32_t> ids, lengths;
    for (const auto& [token, list] : postings) {
      ids.push_back(legacy ? tokens.size() : (tokens.size() + count / 2) % count);
      tokens.push_back(token);
    }
    BytesBuilder<int64_t> blocks(large_binary()), runs(large_binary());
    std::vector<int32_t> block_ends = {0}, run_ends = {0}, document_ends = {0}, position_ends = {0}, positions;
    std::vector<float> scores, frequencies;
    std::vector<uint64_t> rows;
    std::string offsets;
    for (size_t id = 0; id < count; ++id) {
      const auto& list = postings[tokens[std::ranges::find(ids, id) - ids.begin()]];
      std::vector<uint32_t> documents, counts;
      for (const auto& [document, places] : list) {
        documents.push_back(document);
        counts.push_back(places.size());
        rows.push_back(row_ids[document]);
        frequencies.push_back(places.size());
        positions.insert(positions.end(), places.begin(), places.end());
        position_ends.push_back(positions.size());
        ASSERT_TRUE(append_positions(runs, places));
        run_ends.push_back(runs.length());
      }
      size_t length = documents.size();
      offsets += (id ? ", " : "[") + std::to_string(rows.size() - length);
      float best = 0, idf = std::log((row_ids.size() - length + 0.5) / (length + 0.5) + 1);
      for (size_t i = 0; i < length; i += kPostingBlock) {
        size_t size = std::min(kPostingBlock, length - i);
        float most = 0;
        for (size_t k = i; k < i + size; ++k) {
          double norm = (num_tokens[documents[k]] * 0.75 / average + 0.25) * 1.2;
          most = std::max<float>(most, idf * counts[k] / (norm + counts[k]));
        }
        append_block(blocks.bytes(), most, std::span(documents).subspan(i, size), std::span(counts).subspan(i, size));
        ASSERT_TRUE(blocks.close(true));
        best = std::max(best, most);
      }
      scores.push_back(best);
      lengths.push_back(length);
      block_ends.push_back(blocks.length());
      document_ends.push_back(run_ends.size() - 1);
    }
    write(name + "tokens.tamber", {field("_token", utf8(), false), field("_token_id", uint32(), false)},
          {make_text(tokens), make_fixed(uint32(), ids)});
    write(name + "docs.tamber", {field("_rowid", uint64(), false), field("_num_tokens", uint32(), false)},
          {make_fixed(uint64(), row_ids), make_fixed(uint32(), num_tokens)});
    if (legacy) {
      auto of_row = list(item_field(int32()));
      write("invert.tamber", {field("_rowid", uint64()), field("_frequency", float32()), field("_position", of_row)},
            {make_fixed(uint64(), rows), make_fixed(float32(), frequencies),
             make_list(of_row, rows.size(), Buffer::adopt(position_ends), make_fixed(int32(), positions))},
            {{"offsets", offsets + "]"}});
      return;
    }
    size_t documents = run_ends.size() - 1;
    auto runs_of = list(item_field(blocks_of));
    write(name + "invert.tamber",
          {field("_posting", blocks_of, false), field("_max_score", float32(), false),
           field("_length", uint32(), false), field("_position", runs_of, false)},
          {make_list(blocks_of, count, Buffer::adopt(block_ends), std::move(blocks).finish()),
           make_fixed(float32(), scores), make_fixed(uint32(), lengths),
           make_list(runs_of, count, Buffer::adopt(document_ends),
                     make_list(blocks_of, documents, Buffer::adopt(run_ends), std::move(runs).finish()))});
  }
  write("metadata.tamber", {}, {}, {{"params", to_json({.with_position = true})}, {"partitions", " [ 10,0, 5 ]"}});
}

TEST(Inverted, reads_what_others_wrote) {
  auto& random = thread_random();
  for (bool legacy : {false, true}) {
    auto texts = random_texts(random, 0, 1500);
    // A row with two texts in different partitions.
    if (!legacy) texts[1497].first = texts[1].first;
    TestIndex test, rewritten;
    write_elsewhere(test.folder, texts, legacy);
    auto index = open_inverted(test.folder);
    ASSERT_TRUE(index) << index.error().display();
    // After prewarm(), searches read no posting lists.
    ASSERT_TRUE((*index)->prewarm());
    uint64_t misses = test.folder.cache.store().misses();
    EXPECT_TRUE(search(**index, {.words = "b bb d the", .count = 10}));
    EXPECT_EQ(test.folder.cache.store().misses(), misses);
    expect_same(**index, texts, random, 40);

    auto live = std::make_shared<RowIdTreeMap>();
    live->insert_fragment(0);
    IndexPart part{*index, std::make_shared<RowMoves>(std::vector<Compaction>(), live)};
    ASSERT_EQ(rewrite_inverted({&part, 1}, nullptr, rewritten.folder, {}).value(), !legacy);
    if (!legacy) expect_same(*open_inverted(rewritten.folder).value(), texts, random, 10);
  }
}

TEST(Inverted, is_built_anew_where_positions_are_missing) {
  TestIndex test;
  ASSERT_TRUE(test.build(TestIndex::rows_of({{0, "bd df"}}), {}));
  auto file = test.folder.create("metadata.tamber", {}).value();
  file.add_schema_metadata("params", to_json({.with_position = true}));
  file.add_schema_metadata("partitions", "[0]");
  ASSERT_TRUE(file.finish());
  auto live = std::make_shared<RowIdTreeMap>();
  live->insert_fragment(0);
  IndexPart part{open_inverted(test.folder).value(), std::make_shared<RowMoves>(std::vector<Compaction>(), live)};
  EXPECT_FALSE(rewrite_inverted({&part, 1}, nullptr, TestIndex().folder, {}).value());
}

TEST(Inverted, says_what_it_cannot_do) {
  TestIndex test;
  auto index = test.build(TestIndex::rows_of({{0, "bd df"}}), {}).value();
  auto phrase = index->rank(TextQuery{.words = "bd df", .slop = 0}, nullptr, {});
  ASSERT_FALSE(phrase);
  EXPECT_TRUE(phrase.error().is(kIo));
  EXPECT_TRUE(phrase.error().message().contains(
      "position is not found but required for phrase queries, try recreating the index with position"));
  EXPECT_EQ(search(*index, {.words = "bd unknown", .slop = 0})->size(), 0);
  EXPECT_TRUE(open_inverted(TestIndex().folder).error().is(kNotFound));

  RecordBatch numbers{schema({field("n", int64()), field("_rowid", uint64())}),
                      1,
                      {make_fixed(int64(), std::vector<int64_t>{1}), make_fixed(uint64(), std::vector<uint64_t>{1})}};
  auto built = TestIndex().build({1, rows_in_memory(numbers.schema, {numbers}), nullptr});
  ASSERT_FALSE(built);
  EXPECT_EQ(built.error().message(),
            "expect data type String, LargeString or List of String/LargeString, but got Int64");
}

}  // namespace
}  // namespace tamber
