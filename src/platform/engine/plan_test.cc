/*
 * Checks that parallel tasks give their batches in order, fail in place, keep within bounds and
 * end with their stream, and that work left over as a rest is carried on properly. Pieces hands
 * out numbered tasks whose batches hold their own number, so a lost, doubled or misplaced batch
 * shows in the values read. Atomic counters outside the stream tell how many tasks were handed out
 * or are still running. The later tests chain rests through maps, nested operators and
 * read_in_parts(), and compare the outcome as text.
 */
#include "platform/engine/plan.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "platform/engine/batches.h"
#include "platform/engine/limit.h"
#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

ArrowSchemaPtr columns() {
  static const auto made = schema({field("i", int32())});
  return made;
}

// Pieces 0 to count - 1, made by a function that many threads call.
class Pieces final : public BatchTasks {
 public:
  using Make = std::function<Result<RecordBatch>(int)>;
  Pieces(int count, Make make, std::atomic<int>* begun = nullptr)
      : count_(count), make_(std::move(make)), begun_(begun) {}
  Result<std::optional<BatchWork>> next() override {
    if (at_ == count_) return std::nullopt;
    // Counts tasks when they are handed out, not when they run, so the counter shows how far the
    // stream has reached ahead.
    if (begun_) ++*begun_;
    return BatchWork([make = make_, i = at_++] { return make(i); });
  }

 private:
  int at_ = 0;
  int count_;
  Make make_;
  std::atomic<int>* begun_;
};

// Every row holds i, so any one row tells which task made the batch.
RecordBatch batch_of(int i, size_t rows = 1) {
  return {columns(), rows, {make_fixed(int32(), std::vector<int32_t>(rows, i))}};
}

TEST(RunParallel, KeepsTheOrderAndLeavesOutEmptyBatches) {
  auto stream = run_parallel(columns(), std::make_unique<Pieces>(2000, [](int i) -> Result<RecordBatch> {
                               // A few slow tasks let later ones finish first: task 97 sleeps 1
                               // ms, task 194 sleeps 2 ms. Order must then come from the stream,
                               // not from timing.
                               if (i % 97 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(i % 3));
                               return batch_of(i, i % 5 ? 1 : 0);
                             }));
  for (int i = 0; i < 2000; ++i)
    if (i % 5) {
      ASSERT_EQ(stream->next().value()->column<int32_t>(0)[0], i);
    }
  // The end can be asked for repeatedly: a finished stream goes on returning nothing.
  EXPECT_FALSE(stream->next().value());
  EXPECT_FALSE(stream->next().value());
}

TEST(RunParallel, ReportsAFailureInItsPlaceAndNothingMore) {
  auto stream = run_parallel(columns(), std::make_unique<Pieces>(50, [](int i) -> Result<RecordBatch> {
                               // Tasks 7 to 49 all fail, and the delay gives later ones time to
                               // fail before 7 does. The consumer must still see batches 0 to 6,
                               // then the error of 7, then the end rather than the error of 8.
                               if (i == 7) std::this_thread::sleep_for(std::chrono::milliseconds(5));
                               if (i >= 7) return fail(kExecutionError, std::to_string(i));
                               return batch_of(i);
                             }));
  for (int i = 0; i < 7; ++i) ASSERT_EQ(stream->next().value()->column<int32_t>(0)[0], i);
  EXPECT_EQ(stream->next().error().message(), "7");
  EXPECT_FALSE(stream->next().value());
}

