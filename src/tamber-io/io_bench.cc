// Files through the store beside the bare system calls. But for the "cold" ones, reads are served by the page cache.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <random>

#include "platform/store/file.h"
#include "tamber-io/scheduler.h"

namespace tamber {
namespace {

constexpr uint64_t kFileSize = 256 << 20;

struct Fixture {
  TemporaryDirectory directory = TemporaryDirectory::create().value();
  StorePath path = directory.path().child("x");
  ObjectStorePtr store = ObjectStore::local();
  int fd = -1;
  std::optional<FileScheduler> file;

  Fixture() {
    auto writer = store->create(path);
    std::string block(1 << 20, 'x');
    for (uint64_t at = 0; at < kFileSize; at += block.size()) writer.append(block).value();
    writer.finish().value();
    fd = open(file_name(path).c_str(), O_RDONLY);
    file = ScanScheduler(store).open(path).value();
  }
  ~Fixture() { close(fd); }
};

Fixture& fixture() {
  static Fixture fixture;
  return fixture;
}

// Each iteration reads the whole file in blocks; the threads share it.
template <class Read>
void read_file(benchmark::State& state, Read read) {
  auto& files = fixture();
  uint64_t block = static_cast<uint64_t>(state.range(0));
  uint64_t share = kFileSize / static_cast<uint64_t>(state.threads());
  uint64_t begin = share * static_cast<uint64_t>(state.thread_index());
  for (auto _ : state)
    for (uint64_t at = begin; at < begin + share; at += block) read(files, at, block);
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * share));
}

void reused_buffer_pread(benchmark::State& state) {
  std::vector<uint8_t> into(static_cast<size_t>(state.range(0)));
  read_file(state, [&](Fixture& files, uint64_t at, uint64_t size) {
    if (pread(files.fd, into.data(), size, static_cast<off_t>(at)) < 0) abort();
  });
}
void reused_buffer_scheduler(benchmark::State& state) {
  std::vector<uint8_t> into(static_cast<size_t>(state.range(0)));
  read_file(state, [&](Fixture& files, uint64_t at, uint64_t size) {
    if (!files.file->try_read_into(at, {into.data(), size})) files.file->read_into(at, {into.data(), size}).value();
  });
}
void new_buffer_pread(benchmark::State& state) {
  read_file(state, [&](Fixture& files, uint64_t at, uint64_t size) {
    MutableBuffer into(size);
    if (pread(files.fd, into.data(), size, static_cast<off_t>(at)) < 0) abort();
    benchmark::DoNotOptimize(std::move(into).freeze());
  });
}
void new_buffer_scheduler(benchmark::State& state) {
  read_file(state, [&](Fixture& files, uint64_t at, uint64_t size) {
    benchmark::DoNotOptimize(files.file->read({at, at + size}).value());
  });
}

// The whole file from the device, in one piece: the scheduler reads parts of it at once.
void cold_pread(benchmark::State& state) {
  auto& files = fixture();
  for (auto _ : state) {
    posix_fadvise(files.fd, 0, 0, POSIX_FADV_DONTNEED);
    MutableBuffer into(kFileSize);
    for (uint64_t at = 0; at < kFileSize;) {
      auto count = pread(files.fd, into.data() + at, kFileSize - at, static_cast<off_t>(at));
      if (count <= 0) abort();
      at += static_cast<uint64_t>(count);
    }
  }
}
void cold_scheduler(benchmark::State& state) {
  auto& files = fixture();
  for (auto _ : state) {
    posix_fadvise(files.fd, 0, 0, POSIX_FADV_DONTNEED);
    benchmark::DoNotOptimize(files.file->read({0, kFileSize}).value());
  }
}

void write_plain(benchmark::State& state) {
  auto& files = fixture();
  std::string block(1 << 20, 'x');
  auto name = file_name(files.directory.path().child("new"));
  for (auto _ : state) {
    int fd = open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    for (int64_t at = 0; at < state.range(0); at += static_cast<int64_t>(block.size()))
      if (write(fd, block.data(), std::min<size_t>(block.size(), static_cast<size_t>(state.range(0) - at))) < 0)
        abort();
    if (fsync(fd) != 0) abort();
    close(fd);
    unlink(name.c_str());
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * state.range(0));
}
void write_store(benchmark::State& state) {
  auto& files = fixture();
  std::string block(1 << 20, 'x');
  auto path = files.directory.path().child("new");
  for (auto _ : state) {
    auto writer = files.store->create(path);
    for (int64_t at = 0; at < state.range(0); at += static_cast<int64_t>(block.size()))
      writer.append(std::string_view(block).substr(0, static_cast<size_t>(state.range(0) - at))).value();
    writer.finish().value();
    files.store->remove(path).value();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * state.range(0));
}

#define TAMBER_READS(name) \
  BENCHMARK(name)->Arg(4 << 10)->Arg(64 << 10)->Arg(1 << 20)->Arg(8 << 20)->UseRealTime()->Threads(1)->Threads(8)
TAMBER_READS(reused_buffer_pread);
TAMBER_READS(reused_buffer_scheduler);
TAMBER_READS(new_buffer_pread);
TAMBER_READS(new_buffer_scheduler);
BENCHMARK(cold_pread)->UseRealTime();
BENCHMARK(cold_scheduler)->UseRealTime();
BENCHMARK(write_plain)->Arg(2000)->Arg(256 << 20)->UseRealTime();
BENCHMARK(write_store)->Arg(2000)->Arg(256 << 20)->UseRealTime();

}  // namespace
}  // namespace tamber
