// 1,000,000 rows of a vector of 128 floats, an id and a short text: writing, reading and taking, beside the same bytes
// as a plain file. Everything goes through the local store and the page cache.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <random>

#include "platform/base/bench.h"
#include "platform/runtime/task.h"
#include "platform/store/file.h"
#include "tamber-file/reader.h"
#include "tamber-file/writer.h"

namespace tamber {
namespace {

constexpr size_t kDimension = 128;
const size_t kRows = scaled(1'000'000), kBatch = kRows / 10;

const std::vector<RecordBatch>& batches() {
  static const auto made = [] {
    auto rows = schema({field("vector", fixed_size_list(item_field(float32()), kDimension)), field("id", int64()),
                        field("text", utf8())});
    std::vector<RecordBatch> result;
    std::mt19937 random(1);
    for (size_t at = 0; at < kRows; at += kBatch) {
      std::vector<float> floats(kBatch * kDimension);
      for (float& value : floats) value = static_cast<float>(random());
      std::vector<int64_t> ids(kBatch);
      std::vector<std::string> texts(kBatch);
      for (size_t i = 0; i < kBatch; ++i) {
        ids[i] = static_cast<int64_t>(at + i);
        texts[i] = "item " + std::to_string(at + i);
      }
      result.push_back({rows,
                        kBatch,
                        {make_fixed_list(rows->fields[0]->type, kBatch, make_fixed(float32(), std::move(floats))),
                         make_fixed(int64(), std::move(ids)), make_text(texts)}});
    }
    return result;
  }();
  return made;
}

const StorePath& directory() {
  static const TemporaryDirectory made = TemporaryDirectory::create().value();  // removed at the end
  return made.path();
}

void write_tamber(const StorePath& path) {
  auto store = ObjectStore::local();
  auto writer = FileWriter::create(store->create(path), Schema::from_arrow(*batches()[0].schema).value()).value();
  for (const auto& batch : batches()) writer.write(batch).value();
  writer.finish().value();
}

// Everything that the data file will hold, one batch after the other; returns its size.
size_t write_plain(const StorePath& path) {
  int fd = ::open(file_name(path).c_str(), O_CREAT | O_TRUNC | O_WRONLY, 0600);
  size_t size = 0;
  for (const auto& batch : batches())
    for (const Buffer& bytes : {batch.columns[0]->children[0]->values, batch.columns[1]->values,
                                batch.columns[2]->values, batch.columns[2]->bytes})
      for (size_t at = 0; at < bytes.size();) {
        ssize_t written = ::write(fd, bytes.data() + at, bytes.size() - at);
        if (written <= 0) std::abort();
        at += written;
        size += written;
      }
  ::fsync(fd);
  ::close(fd);
  return size;
}

void BM_WritePlainFile(benchmark::State& state) {
  size_t size = 0;
  for (auto _ : state) size = write_plain(directory().child("plain"));
  state.SetBytesProcessed(state.iterations() * size);
}

const ReadableFile& plain_file() {
  static const auto* file = [] {
    write_plain(directory().child("read-plain"));
    return new ReadableFile(ReadableFile::open(directory().child("read-plain")).value());
  }();
  return *file;
}

void BM_Write(benchmark::State& state) {
  for (auto _ : state) write_tamber(directory().child("rows"));
  state.SetItemsProcessed(state.iterations() * kRows);
}

void BM_ReadPlainFile(benchmark::State& state) {
  // All cores, a block at a time into memory that is used again.
  const auto& file = plain_file();
  size_t size = state.range(0) << 20;
  for (auto _ : state) {
    std::atomic<uint64_t> at = 0;
    std::vector<Task<>> tasks;
    for (size_t i = 0; i < compute_width(); ++i)
      tasks.emplace_back(jobs(), [&]() -> Result<> {
        MutableBuffer block(size);
        for (uint64_t begin; (begin = at.fetch_add(size)) < file.size();)
          TRY(file.read(begin, {block.data(), std::min<size_t>(size, file.size() - begin)}));
        return {};
      });
    for (auto& task : tasks) task.wait().value();
  }
  state.SetBytesProcessed(state.iterations() * file.size());
}

FileReader open_rows() {
  static const auto* reader = [] {
    write_tamber(directory().child("read"));
    auto file = ScanScheduler(ObjectStore::local()).open(directory().child("read")).value();
    return new FileReader(FileReader::open(file).value());
  }();
  return *reader;
}

// All cores, each taking the next batch when it has done with one: as BM_ReadPlainFile does.
void BM_ReadAll(benchmark::State& state) {
  auto reader = open_rows();
  auto projection = FileProjection::whole(*reader.metadata());
  for (auto _ : state) {
    auto read = reader.read(RowSelection(), static_cast<uint32_t>(state.range(0)), projection).value();
    std::mutex mutex;
    std::vector<Task<>> tasks;
    for (size_t i = 0; i < compute_width(); ++i)
      tasks.emplace_back(jobs(), [&]() -> Result<> {
        while (true) {
          std::unique_lock lock(mutex);
          auto batch = read.next();
          lock.unlock();
          if (!batch) return {};
          TRY(batch->read());
        }
      });
    for (auto& task : tasks) task.wait().value();
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

// One consumer that gets the batches in order, as queries do.
void BM_ReadAllInOrder(benchmark::State& state) {
  auto reader = open_rows();
  auto projection = FileProjection::whole(*reader.metadata());
  for (auto _ : state) {
    auto read = reader.read(RowSelection(), static_cast<uint32_t>(state.range(0)), projection).value();
    LookAhead<RecordBatch> ahead(compute_width() + 1, [&]() -> Result<std::optional<Task<RecordBatch>>> {
      auto batch = read.next();
      if (!batch) return std::nullopt;
      return Task<RecordBatch>(jobs(), std::move(batch->read));
    });
    while (ahead.next().value()) {
    }
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

void BM_Take10000(benchmark::State& state) {
  auto reader = open_rows();
  auto projection = FileProjection::whole(*reader.metadata());
  std::mt19937 random(2);
  for (auto _ : state) {
    std::vector<uint32_t> rows(10'000);
    for (auto& row : rows) row = random() % kRows;
    benchmark::DoNotOptimize(reader.read_all(RowSelection::offsets(std::move(rows)), projection).value());
  }
}

void BM_Preads10000(benchmark::State& state) {
  const auto& file = plain_file();
  std::mt19937 random(2);
  uint8_t row[kDimension * 4];
  for (auto _ : state)
    for (int i = 0; i < 10'000; ++i) file.read(random() % (file.size() - sizeof row), row).value();
}

BENCHMARK(BM_WritePlainFile)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);
BENCHMARK(BM_Write)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);
BENCHMARK(BM_ReadPlainFile)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(100);
BENCHMARK(BM_ReadAll)->Arg(1024)->Arg(8192)->Arg(65536)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(100);
BENCHMARK(BM_ReadAllInOrder)->Arg(8192)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(100);
BENCHMARK(BM_Preads10000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BM_Take10000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tamber
