// contains() of a rare piece in 1,000,000 short texts of a table on disk, with an n-gram index and without one.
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

// One table on disk in two states, before and after the index was created, so both runs search the
// same texts. The destructor removes its folder.
struct Table {
  Table() {
    auto columns = schema({field("text", utf8())});
    std::vector<RecordBatch> batches;
    constexpr size_t kBatch = 10'000;
    // A fixed seed gives the same texts in each run.
    std::mt19937 random(1);
    for (size_t at = 0; at < scaled(1'000'000); at += kBatch) {
      std::vector<std::string> texts(kBatch);
      for (std::string& text : texts)
        for (size_t words = 5 + random() % 10; words--;) {
          for (size_t letters = 2 + random() % 7; letters--;)
            text += "eeeeetttaaaoooiinnsshrdlcumwfgypbvk"[random() % 35];
          text += ' ';
        }
      // Rounds down to the start of a batch, so that exactly one batch matches whatever the scale.
      // The four letters used are among the rarest, 1 in 35 each, so the piece hardly ever comes
      // up by chance.
      if (at == scaled(500'000) / kBatch * kBatch) texts[77] += "vkvkyb";
      batches.push_back({columns, kBatch, {make_text(texts)}});
    }
    plain = insert(folder, *stream_of(columns, std::move(batches)), {}).value();
    indexed = create_index(*plain, {.column = "text", .kind = "NGram"}).value();
  }
  ~Table() { std::filesystem::remove_all(folder); }

  std::string folder = fmt::format("{}/{}", std::filesystem::temp_directory_path().string(), make_uuid_text());
  std::optional<Dataset> plain, indexed;
};

void contains(benchmark::State& state) {
  // Built once, at the first call and outside the timed loop, then shared by both variants.
  static const Table table;
  Scanner scanner{state.range(0) ? *table.indexed : *table.plain};
  scanner.filter = "contains(text, 'vkvkyb')";
  for (auto _ : state) {
    auto rows = collect(*scanner.stream().value()).value();
    // Shows whether both variants find the same number of rows; 0 unless the result is a single
    // batch.
    state.counters["rows"] = rows.size() == 1 ? rows[0].num_rows : 0;
  }
}
BENCHMARK(contains)->ArgName("indexed")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