TEST(RunParallel, GoesNoFurtherThanMemoryAllowsAndOnAgainWhenThereIsRoom) {
  constexpr size_t kRows = 1 << 20;  // 4 MiB each
  std::atomic<int> begun = 0;
  auto stream = run_parallel(columns(), std::make_unique<Pieces>(
                                            100, [](int i) { return batch_of(i, kRows); }, &begun));
  // With a compute_width() of 4 the bound is 16: once batch 20 is taken, at most 36 tasks may have
  // been handed out.
  int most = static_cast<int>(8 + 2 * compute_width());
  for (int i = 0; i < 100; ++i) {
    ASSERT_EQ(stream->next().value()->column<int32_t>(0)[kRows - 1], i);
    // Gives the tasks time to run as far ahead as they are let, without which a slow start could
    // hide a missing bound.
    if (i % 20 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    ASSERT_LE(begun - i, most);
  }
  EXPECT_FALSE(stream->next().value());
}

TEST(RunParallel, EndsItsWorkWhenItIsDropped) {
  for (int taken : {0, 1, 30}) {
    // Declared outside the inner block because tasks write to them until the stream is gone.
    std::atomic<int> running = 0, begun = 0;
    {
      auto stream = run_parallel(columns(), std::make_unique<Pieces>(
                                                1'000'000,
                                                [&running](int i) -> Result<RecordBatch> {
                                                  ++running;
                                                  std::this_thread::sleep_for(std::chrono::microseconds(100));
                                                  --running;
                                                  return batch_of(i);
                                                },
                                                &begun));
      for (int i = 0; i < taken; ++i) ASSERT_TRUE(stream->next().value());
    }
    // Holds only if the destructor waits for tasks in progress. A task that had merely been told
    // to stop could still be counted here.
    EXPECT_EQ(running, 0);
    EXPECT_LT(begun, 1000);
  }
}

TEST(RunParallel, StopsWhenItsTimeIsUp) {
  CancellationScope under(Stop::within(std::chrono::milliseconds(20)));
  // So many pieces that the deadline, not the last task, ends the loop below.
  auto stream = run_parallel(columns(), std::make_unique<Pieces>(INT32_MAX, [](int i) { return batch_of(i); }));
  auto batch = stream->next();
  while (batch && *batch) batch = stream->next();
  // Tells failure from a normal end: at the end, the result would be a success holding no batch.
  ASSERT_FALSE(batch);
  EXPECT_TRUE(batch.error().is(kTimedOut));
}

// Tasks that wait for a network may need more threads than there are cores. Destroying the stream cancels them.
TEST(RunParallel, DoesAsManyPiecesAtOnceAsTheySay) {
  class Slow final : public BatchTasks {
   public:
    Slow(std::atomic<int>& running, std::atomic<int>& most) : running_(running), most_(most) {}
    Result<std::optional<BatchWork>> next() override {
      return BatchWork([this]() -> Result<RecordBatch> {
        int now = ++running_;
        // Raises most_ to now unless it is already as high. A failed exchange reloads seen: with
        // now at 5 and seen at 3, another thread's 7 makes the exchange fail, and the loop ends
        // with 7 kept.
        for (int seen = most_; seen < now && !most_.compare_exchange_weak(seen, now);) {
        }
        auto waited = pause(std::chrono::hours(1));
        // Counts down before TRY can return, so that a cancelled pause doesn't leave the task
        // counted as running.
        --running_;
        TRY(std::move(waited));
        return batch_of(1);
      });
    }
    size_t at_once() const override { return 50; }

   private:
    std::atomic<int>&running_, &most_;
  };
  std::atomic<int> running = 0, most = 0;
  auto begun = std::chrono::steady_clock::now();
  {
    auto stream = run_parallel(columns(), std::make_unique<Slow>(running, most));
    // Pulls on another thread, since next() would block this one while all tasks pause. Declared
    // after the stream it refers to, so it is destroyed first.
    Task<> reader(jobs(), [&]() -> Result<> {
      while (TRY(stream->next())) {
      }
      return {};
    });
    while (most < 50 && std::chrono::steady_clock::now() - begun < std::chrono::minutes(1))
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_EQ(most, 50);
  EXPECT_EQ(running, 0);
  // Each task pauses for an hour, so finishing within two minutes shows that the pauses were cut
  // short.
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::minutes(2));
}

// Threads that are just about to join in must not outlive the stream either.
TEST(RunParallel, CanBeDroppedWhileItsThreadsBegin) {
  for (int round = 0; round < 2000; ++round) {
    auto stream = run_parallel(columns(), std::make_unique<Pieces>(100'000, [](int i) -> Result<RecordBatch> {
                                 if (i % 5 == 0) std::this_thread::sleep_for(std::chrono::microseconds(i % 100));
                                 return batch_of(i);
                               }));
    // Takes 0 to 19 batches before the drop at the end of each round, to hit different moments of
    // the threads' start.
    for (int i = 0; i < round % 20; ++i) ASSERT_TRUE(stream->next().value());
  }
}

// A task that gives batches of `first`, first + 1, … last.
BatchWork count_up(int first, int last) {
  return [=]() -> Result<BatchStep> {
    // Makes just one further step per call. count_up(0, 2) gives 0 with count_up(1, 2) as its
    // rest, then 1, then 2 with an empty BatchWork, which marks the end.
    return BatchStep(batch_of(first), first < last ? count_up(first + 1, last) : BatchWork());
  };
}

// Gives each batch several times: as often as its number says.
class Repeated final : public MapNode {
 public:
  using MapNode::MapNode;
  std::string describe() const override { return "Repeated"; }
  const ArrowSchemaPtr& schema() const override { return input_->schema(); }

 protected:
  Result<Map> start(const TaskContext&) const override {
    // Refers to nothing in the node, so it can outlive it. An empty batch counts as zero times, as
    // it has no first row to read.
    return [](RecordBatch batch) { return repeat(batch, batch.num_rows ? batch.column<int32_t>(0)[0] : 0); };
  }

