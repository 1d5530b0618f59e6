/*
 * Tests the index through its public functions, on files in an in-memory object store. TestIndex
 * turns pairs of row id and text into the batches that build_ngram and rewrite_ngram take, and
 * find sends a substring through ngram_query and the opened index. One test compares random texts
 * with a plain substring search, one pins down which surplus rows come back, and one fixes the
 * bytes of the file.
 */
#include "tamber-index/text/ngram.h"

#include <gtest/gtest.h>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/base/random.h"
#include "platform/engine/batches.h"

namespace tamber {
namespace {

using Texts = std::vector<std::pair<uint64_t, std::string>>;

struct TestIndex {
  IndexFolder folder{ObjectStore::memory(), StorePath::parse("index").value(), Cache(64 << 20)};

  static IndexedRows rows_of(const Texts& texts, const TypePtr& type = utf8()) {
    std::vector<RecordBatch> batches;
    auto columns = schema({field("text", type), field("_rowid", uint64())});
    // Batches of 100 rows, so that larger inputs arrive in several. The text "null" stands for a
    // null.
    for (size_t i = 0; i < texts.size(); i += 100) {
      BytesBuilder<int32_t> values(utf8());
      std::vector<uint64_t> ids;
      for (size_t k = i; k < std::min(i + 100, texts.size()); ++k) {
        texts[k].second == "null" ? values.append_null() : values.append(texts[k].second).value();
        ids.push_back(texts[k].first);
      }
      size_t count = ids.size();
      auto column = cast(std::move(values).finish(), type).value();
      batches.push_back({columns, count, {std::move(column), make_fixed(uint64(), std::move(ids))}});
    }
    return {texts.size(), rows_in_memory(columns, std::move(batches)), nullptr};
  }
};

// The candidate rows for a substring, or nullopt if the index can't tell.
std::optional<std::vector<uint64_t>> find(const Index& index, std::string_view part, uint64_t most = UINT64_MAX) {
  auto query = ngram_query(*call("contains", {column("c"), literal(part)}), *utf8());
  // nullopt has two causes: ngram_query declines the substring, or the index does, for instance
  // with more than most candidates.
  if (!query) return {};
  auto rows = index.find(*query, most, {}).value();
  return rows ? rows->addresses() : std::nullopt;
}

Texts random_texts(std::mt19937_64& random, size_t count) {
  // With so few letters, random parts occur in many texts. They cover both cases, letters outside
  // ASCII and separators.
  std::string_view letters[] = {"a", "B", "b", "1", "é", "ß", " ", "-"};
  Texts texts;
  for (size_t i = 0; i < count; ++i) {
    // i in the lower half keeps the row ids unique, while the random upper half spreads them over
    // fragments 0 to 2 in no order.
    auto& text = texts.emplace_back(uint64_t(random() % 3) << 32 | i, "").second;
    for (size_t length = random() % 30; length--;) text += letters[random() % 8];
  }
  return texts;
}

// Checks one direction: a row whose text has the part must be a candidate. Surplus candidates
// pass.
void expect_complete(const Index& index, const Texts& texts, std::mt19937_64& random) {
  for (size_t i = 0; i < 50; ++i) {
    std::string_view text = texts[random() % texts.size()].second;
    // The + 1 keeps the divisor above 0 for an empty text. Lengths are in bytes, so a part may end
    // within a character.
    auto part = text.substr(random() % (text.size() + 1), 3 + random() % 4);
    if (!part.empty() && (part[0] & 0xC0) == 0x80) continue;  // not in the middle of a UTF-8 character
    auto found = find(index, part);
    if (!found) continue;
    for (const auto& [row, other] : texts)
      if (other.find(part) != other.npos) {
        ASSERT_TRUE(std::ranges::binary_search(*found, row)) << part << " in " << other;
      }
  }
}

TEST(NGram, misses_no_row) {
  auto& random = thread_random();
  auto texts = random_texts(random, 3000), added = random_texts(random, 500);
  // The lower halves now run from 10000 to 10499, clear of the 0 to 2999 in texts.
  for (auto& [row, text] : added) row += 10'000;
  TestIndex test, rewritten;
  ASSERT_TRUE(build_ngram(TestIndex::rows_of(texts), {}, test.folder, {}));
  auto index = open_ngram(test.folder).value();
  expect_complete(*index, texts, random);

  // Fragment 1 isn't live, so its old rows are no longer expected after the merge, but added rows
  // in it are.
  auto live = std::make_shared<RowIdTreeMap>();
  live->insert_fragment(0);
  live->insert_fragment(2);
  IndexPart part{index, std::make_shared<RowMoves>(std::vector<Compaction>(), live)};
  // A dictionary column, so that the merge covers encoded texts as well.
  auto more = TestIndex::rows_of(added, dictionary(int32(), utf8()));
  // Too little memory for more than one batch, so that it spills.
  TaskContext small{.memory = std::make_shared<MemoryPool>(1000)};
  ASSERT_TRUE(rewrite_ngram({&part, 1}, &more, rewritten.folder, small).value());
  std::erase_if(texts, [](const auto& text) { return fragment_of(text.first) == 1; });
  texts.insert(texts.end(), added.begin(), added.end());
  expect_complete(*open_ngram(rewritten.folder).value(), texts, random);
}

TEST(NGram, finds_few_rows_more) {
  TestIndex test;
  Texts texts = {{1, "Hello, World!"}, {2, "hello"},  {3, "null"}, {4, "Stra\u00DFe"}, {5, "ab"},
                 {6, "ab-cdef"},       {7, "ell llo"}};
  ASSERT_TRUE(build_ngram(TestIndex::rows_of(texts), {}, test.folder, {}));
  auto index = open_ngram(test.folder).value();
  using Rows = std::vector<uint64_t>;
  EXPECT_EQ(find(*index, "ello"), (Rows{1, 2, 7}));  // row 7 has all trigrams, but not in sequence
  // Row 7 drops out because it has no hel.
  EXPECT_EQ(find(*index, "HELLO"), (Rows{1, 2}));
  EXPECT_EQ(find(*index, "asse"), (Rows{4}));
  EXPECT_EQ(find(*index, "b-cde"), (Rows{6}));
  // No trigram spans a separator, so the comma in row 1 makes no difference.
  EXPECT_EQ(find(*index, "hello world"), (Rows{1}));
  // Empty rather than nullopt: a trigram without a list proves that nothing matches.
  EXPECT_EQ(find(*index, "unknown"), Rows());
  EXPECT_EQ(find(*index, "ello", 2), std::nullopt);
  TaskContext context{.counters = std::make_shared<Counters>()};
  auto query =
      ngram_query(*call("contains", {column("c"), literal(std::string_view("stra"))}), *dictionary(int32(), utf8()));
  // "stra" has the trigrams str and tra. Both searches compare 2 lists, which adds up to 4, while
  // parts_loaded stays at 2.
  for (uint64_t lists : {2, 4}) {  // the second time they are cached
    ASSERT_TRUE(index->find(*query, UINT64_MAX, context));
    EXPECT_EQ(context.counters->values(),
              (decltype(context.counters->values()){{"index_comparisons", lists}, {"parts_loaded", 2}}));
  }
  // Without a trigram only a scan can answer.
  for (auto part : {"", "ab", "a-b-c", "\u65E5\u672C\u8A9E"}) EXPECT_EQ(find(*index, part), std::nullopt) << part;
}

// The file format that other programs read and write.
TEST(NGram, keeps_its_file_as_specified) {
  TestIndex test;
  ASSERT_TRUE(build_ngram(TestIndex::rows_of({{uint64_t(5) << 32 | 7, "abc"}, {1, "null"}}), {}, test.folder, {}));
  auto file = test.folder.open("ngram_postings.tamber").value();
  auto rows = file.read_all({}, FileProjection::whole(*file.metadata())).value();
  ASSERT_EQ(rows.num_rows, 2);
  // The null comes first, though its row was added last, because lists are written in the order of
  // their numbers.
  EXPECT_EQ(rows.column<uint32_t>(0)[0], 0);
  EXPECT_EQ(rows.column<uint32_t>(0)[1], 15516);
  // A count of 1 in 8 bytes, the upper half 5 in 4 bytes, then 18 bytes of bitmap for row 7. The
  // length is explicit because the literal contains zero bytes.
  EXPECT_EQ(rows.columns[1]->text(1), std::string_view("\1\0\0\0\0\0\0\0"
                                                       "\5\0\0\0"
                                                       "\x3a\x30\0\0"
                                                       "\1\0\0\0"
                                                       "\0\0\0\0"
                                                       "\x10\0\0\0"
                                                       "\7\0",
                                                       30));
}

}  // namespace
}  // namespace tamber
