// Loads more rows than fit into memory, and prints the time and the peak of resident memory. Writes 2 KB a row, so it
// is not part of `npm run bench`:
//
//   scripts/build.sh bench large_rows
//   build/bench/large_rows add 10000000 FOLDER      a stream of rows into a new table
//   build/bench/large_rows merge 10000000 FOLDER    as many into a table that has half of the keys
//   build/bench/large_rows compare 1000000 FOLDER   a stream, and the same rows as batches in memory, in turns
//
// FOLDER must not exist; it is removed at the end.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>

#include "tamberdb/tamber.h"

namespace {

using namespace tamber::db;

constexpr size_t kBatch = 4096, kValue = 2048;

const ArrowSchemaPtr& columns() {
  static const auto* made = new auto(schema({field("id", int64()), field("payload", utf8())}));
  return *made;
}

class Generated final : public BatchStream {
 public:
  // `distinct`: how many payloads there are. Few are stored as a dictionary, which saves room on the disk.
  Generated(int64_t first, int64_t rows, size_t distinct) : next_(first), end_(first + rows), distinct_(distinct) {}
  const ArrowSchemaPtr& schema() const override { return columns(); }

  Result<std::optional<RecordBatch>> next() override {
    static const std::string bytes = [] {
      std::string random(16 << 20, 0);
      std::mt19937_64 generator;
      for (char& byte : random) byte = static_cast<char>(' ' + generator() % 95);
      return random;
    }();
    if (next_ == end_) return std::nullopt;
    size_t count = std::min<int64_t>(kBatch, end_ - next_);
    std::vector<int64_t> ids(count);
    std::vector<int32_t> offsets(count + 1);
    std::vector<char> values(count * kValue);
    for (size_t i = 0; i < count; ++i) {
      ids[i] = next_++;
      size_t at = ids[i] % distinct_ * 7919 % (bytes.size() - kValue);
      std::copy_n(bytes.data() + at, kValue, values.data() + i * kValue);
      offsets[i + 1] = static_cast<int32_t>((i + 1) * kValue);
    }
    using tamber::platform::Buffer;
    auto payload = tamber::platform::make_bytes(utf8(), count, Buffer::adopt(std::move(offsets)),
                                                Buffer::adopt(std::move(values)));
    return RecordBatch{columns(), count, {make_fixed(int64(), std::move(ids)), std::move(payload)}};
  }

 private:
  int64_t next_, end_;
  size_t distinct_;
};

size_t peak_memory() {  // since reset_peak()
  std::ifstream status("/proc/self/status");
  for (std::string name; status >> name;) {
    size_t kib;
    if (name == "VmHWM:" && status >> kib) return kib >> 10;
  }
  return 0;
}
void reset_peak() { std::ofstream("/proc/self/clear_refs") << 5; }

void measure(std::string_view what, const std::function<Result<>()>& work) {
  reset_peak();
  auto begun = std::chrono::steady_clock::now();
  auto done = work();
  std::chrono::duration<double> took = std::chrono::steady_clock::now() - begun;
  fmt::print("{:<24} {:8.2f} s   peak {:6} MiB   {}\n", what, took.count(), peak_memory(),
             done ? "" : done.error().display());
  std::fflush(stdout);
}

Result<> run(std::string_view mode, int64_t rows, const std::string& folder) {
  constexpr size_t kAll = SIZE_MAX, kFew = 50;
  auto database = TRY(Database::connect(folder));
  auto stream = [](auto... values) { return std::make_unique<Generated>(values...); };
  if (mode == "add") {
    measure("add a stream", [&]() -> Result<> {
      TRY(database->create_table("rows", stream(0, rows, kAll)));
      return {};
    });
  } else if (mode == "merge") {
    auto table = TRY(database->create_table("rows", stream(0, rows, kFew)));
    measure("merge a stream", [&]() -> Result<> {
      auto merged = TRY(table->merge_insert(stream(rows / 2, rows, kFew), {.on = {"id"}, .update = true}));
      fmt::print("{} inserted, {} updated\n", merged.inserted_rows, merged.updated_rows);
      return {};
    });
  } else if (mode == "compare") {
    for (int round = 0; round < 10; ++round) {
      auto batches = TRY(collect(*stream(0, rows, kAll)));
      // In turns, since what the first one wrote is still on its way to the disk. The batches stay in memory for both.
      for (bool streams : {round % 2 == 0, round % 2 != 0})
        measure(streams ? "stream of the same" : "batches in memory", [&]() -> Result<> {
          Rows given = streams ? Rows(tamber::platform::stream_of(columns(), batches)) : Rows(batches);
          TRY(database->create_table(streams ? "stream" : "batches", std::move(given)));
          return {};
        });
      TRY(database->drop_all_tables());
    }
  } else {
    return fail(kInvalidInput, "no such mode");
  }
  return {};
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 4 || std::filesystem::exists(arguments[3])) {
    fmt::print(stderr, "large_rows add|merge|compare ROWS FOLDER (which must not exist)\n");
    return 2;
  }
  auto done = run(arguments[1], std::stoll(arguments[2]), arguments[3]);
  std::filesystem::remove_all(arguments[3]);
  if (!done) fmt::print(stderr, "{}\n", done.error().display());
  return done ? 0 : 1;
}
