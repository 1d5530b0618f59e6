// Full-text search beside SQLite FTS5: a million short texts with a natural word distribution (Zipf). Measures building
// an index and top-10 queries, each when warm.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <random>

#include "platform/base/bench.h"
#include "platform/engine/batches.h"
#include "platform/engine/filter.h"
#include "tamber-index/text/inverted.h"
#include "tamber-index/text/ngram.h"

namespace tamber {
namespace {

const size_t kTexts = scaled(1'000'000);

const std::vector<std::string>& texts() {
  static const auto* const made = [] {
    std::mt19937_64 random(1);
    auto* texts = new std::vector<std::string>;
    for (size_t i = 0; i < kTexts; ++i) {
      auto& text = texts->emplace_back();
      for (const char* half : {"common ", "usual "})
        if (random() % 2) text += half;
      for (size_t words = 5 + random() % 10; words--;) {
        // Zipf's law: the n-th word is about 1/n as frequent as the first one.
        auto number = static_cast<uint64_t>(std::exp(std::uniform_real_distribution<>(0, std::log(200'000))(random)));
        for (number += 40; number; number /= 20) text += "bcdfghklmnprstvwzaou"[number % 20];
        text += ' ';
      }
    }
    return texts;
  }();
  return *made;
}

IndexedRows rows() {
  auto columns = schema({field("text", utf8()), field("_rowid", uint64())});
  std::vector<RecordBatch> batches;
  for (size_t i = 0; i < kTexts; i += 8192) {
    size_t end = std::min(i + 8192, kTexts);
    std::vector<uint64_t> ids;
    for (size_t k = i; k < end; ++k) ids.push_back(k);
    batches.push_back(
        {columns,
         end - i,
         {make_text({texts().begin() + i, texts().begin() + end}), make_fixed(uint64(), std::move(ids))}});
  }
  return {kTexts, rows_in_memory(columns, std::move(batches)), nullptr};
}

IndexFolder folder() { return {ObjectStore::memory(), StorePath::parse("index").value(), Cache(size_t(1) << 30)}; }

const TextParams kParams{.with_position = true, .stem = false, .remove_stop_words = false};

void BM_Build(benchmark::State& state) {
  auto all = rows();
  for (auto _ : state)
    if (auto built = build_inverted(all, kParams, folder(), {}); !built)
      state.SkipWithError(built.error().message().c_str());
}
BENCHMARK(BM_Build)->Unit(benchmark::kMillisecond)->Iterations(2)->UseRealTime();

// Any word, all words, or a phrase.
constexpr const char* kQueries[] = {"common OR usual", "common AND usual", "\"common usual\""};

void BM_Search(benchmark::State& state) {
  static const auto index = [] {
    auto into = folder();
    (void)build_inverted(rows(), kParams, into, {}).value();
    return open_inverted(into).value();
  }();
  TextQuery query{.words = "common usual"};
  if (state.range(0) == 1) query.all = true;
  if (state.range(0) == 2) query.slop = 0;
  state.SetLabel(kQueries[state.range(0)]);
  for (auto _ : state) {
    auto found = run_parallel(schema({}), index->rank(query, nullptr, {}).value());
    while (auto batch = found->next().value()) benchmark::DoNotOptimize(batch);
  }
}
BENCHMARK(BM_Search)->DenseRange(0, 2)->Unit(benchmark::kMillisecond)->UseRealTime();

// A substring across two words that hardly any other text has.
const ExpressionPtr& contains_piece() {
  static const auto* made = new ExpressionPtr(call(
      "contains", {column("text"),
                   literal(std::string_view(texts()[scaled(777'777)]).substr(texts()[scaled(777'777)].size() - 10))}));
  return *made;
}

void BM_ContainsByIndex(benchmark::State& state) {
  static const auto index = [] {
    auto into = folder();
    (void)build_ngram(rows(), {}, into, {}).value();
    return open_ngram(into).value();
  }();
  // Checks the candidate rows like a scan does.
  auto query = ngram_query(*contains_piece(), *utf8());
  auto columns = schema({field("text", utf8())});
  auto condition = bind_condition(contains_piece(), *columns).value();
  auto column = make_text(texts());
  for (auto _ : state) {
    auto found = index->find(*query, kTexts, {}).value()->addresses().value();
    std::vector<uint32_t> some(found.begin(), found.end());
    auto tested = select(*condition, {columns, some.size(), {take(*column, some).value()}}).value();
    state.counters["rows"] = tested.count();
  }
}
BENCHMARK(BM_ContainsByIndex)->Unit(benchmark::kMillisecond)->UseRealTime();

void BM_ContainsByScan(benchmark::State& state) {
  static const auto texts = filter_rows(rows().rows, contains_piece()).value();
  for (auto _ : state) {
    auto found = collect(*texts->execute({}).value()).value();
    state.counters["rows"] = found.size();
  }
}
BENCHMARK(BM_ContainsByScan)->Unit(benchmark::kMillisecond)->UseRealTime();

struct Sqlite {
  sqlite3* database = nullptr;

  Sqlite() {
    sqlite3_open(":memory:", &database);
    run("CREATE VIRTUAL TABLE t USING fts5(text, content='')");
    run("BEGIN");
    sqlite3_stmt* insert = nullptr;
    sqlite3_prepare_v2(database, "INSERT INTO t(rowid, text) VALUES (?, ?)", -1, &insert, nullptr);
    for (size_t i = 0; i < kTexts; ++i) {
      sqlite3_bind_int64(insert, 1, i + 1);
      sqlite3_bind_text(insert, 2, texts()[i].data(), texts()[i].size(), SQLITE_STATIC);
      sqlite3_step(insert);
      sqlite3_reset(insert);
    }
    sqlite3_finalize(insert);
    run("COMMIT");
  }
  ~Sqlite() { sqlite3_close(database); }
  void run(const std::string& sql) const { sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr); }
};

void BM_SqliteBuild(benchmark::State& state) {
  texts();
  for (auto _ : state) Sqlite();
}
BENCHMARK(BM_SqliteBuild)->Unit(benchmark::kMillisecond)->Iterations(1)->UseRealTime();

void BM_SqliteSearch(benchmark::State& state) {
  static const Sqlite sqlite;
  state.SetLabel(kQueries[state.range(0)]);
  for (auto _ : state)
    sqlite.run(std::string("SELECT rowid FROM t WHERE t MATCH '") + kQueries[state.range(0)] +
               "' ORDER BY rank LIMIT 10");
}
BENCHMARK(BM_SqliteSearch)->DenseRange(0, 2)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
