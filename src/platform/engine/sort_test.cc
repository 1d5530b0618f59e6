/*
 * Tests sorting, merging and spilling, mostly against a plain in-memory sort of the same rows. The
 * random input carries a running row number, so a wrong order among equal keys shows up as a
 * difference. Small memory pools force the way through disk. The last two tests set up what random
 * rows don't reach: texts too long to join in one column, and a process without standard output.
 */
#include "platform/engine/sort.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <random>

#include "platform/arrow/builder.h"
#include "platform/base/random.h"
#include "platform/base/testing.h"
#include "platform/engine/batches.h"
#include "platform/engine/limit.h"
#include "platform/engine/spill.h"

namespace tamber::platform {
namespace {

// Few different keys and many nulls, so that ties and runs of them are everywhere; `row` counts from 0.
std::vector<RecordBatch> random_batches(size_t count) {
  auto columns = schema({field("key", int32()), field("text", utf8()), field("row", int64())});
  std::mt19937 random(1);
  std::vector<RecordBatch> batches;
  int64_t row = 0;
  for (size_t i = 0; i < count; ++i) {
    FixedBuilder<int32_t> keys(int32());
    BytesBuilder<int32_t> texts(utf8());
    FixedBuilder<int64_t> rows(int64());
    size_t length = random() % 500;
    for (size_t j = 0; j < length; ++j) {
      if (random() % 5)
        keys.append(static_cast<int32_t>(random() % 20));
      else
        keys.append_null();
      EXPECT_TRUE(texts.append(std::to_string(random() % 100)));
      rows.append(row++);
    }
    batches.push_back(
        {columns, length, {std::move(keys).finish(), std::move(texts).finish(), std::move(rows).finish()}});
  }
  return batches;
}

RecordBatch run(const PlanNodePtr& plan, const TaskContext& context = {}) {
  auto stream = plan->execute(context).value();
  return concat(plan->schema(), collect(*stream).value()).value();
}

TEST(Sort, GivesTheSameRowsWhateverMemoryThereIs) {
  auto batches = random_batches(60);
  auto input = rows_in_memory(batches[0].schema, batches);
  auto all = concat(batches[0].schema, batches).value();
  std::string folder = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
  std::filesystem::create_directory(folder);
  for (std::vector<SortKey> keys : {std::vector<SortKey>{{0}}, {{0, true, false}, {1}}, {{1, false}, {0, true}}}) {
    // sort_rows() over everything at once is the reference; the plans below have to agree with it,
    // ties included.
    auto expected = take(all, sort_rows(all, keys).value().as<uint32_t>()).value();
    // A pool of 1 GiB holds everything. One of 1 byte refuses batches as they come, so they become
    // runs of their own, enough of them to reach the limit of 32 and be merged early.
    for (size_t memory : {size_t(1) << 30, size_t(100'000), size_t(1)}) {
      TaskContext context{.batch_size = 100, .memory = std::make_shared<MemoryPool>(memory), .spill_directory = folder};
      EXPECT_TRUE(equal(run(sort_plan(input, keys), context), expected)) << memory;
      // The stream is gone when run() returns, and must have given back what it reserved.
      EXPECT_EQ(context.memory->used(), 0u);
    }
    // 0 gives no rows, and SIZE_MAX asks for more than there are. With 777 and enough memory, held
    // rows are cut once there are 9746: (9746 - 8192) / 2 = 777.
    for (size_t fetch : {size_t(0), size_t(1), size_t(777), size_t(5000), SIZE_MAX})
      for (size_t memory : {size_t(1) << 30, size_t(1)}) {
        TaskContext context{.memory = std::make_shared<MemoryPool>(memory), .spill_directory = folder};
        EXPECT_TRUE(
            equal(run(sort_plan(input, keys, fetch), context), expected.slice(0, std::min(fetch, expected.num_rows))))
            << fetch << " " << memory;
      }
    EXPECT_TRUE(equal(run(limit_rows(sort_plan(input, keys), 150, 300)), expected.slice(150, 300)));
  }
  // Spill files keep no name in the folder, so nothing may be left.
  EXPECT_TRUE(std::filesystem::is_empty(folder));
  std::filesystem::remove_all(folder);
}

TEST(Sort, TakesAnEmptyTmpdirForNone) {
  ScopedEnvironment none("TMPDIR", "");
  auto batches = random_batches(3);
  auto input = rows_in_memory(batches[0].schema, batches);
  TaskContext context{.memory = std::make_shared<MemoryPool>(1)};
  // Column 2 is the row number, which ascends already, so the result equals the input.
  EXPECT_TRUE(equal(run(sort_plan(input, {{2}}), context), concat(batches[0].schema, batches).value()));
}

// The long texts all come before the first row that ends a run's batch, and their sum is more than one column can hold.
// Here they are the same memory.
TEST(Sort, MergesTextsOfManyMegabytes) {
  // 33 texts of 65 MiB are 2249195520 bytes, above the 2147483647 that 32-bit offsets reach. A
  // single one is already above the 64 MiB that are merged at once.
  constexpr int32_t kLength = 65 << 20, kRuns = 33;
  MutableBuffer bytes(kLength);
  std::fill_n(bytes.data(), kLength, 'x');
  Buffer text = std::move(bytes).freeze(), offsets = Buffer::adopt(std::vector<int32_t>{0, kLength, kLength});
  auto columns = schema({field("text", utf8()), field("row", int64())});
  std::vector<BatchStreamPtr> runs;
  // Run 0 holds rows 0 and 33, run 1 holds 1 and 34, and so on: the long texts are rows 0 to 32,
  // and the empty ones follow.
  for (int64_t row = 0; row < kRuns; ++row) {
    std::vector<ArrayPtr> values = {make_bytes(utf8(), 2, offsets, text),
                                    make_fixed(int64(), std::vector{row, kRuns + row})};
    runs.push_back(stream_of(columns, {{columns, 2, std::move(values)}}));
  }
  auto merged = merge_sorted(columns, std::move(runs), {{1}});
  int64_t row = 0;
  while (true) {
    auto batch = merged->next();
    ASSERT_TRUE(batch) << batch.error().display();
    if (!*batch) break;
    for (int64_t found : (*batch)->column<int64_t>(1)) EXPECT_EQ(found, row++);
  }
  EXPECT_EQ(row, 2 * kRuns);
}

// A program may have closed its standard streams, and print nevertheless.
TEST(SpillFile, HasNothingThatAProgramPrints) {
  auto batches = random_batches(3);
  // Closing 1 frees that number for a file opened next, which is the case under test. The copy
  // brings standard output back later.
  int output = ::dup(1);
  ::close(1);
  Result<std::vector<RecordBatch>> read;
  if (auto file = SpillFile::create("", batches[0].schema)) {
    for (const RecordBatch& batch : batches) (void)file->write(batch);
    (void)!::write(1, "printed", 7);
    if (auto rows = file->read()) read = collect(**rows);
  }
  ::dup2(output, 1);
  ::close(output);
  // Checked only now, since a failure is printed to standard output.
  ASSERT_TRUE(read) << read.error().display();
  EXPECT_EQ(read->size(), batches.size());
}

}  // namespace
}  // namespace tamber::platform