 private:
  static Result<BatchStep> repeat(const RecordBatch& batch, int times) {
    if (times < 0) return fail(kExecutionError, "less than nothing");
    if (times < 2) return BatchStep(times ? batch : make_empty(batch.schema));
    // Captures a copy of the batch, not the reference, because the rest runs after this call has
    // returned. The count falls to 1, which leaves no rest.
    return BatchStep(batch, [=] { return repeat(batch, times - 1); });
  }
};

std::string numbers(BatchStream& stream) {
  std::string text;
  while (true) {
    auto batch = stream.next();
    // Goes on after an error, so the text also shows whatever follows it. This ends only because
    // the stream ends after its error.
    if (!batch) text += batch.error().message() + " ";
    if (batch && !*batch) return text;
    if (batch) text += std::to_string((*batch)->column<int32_t>(0)[0]) + " ";
  }
}

TEST(BatchSteps, ComeInOrderThroughEveryOperator) {
  class Tasks final : public BatchTasks {
   public:
    Result<std::optional<BatchWork>> next() override {
      if (at_ == 3) return std::nullopt;
      // Three tasks: 0, then 0 1, then 0 1 2.
      return count_up(0, at_++);
    }

   private:
    int at_ = 0;
  };
  EXPECT_EQ(numbers(*run_parallel(columns(), std::make_unique<Tasks>())), "0 0 1 0 1 2 ");
  auto add_one = [](RecordBatch batch) { return Result<RecordBatch>(batch_of(batch.column<int32_t>(0)[0] + 1)); };
  std::vector<BatchTasksPtr> both;
  both.push_back(std::make_unique<Tasks>());
  // The map must reach the rests too: 0 1 2 becomes 1 2 3, not 1 1 2.
  both.push_back(map_tasks(std::make_unique<Tasks>(), add_one));
  EXPECT_EQ(numbers(*run_parallel(columns(), chain_tasks(std::move(both)))), "0 0 1 0 1 2 1 1 2 1 2 3 ");

  auto twice = [](PlanNodePtr input) {
    return std::make_shared<const Repeated>(std::make_shared<const Repeated>(std::move(input)));
  };
  auto rows =
      rows_in_memory(columns(), {batch_of(2), batch_of(0), batch_of(1), batch_of(3), batch_of(-1), batch_of(1)});
  // Two nested operators square the count: 2 comes four times, 3 nine times, 1 once and 0 not at
  // all. The -1 fails, and the 1 behind it is never given.
  std::string expected = "2 2 2 2 1 3 3 3 3 3 3 3 3 3 less than nothing ";
  EXPECT_EQ(numbers(*twice(rows)->execute({}).value()), expected);
  EXPECT_EQ(numbers(*twice(limit_rows(rows, 0, 100))->execute({}).value()), expected) << "without parallel tasks";
}

TEST(ReadInParts, HalvesWhatIsTooLargeForOneBatch) {
  auto read = [](size_t rows, size_t most) {
    std::string parts;
    BatchWork work = read_in_parts(rows, [&](size_t begin, size_t count) -> Result<RecordBatch> {
      if (count > most) return batch_too_large();
      parts += std::to_string(begin) + "+" + std::to_string(count) + " ";
      return batch_of(1, count);
    });
    while (work) {
      auto step = work();
      if (!step) return parts + (step.error().is(kBatchTooLarge) ? "too large" : "failed");
      work = std::move(step->rest);
    }
    return parts;
  };
  EXPECT_EQ(read(9, 9), "0+9 ");
  // Nine rows and then four are too many, two fit. The last part is the one row left over.
  EXPECT_EQ(read(9, 3), "0+2 2+2 4+2 6+2 8+1 ");
  // A single row that fails can't be halved, so the error comes out.
  EXPECT_EQ(read(2, 0), "too large");
}

TEST(ReadInParts, GivesLargeBatchesAgainBehindOneLongRow) {
  size_t parts = 0, rows = 0;
  BatchWork work = read_in_parts(1000, [&](size_t begin, size_t count) -> Result<RecordBatch> {
    // Fails whenever row 10 is read along with others: 4 rows from 8 on are refused, row 10 alone
    // is fine.
    if (count > 1 && begin <= 10 && begin + count > 10) return batch_too_large();
    return batch_of(1, count);
  });
  for (; work; ++parts) {
    BatchStep step = work().value();
    rows += step.batch.num_rows;
    work = std::move(step.rest);
  }
  EXPECT_EQ(rows, 1000u);
  // Staying at single rows after row 10 would take over 900 parts, so this holds only if the count
  // grows again.
  EXPECT_LT(parts, 150u);
}

}  // namespace
}  // namespace tamber::platform
