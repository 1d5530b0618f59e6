// Opening a table and committing to it, beside reading and writing a plain file of the manifest's size; reading a
// fragment, beside reading its data file.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>
#include <fstream>

#include "platform/base/bench.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"
#include "tamber/write/data_file.h"

namespace tamber {
namespace {

// A table of many fragments, as a long life of small writes leaves them.
struct Table {
  explicit Table(int64_t fragments) {
    std::filesystem::create_directories(folder + "/data");
    std::ofstream(folder + "/data/" + kFile);  // a commit looks whether its files are there
    Schema schema =
        Schema::from_arrow(*platform::schema({field("id", int64()), field("text", utf8()), field("number", float64())}))
            .value();
    std::vector<Fragment> all;
    for (int64_t i = 0; i < fragments; ++i) all.push_back(new_fragment());
    commit(folder, {0, op::Overwrite{all, std::make_shared<const Schema>(schema)}}).value();
  }
  ~Table() { std::filesystem::remove_all(folder); }

  // All fragments name one file, which nobody reads.
  static constexpr const char* kFile = "01234567-89ab-cdef-0123-456789abcdef.tamber";
  static Fragment new_fragment() {
    Fragment fragment{.physical_rows = 1000};
    fragment.files.push_back(
        {.path = kFile, .fields = {0, 1, 2}, .column_indices = {0, 1, 2}, .version = {2, 0}, .size = 100000});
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

// Four million rows of a number and a float, as a scan reads them.
struct Rows {
  explicit Rows(int64_t deleted_every) {
    std::filesystem::create_directories(folder);
    auto arrow = schema({field("id", int64(), false), field("value", float64(), false)});
    Schema columns = Schema::from_arrow(*arrow).value();
    auto store = ObjectStore::local();
    auto writer = DataFileWriter::create(*store, path_of_file(folder).value(), columns, FileVersion::V2_0).value();
    constexpr int64_t kRows = 4 << 20, kBatch = 64 << 10;
    for (int64_t first = 0; first < kRows; first += kBatch) {
      std::vector<int64_t> ids;
      std::vector<double> values;
      for (int64_t i = first; i < first + kBatch; ++i) {
        ids.push_back(static_cast<int64_t>(random_below(uint64_t(1) << 60)));
        values.push_back(static_cast<double>(ids.back()) / 3);
      }
      (void)writer.write({arrow, size_t(kBatch), {make_fixed(int64(), ids), make_fixed(float64(), values)}}).value();
    }
    Fragment fragment{.physical_rows = kRows};
    fragment.files.push_back(writer.finish().value());
    auto made = commit(folder, {0, op::Overwrite{{fragment}, std::make_shared<const Schema>(columns)}}).value();
    if (deleted_every) {
      std::vector<uint32_t> offsets;
      for (int64_t i = 0; i < kRows; i += deleted_every) offsets.push_back(static_cast<uint32_t>(i));
      fragment = *made.fragments()[0].delete_rows(offsets).value();
      made = commit(made, {1, op::Delete{{fragment}, {}, ""}}).value();
    }
    table = made;
  }
  ~Rows() { std::filesystem::remove_all(folder); }

  std::string folder = fmt::format("{}/{}", std::filesystem::temp_directory_path().string(), make_uuid_text());
  std::optional<Dataset> table;
};

template <class Read>
void scan(Read& read) {
  LookAhead<RecordBatch> batches(2 * compute_width(), [&]() -> Result<std::optional<Task<RecordBatch>>> {
    auto batch = read.next();
    if (!batch) return std::nullopt;
    return Task<RecordBatch>(jobs(), [batch = std::move(*batch)]() mutable { return batch.read(); });
  });
  while (auto batch = batches.next().value()) benchmark::DoNotOptimize(batch->num_rows);
}

void read_fragment(benchmark::State& state) {
  Rows rows(state.range(0));
  FileFragment fragment = rows.table->fragments()[0];
  for (auto _ : state) {
    auto read = fragment.open(*rows.table->schema()).value().read({}, 64 << 10).value();
    scan(read);
  }
  state.SetBytesProcessed(state.iterations() * *fragment.record().files[0].size.get());
}

void read_data_file(benchmark::State& state) {
  Rows rows(0);
  FileFragment fragment = rows.table->fragments()[0];
  ScanScheduler scheduler(rows.table->store());
  for (auto _ : state) {
    auto file = FileReader::open(scheduler.open(fragment.path_of(fragment.record().files[0])).value()).value();
    auto read = file.read({}, 64 << 10, FileProjection::whole(*file.metadata())).value();
    scan(read);
  }
  state.SetBytesProcessed(state.iterations() * *fragment.record().files[0].size.get());
}

BENCHMARK(read_data_file)->Unit(benchmark::kMillisecond)->UseRealTime();
// Every how many rows one is deleted.
BENCHMARK(read_fragment)->Arg(0)->Arg(1000000)->Arg(100)->Arg(2)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(open_table)->Arg(100)->Arg(10000)->Arg(scaled(100'000))->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(read_file)->Arg(100)->Arg(10000)->Arg(scaled(100'000))->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(commit_append)->Arg(100)->Arg(10000)->Arg(scaled(100'000))->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(write_files)->Arg(100)->Arg(10000)->Arg(scaled(100'000))->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
