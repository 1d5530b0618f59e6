/*
 * Checks the limits on open files from outside, by lowering the process's own limit and by
 * counting its descriptors before and after. One test shows that a store in memory is exempt and
 * runs many calls at once, the other drives more files through open_for_long() than its list can
 * hold.
 */
#include "tamber-io/open_files.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>
#include <latch>

#include "platform/runtime/parallel.h"
#include "platform/store/file.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

size_t open_descriptors() {
  std::filesystem::directory_iterator descriptors("/proc/self/fd");
  return std::distance(begin(descriptors), end(descriptors));
}

// They need no files.
TEST(OpenFiles, DoNotLimitTablesInMemory) {
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  rlimit few{256, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  auto store = ObjectStore::memory();
  // With 256 descriptors, a store on disk would get at most 256 / 4 / 16 = 4. A failed EXPECT goes
  // on, so the old limit is restored below.
  EXPECT_EQ(fragments_ahead(store->traits()), 2 * store->traits().at_once);
  setrlimit(RLIMIT_NOFILE, &before);

  // Calls that end only when all have begun, or after some seconds.
  auto calls = static_cast<ptrdiff_t>(4 * compute_width());
  std::latch begun(calls), ended(calls);
  std::atomic<ptrdiff_t> met = 0;
  for (ptrdiff_t i = 0; i < calls; ++i)
    ASSERT_TRUE(store->calls().submit([&] {
      begun.count_down();
      for (int tries = 0; !begun.try_wait() && tries < 5000; ++tries) (void)pause(std::chrono::milliseconds(1));
      met += begun.try_wait();
      ended.count_down();
    }));
  // The calls refer to local variables, so the test must not return before they are done.
  ended.wait();
  EXPECT_EQ(met, calls);
}

// More files than the cache keeps open: all stay readable, a replaced file is detected, and no descriptor leaks.
TEST(OpenFiles, ReadsMoreFilesThanAreOpen) {
  constexpr size_t kFiles = 1000;
  auto folder = TemporaryDirectory::create().value();
  auto store = ObjectStore::scratch();
  size_t before = open_descriptors();
  std::vector<ReaderPtr> files;
  auto name = [&](size_t i) { return folder.path().child(std::to_string(i)); };
  for (size_t i = 0; i < kFiles; ++i) {
    ASSERT_TRUE(store->put(name(i), Buffer::copy_of(std::to_string(i))));
    files.push_back(open_for_long(store, name(i)).value());
  }
  std::atomic<size_t> right = 0;
  auto read = parallel_for(10 * kFiles, 7, [&](size_t begin, size_t end) -> Result<> {
    // 31 and 1000 have no common factor, so any 1000 steps in a row visit each file once, and each
    // file is read 10 times in all.
    for (size_t i = begin; i < end; ++i)
      right += TRY(files[i * 31 % kFiles]->read_all()).text() == std::to_string(i * 31 % kFiles);
    return {};
  });
  ASSERT_TRUE(read) << read.error().display();
  EXPECT_EQ(right, 10 * kFiles);
  EXPECT_LE(open_descriptors(), before + 257);

  ASSERT_TRUE(store->put(name(0), Buffer::copy_of("another file")));
  // Reading the 999 others pushes file 0 out of the list. It must then be opened again, which
  // finds 12 bytes instead of 1.
  for (size_t i = 1; i < kFiles; ++i) EXPECT_TRUE(files[i]->read_all());
  EXPECT_TRUE(files[0]->read_all().error().is(kCorruptFile));
  files.clear();
  EXPECT_EQ(open_descriptors(), before);
}

}  // namespace
}  // namespace tamber
