// What cleanup costs when there is nothing to remove: the question that every 20th commit asks, beside reading the
// names in a folder; and a look at all versions, beside reading their files. Commits to a table with few versions, and
// with many.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>
#include <fstream>

#include "platform/base/bench.h"
#include "tamber/commit/cleanup.h"
#include "tamber/commit/commit.h"

namespace tamber {
namespace {

// Each version adds a fragment; or it does not, and all are small.
struct Table {
  Table(int64_t versions, bool grows) {
    Schema schema = Schema::from_arrow(*platform::schema({field("id", int64())})).value();
    dataset = commit(folder, {0, op::Overwrite{{}, std::make_shared<const Schema>(schema)}}).value();
    Manifest manifest = *dataset->manifest();
    std::vector<Fragment> fragments;
    while (manifest.version < static_cast<uint64_t>(versions)) {
      ++manifest.version;
      if (grows) {
        Fragment fragment{.id = manifest.version, .physical_rows = 10};
        fragment.files.push_back(
            {.path = make_uuid_text() + ".tamber", .fields = {0}, .column_indices = {0}, .version = {2, 0}});
        fragments.push_back(std::move(fragment));
      }
      manifest.fragments = std::make_shared<const std::vector<Fragment>>(fragments);
      // Without a sync, which for 100,000 files takes minutes.
      Buffer bytes = encode_manifest(manifest, {}).value();
      auto path = manifest_path(dataset->base(), manifest.version, dataset->location().scheme);
      std::ofstream(file_name(path)) << bytes.text();
    }
    dataset = dataset->latest().value();
  }
  ~Table() { std::filesystem::remove_all(folder); }

  std::string folder = fmt::format("{}/{}", std::filesystem::temp_directory_path().string(), make_uuid_text());
  std::optional<Dataset> dataset;
};

void count_old_versions(benchmark::State& state) {
  Table table(state.range(0), false);
  for (auto _ : state) benchmark::DoNotOptimize(count_versions(*table.dataset, std::chrono::days(1)).value());
}

void list_names(benchmark::State& state) {
  Table table(state.range(0), false);
  for (auto _ : state) {
    size_t letters = 0;
    for (auto& entry : std::filesystem::directory_iterator(table.folder + "/_versions"))
      letters += entry.path().native().size();
    benchmark::DoNotOptimize(letters);
  }
}

void look_at_all_versions(benchmark::State& state) {
  Table table(state.range(0), true);
  for (auto _ : state)
    benchmark::DoNotOptimize(cleanup_old_versions(*table.dataset, {.older_than = std::chrono::days(1)}).value());
}

void read_all_versions(benchmark::State& state) {
  Table table(state.range(0), true);
  auto versions = table.dataset->place()->versions.list().value();
  for (auto _ : state)
    for (auto& version : versions) benchmark::DoNotOptimize(table.dataset->store()->read(version.path).value());
}

void commit_after_many(benchmark::State& state) {
  Table table(state.range(0), false);
  for (auto _ : state) table.dataset = commit(*table.dataset, {table.dataset->version(), op::UpdateConfig{}}).value();
}

BENCHMARK(commit_after_many)->Arg(10)->Arg(scaled(100'000))->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(count_old_versions)->Arg(scaled(5000))->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(list_names)->Arg(scaled(5000))->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(look_at_all_versions)->Arg(scaled(2000))->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(read_all_versions)->Arg(scaled(2000))->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
