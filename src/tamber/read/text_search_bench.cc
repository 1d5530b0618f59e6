// The ten best of 1,000,000 texts for two words that half of them have: in one match, and put together of two.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>
#include <random>

#include "platform/arrow/builder.h"
#include "platform/base/bench.h"
#include "tamber/read/scanner.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"

namespace tamber {
namespace {

struct Table {
  Table() {
    auto columns = schema({field("text", utf8())});
    std::vector<RecordBatch> batches;
    constexpr size_t kBatch = 10'000;
    std::mt19937 random(1);
    for (size_t at = 0; at < scaled(1'000'000); at += kBatch) {
      std::vector<std::string> texts(kBatch);
      for (std::string& text : texts) {
        for (const char* word : {"common ", "usual "})
          if (random() % 2) text += word;
        for (size_t words = 5 + random() % 10; words--;) text += fmt::format("w{} ", random() % 50'000);
      }
      batches.push_back({columns, kBatch, {make_text(texts)}});
    }
    dataset = insert(folder, *stream_of(columns, std::move(batches)), {}).value();
    dataset = create_index(*dataset, {.column = "text", .kind = "Inverted"}).value();
  }
  ~Table() { std::filesystem::remove_all(folder); }

  std::string folder = fmt::format("{}/{}", std::filesystem::temp_directory_path().string(), make_uuid_text());
  std::optional<Dataset> dataset;
};

FtsQuery match(std::string words) { return {MatchQuery{.column = "text", .terms = std::move(words)}}; }
std::shared_ptr<const FtsQuery> shared(FtsQuery query) { return std::make_shared<const FtsQuery>(std::move(query)); }

void search_texts(benchmark::State& state) {
  static const Table table;
  static const std::pair<const char*, FtsQuery> queries[] = {
      {"one match", match("common usual")},
      {"should", {BooleanQuery{.should = {match("common"), match("usual")}}}},
      {"must", {BooleanQuery{.must = {match("common"), match("usual")}}}},
      {"must not", {BooleanQuery{.must = {match("common")}, .must_not = {match("usual")}}}},
      {"boost", {BoostQuery{shared(match("common")), shared(match("usual"))}}},
  };
  const auto& [name, query] = queries[state.range(0)];
  state.SetLabel(name);
  Scanner scanner{.dataset = *table.dataset, .text = query, .limit = 10};
  if (!prewarm_index(*table.dataset, "text_idx")) return state.SkipWithError("no index");
  for (auto _ : state) {
    auto found = scanner.stream();
    if (!found) return state.SkipWithError(found.error().display().c_str());
    benchmark::DoNotOptimize(collect(**found).value());
  }
}
BENCHMARK(search_texts)->DenseRange(0, 4)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
