/*
 * Checks which reads reach a store, in what order and how many at once, and that the right bytes
 * come back. The Gate fixture holds reads inside the store until the test lets them go, which
 * makes visible how slots are handed on. The other tests record the ranges that a test store sees,
 * or let threads compete for a local file. The limit of 100,000 bytes for one read holds for the
 * whole process, and the expected splits rely on it.
 */
#include "tamber-io/scheduler.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <condition_variable>
#include <future>
#include <random>
#include <set>
#include <thread>

#include "platform/base/testing.h"
#include "platform/runtime/task.h"
#include "platform/store/file.h"
#include "tamber-io/testing.h"

namespace tamber {
namespace {

using namespace std::chrono_literals;

// Read once by the process, so it is set before anything runs.
const ScopedEnvironment small_reads("TAMBER_MAX_IOP_SIZE", "100000");

std::string pattern(size_t size) {
  std::string text(size, 0);
  std::mt19937 random(1);
  for (auto& c : text) c = static_cast<char>(random());
  return text;
}

// Reads of this store end when the test lets them. Object "x" holds 1,000 bytes; byte i stands for a read at i.
class Gate : public testing::Test {
 protected:
  Gate() {
    client->put(path, Buffer::copy_of(std::string(1000, 'x'))).value();
    // Runs on the reading thread, while the read holds its slot. Waiting releases the mutex, so
    // other reads can still record their start. A read is known by its first byte alone, so ranges
    // used with this fixture must stay separate reads.
    client->before_read = [this](const StorePath&, ByteRange range) {
      std::unique_lock lock(mutex);
      begun.push_back(range.begin);
      changed.notify_all();
      changed.wait(lock, [&] { return open || let_go.contains(range.begin); });
    };
  }
  ~Gate() override { open_all(); }

  FileScheduler file(size_t parallelism) {
    // Set before the scheduler is built, because its queue takes the number of slots once, in the
    // constructor.
    client->shape.at_once = parallelism;
    auto store = std::make_shared<ObjectStore>(client, StoreOptions{.block_size = 0});
    scheduler.emplace(store);
    return *scheduler->open(path);
  }
  // A reader of five bytes.
  Task<Buffer> start(const FileScheduler& file, uint64_t begin, uint64_t priority = 0) {
    // The capture copies the FileScheduler itself, so the task doesn't depend on the caller's
    // reference.
    return Task<Buffer>(jobs(), [=] { return file.read(ByteRange{begin, begin + 5}, priority); });
  }
  void let(uint64_t begin) {
    std::lock_guard lock(mutex);
    let_go.insert(begin);
    changed.notify_all();
  }
  void open_all() {
    std::lock_guard lock(mutex);
    open = true;
    changed.notify_all();
  }
  // The reads begun so far, once there are `count`; a moment later, so that one too many would show.
  std::vector<uint64_t> begun_reads(size_t count) {
    std::unique_lock lock(mutex);
    // Gives up after ten seconds, so a read that never starts fails the comparison instead of
    // hanging the test. The sleep below is without the lock, which before_read needs to record one
    // more read.
    changed.wait_for(lock, 10s, [&] { return begun.size() >= count; });
    lock.unlock();
    std::this_thread::sleep_for(20ms);
    lock.lock();
    return begun;
  }
  using Begun = std::vector<uint64_t>;

