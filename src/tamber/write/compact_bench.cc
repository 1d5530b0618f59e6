// Compacting 1,000,000 rows of which some were deleted, with an index of so many values and without one.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>

#include "platform/arrow/builder.h"
#include "platform/base/bench.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"

namespace tamber {
namespace {

void compact(benchmark::State& state) {
  auto columns = schema({field("id", int64())});
  std::vector<int64_t> ids(scaled(1'000'000));
  for (size_t i = 0; i < ids.size(); ++i) ids[i] = static_cast<int64_t>(i * 7919 % std::max<size_t>(state.range(0), 1));
  RecordBatch rows{columns, ids.size(), {make_fixed(int64(), std::move(ids))}};
  std::string folder = fmt::format("{}/{}", std::filesystem::temp_directory_path().string(), make_uuid_text());
  Dataset table = insert(folder, *stream_of(columns, {rows}), {}).value();
  if (state.range(0)) table = create_index(table, {.column = "id", .kind = "Bitmap"}).value();
  table = delete_rows(table, "_rowid % 3 = 0").value();
  for (auto _ : state) {
    auto compacted = compact_files(table);
    if (!compacted) return state.SkipWithError(compacted.error().display().c_str());
    state.PauseTiming();
    table = compacted->dataset;
    table = delete_rows(table, "_rowid % 3 = 0").value();
    state.ResumeTiming();
  }
  std::filesystem::remove_all(folder);
}
BENCHMARK(compact)
    ->ArgName("values")
    ->Arg(0)
    ->Arg(1000)
    ->Arg(20'000)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(3)
    ->UseRealTime();

}  // namespace
}  // namespace tamber
