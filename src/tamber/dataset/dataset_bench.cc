// Opening a table and committing to it, beside reading and writing a plain file of the manifest's size.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>

#include "tamber/dataset/fragment.h"
#include "tamber/io/commit/commit.h"

namespace tamber {
namespace {

// A table of many fragments, as a long life of small writes leaves them.
struct Table {
  explicit Table(int64_t fragments) {
    std::filesystem::create_directories(folder);
    Schema schema =
        Schema::from_arrow(*platform::schema({field("id", int64()), field("text", utf8()), field("number", float64())}))
            .value();
    std::vector<Fragment> all;
    for (int64_t i = 0; i < fragments; ++i) all.push_back(new_fragment());
    commit(folder, {0, op::Overwrite{all, std::make_shared<const Schema>(schema)}}).value();
  }
  ~Table() { std::filesystem::remove_all(folder); }

  static Fragment new_fragment() {
    Fragment fragment{.physical_rows = 1000};
    fragment.files.push_back({.path = make_uuid_text() + ".tamber",
                              .fields = {0, 1, 2},
                              .column_indices = {0, 1, 2},
                              .version = {2, 0},
                              .size = 100000});
    return fragment;
  }

  std::string folder = fmt::format("{}/{}", std::filesystem::temp_directory_path().string(), make_uuid_text());
};

void open_table(benchmark::State& state) {
  Table table(state.range(0));
  uint64_t bytes = 0;
  for (auto _ : state) {
    Dataset dataset = Dataset::open(table.folder).value();
    bytes = *dataset.location().size;
    benchmark::DoNotOptimize(dataset.count_rows().value());
  }
  state.SetBytesProcessed(state.iterations() * bytes);
}

void read_file(benchmark::State& state) {
  Table table(state.range(0));
  Dataset dataset = Dataset::open(table.folder).value();
  for (auto _ : state) benchmark::DoNotOptimize(dataset.store()->read(dataset.location().path).value());
  state.SetBytesProcessed(state.iterations() * *dataset.location().size);
}

void commit_append(benchmark::State& state) {
  Table table(state.range(0));
  Dataset dataset = Dataset::open(table.folder).value();
  for (auto _ : state) dataset = commit(dataset, {dataset.version(), op::Append{{Table::new_fragment()}}}).value();
  state.SetBytesProcessed(state.iterations() * *dataset.location().size);
}

// The same number of synced files as a commit writes: a small one and one like the manifest.
void write_files(benchmark::State& state) {
  Table table(state.range(0));
  Dataset dataset = Dataset::open(table.folder).value();
  Buffer manifest = dataset.store()->read(dataset.location().path).value();
  int i = 0;
  for (auto _ : state) {
    (void)dataset.store()
        ->put(dataset.base().child("other").child(std::to_string(i++)), manifest.slice(0, 200))
        .value();
    (void)dataset.store()->put(dataset.base().child("other").child(std::to_string(i++)), manifest).value();
  }
  state.SetBytesProcessed(state.iterations() * manifest.size());
}

BENCHMARK(open_table)->Arg(100)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(read_file)->Arg(100)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(commit_append)->Arg(100)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(write_files)->Arg(100)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