  std::shared_ptr<TestStore> client = std::make_shared<TestStore>();
  StorePath path = *StorePath::parse("x");
  std::optional<ScanScheduler> scheduler;
  std::mutex mutex;
  std::condition_variable changed;
  std::vector<uint64_t> begun;
  std::set<uint64_t> let_go;
  bool open = false;
};

TEST_F(Gate, KeepsToItsSlotsAndPriorities) {
  auto x = file(2);
  std::vector<Task<Buffer>> reads;
  for (auto [begin, priority] : {std::pair(0, 9), {10, 9}, {20, 7}, {30, 5}, {40, 6}}) {
    // A read is counted shortly before it is queued. This wait, and the pause in begun_reads(),
    // let each one get into the queue before the next is started.
    reads.push_back(start(x, begin, priority));
    while (scheduler->statistics().requests < reads.size()) std::this_thread::sleep_for(1ms);
    begun_reads(std::min<size_t>(reads.size(), 2));
  }
  EXPECT_EQ(begun_reads(2), (Begun{0, 10}));
  // Read 10 keeps its slot to the end, so each let() frees just one. It goes to the smallest
  // waiting priority: 30 with 5, then 40 with 6, then 20 with 7.
  let(0);
  EXPECT_EQ(begun_reads(3), (Begun{0, 10, 30}));
  let(30);
  EXPECT_EQ(begun_reads(4), (Begun{0, 10, 30, 40}));
  let(40);
  EXPECT_EQ(begun_reads(5), (Begun{0, 10, 30, 40, 20}));
  open_all();
  for (auto& read : reads) EXPECT_EQ(read.wait()->text(), "xxxxx");
}

TEST_F(Gate, EndsEarlyForWhomNobodyWaits) {
  auto x = file(1);
  auto running = start(x, 0);
  begun_reads(1);
  std::promise<void> started, stopped;
  auto dropped = std::optional(Task<Buffer>(jobs(), [&] {
    std::stop_callback note(Stop::current().asked, [&] { stopped.set_value(); });
    started.set_value();
    return x.read(ByteRange{10, 15}, 0);
  }));
  started.get_future().wait();
  std::this_thread::sleep_for(20ms);  // it waits for the slot
  // Destroying the task waits for its end, which can't come before let(0) frees the only slot, so
  // it needs a thread of its own.
  std::jthread drop([&] { dropped.reset(); });
  // The stop has to arrive before the slot is free. Otherwise the queued piece could pass its
  // check and begin a read at 10, which the last expectation rules out.
  stopped.get_future().wait();
  let(0);
  drop.join();
  EXPECT_TRUE(running.wait());
  EXPECT_EQ(begun_reads(1), (Begun{0}));
}

TEST_F(Gate, ReportsAFailureOfAnyRead) {
  auto x = file(4);
  open = true;
  client->on_read = [](ByteRange range) -> Result<> {
    // Only the middle range has 7 bytes. The ranges lie far apart for a block size of 0, so they
    // stay three reads, of which one fails.
    return range.size() == 7 ? fail(kObjectNotFound, "x", "it went away") : Result<>();
  };
  std::vector<ByteRange> ranges{{0, 5}, {100, 107}, {200, 205}};
  EXPECT_EQ(x.read(ranges).error().message(), "it went away");
  EXPECT_TRUE(x.read(std::span(ranges).first(1)));
  EXPECT_FALSE(x.read({990, 1001}));
}

TEST(Scheduler, JoinsNeighboursAndSplitsLongReads) {
  auto client = std::make_shared<TestStore>();
  auto path = *StorePath::parse("x");
  auto bytes = pattern(300'000);
  ASSERT_TRUE(client->put(path, Buffer::copy_of(bytes)));
  std::mutex mutex;
  // A multiset, since the pieces of one request may reach the store in any order.
  std::multiset<std::pair<uint64_t, uint64_t>> got;
  client->before_read = [&](const StorePath&, ByteRange range) {
    std::lock_guard lock(mutex);
    got.insert({range.begin, range.end});
  };
  auto store = std::make_shared<ObjectStore>(client, StoreOptions{.block_size = 64});
  struct Case {
    std::vector<ByteRange> ranges;
    std::multiset<std::pair<uint64_t, uint64_t>> reads;
  };
  // The block size of 64 is the largest gap that is joined: 164 is within 100 + 64, 165 is not.
  // The unsorted case includes {20, 30}, which lies inside another range. The 250,002 bytes from 1
  // need three reads of 83,334, and the small range inside them adds none. Empty ranges still
  // yield a buffer each, but no read.
  for (const auto& [ranges, reads] : {
           Case{{{0, 100}, {150, 300}}, {{0, 300}}},
           Case{{{0, 100}, {164, 200}}, {{0, 200}}},
           Case{{{0, 100}, {165, 200}}, {{0, 100}, {165, 200}}},
           Case{{{165, 200}, {0, 100}, {50, 150}, {20, 30}}, {{0, 200}}},
           Case{{{1, 250'003}, {100'000, 100'010}}, {{1, 83'335}, {83'335, 166'669}, {166'669, 250'003}}},
           Case{{{0, 200'000}}, {{0, 100'000}, {100'000, 200'000}}},
           Case{{{500, 500}, {300'000, 300'000}}, {}},
           Case{{}, {}},
       }) {
    ScanScheduler scheduler(store);
    auto file = *scheduler.open(path);
    got.clear();
    auto buffers = file.read(ranges);
    ASSERT_TRUE(buffers);
    ASSERT_EQ(buffers->size(), ranges.size());
    for (size_t i = 0; i < ranges.size(); ++i)
      EXPECT_EQ((*buffers)[i].text(), std::string_view(bytes).substr(ranges[i].begin, ranges[i].size()));
    EXPECT_EQ(got, reads);
  }
  ScanScheduler scheduler(store);
  // The first two ranges are joined to {0, 30}, the third is read alone: one request, two reads,
  // 30 + 10 bytes. The gap between 10 and 20 counts as read.
  std::vector<ByteRange> ranges{{0, 10}, {20, 30}, {1000, 1010}};
  EXPECT_FALSE(scheduler.open(path)->try_read(ranges));  // what isn't in memory is counted when it is read
  ASSERT_TRUE(scheduler.open(path)->read(ranges));
  auto counted = scheduler.statistics();
  EXPECT_EQ(std::tuple(counted.requests, counted.iops, counted.bytes_read), std::tuple(1u, 2u, 40u));
}

// Many threads read one local file, parts of which leave the page cache all the time.
TEST(Scheduler, ReadsLocalFilesFromAllThreads) {
  auto directory = *TemporaryDirectory::create();
  auto path = directory.path().child("x");
  auto bytes = pattern(1'500'000);
  auto store = ObjectStore::local();
  ASSERT_TRUE(store->put(path, Buffer::copy_of(bytes)));
  int fd = open(file_name(path).c_str(), O_RDONLY);
  ScanScheduler scheduler(store);
  auto file = *scheduler.open(path);
  {
    std::vector<std::jthread> threads;
    for (int t = 0; t < 6; ++t)
      threads.emplace_back([&, t] {
        std::mt19937 random(static_cast<unsigned>(t));
        std::vector<uint8_t> reused(300'000);
        for (int round = 0; round < 60; ++round) {
          // Drops pages from a random place on, so that reads may find all, some or none of their
          // bytes cached and both the cached and the queued path are used.
          posix_fadvise(fd, random() % bytes.size(), 400'000, POSIX_FADV_DONTNEED);
          std::vector<ByteRange> ranges(1 + random() % 6);
          for (auto& range : ranges) {
            range.begin = random() % bytes.size();
            // Every third round asks for up to 299,999 bytes, which can need several reads and
            // still fits `reused`; the others ask for up to 8,999. A length of 0 is possible, so
            // the alignment below is checked only for ranges with bytes.
            range.end = std::min<uint64_t>(bytes.size(), range.begin + random() % (round % 3 ? 9000 : 300'000));
          }
          auto buffers = file.read(ranges, random() % 5);
          ASSERT_TRUE(buffers);
          for (size_t i = 0; i < ranges.size(); ++i) {
            ASSERT_EQ((*buffers)[i].text(), std::string_view(bytes).substr(ranges[i].begin, ranges[i].size()));
            if (ranges[i].size()) {
              ASSERT_EQ(reinterpret_cast<uintptr_t>((*buffers)[i].data()) % 64, ranges[i].begin % 64);
            }
          }
          std::span<uint8_t> into(reused.data(), ranges[0].size());
          if (!file.try_read_into(ranges[0].begin, into)) {
            ASSERT_TRUE(file.read_into(ranges[0].begin, into));
          }
          ASSERT_EQ(std::string_view(reinterpret_cast<char*>(into.data()), into.size()),
                    std::string_view(bytes).substr(ranges[0].begin, ranges[0].size()));
        }
      });
  }
  // The threads were joined at the end of the block above, so none uses the descriptor any more.
  close(fd);
  // The second range ends one byte past the file, so try_read must refuse it although most of it
  // may be cached.
  std::vector<ByteRange> warm{{7, 1000}}, outside{{7, 1'500'001}};
  ASSERT_TRUE(file.read(warm));
  EXPECT_EQ(file.try_read(warm)->front().text(), std::string_view(bytes).substr(7, 993));
  EXPECT_FALSE(file.try_read(outside));
}

}  // namespace
}  // namespace tamber
