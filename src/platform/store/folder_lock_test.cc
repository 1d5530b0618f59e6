/*
 * Tries the folder locks on real directories, with threads and a forked child as rivals. Each test
 * works in a new folder with a random name and deletes it at the end. The folder to lock sits one
 * level deeper, because locking it also locks its parent for a moment, and that parent should be
 * the test's own.
 */
#include "platform/store/folder_lock.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/base/random.h"
#include "platform/runtime/stop.h"
#include "platform/store/client.h"

namespace tamber::platform {
namespace {

using namespace std::chrono_literals;

TEST(FolderLock, IsSharedByManyOrHadByOne) {
  std::string name = fmt::format("{}/{}/versions", testing::TempDir(), make_uuid_text());
  std::filesystem::create_directories(name);
  std::ofstream(name + "/1") << "x";
  StorePath path = path_of_file(name).value();
  {
    auto first = FolderLock::lock_shared(path), second = FolderLock::lock_shared(path);
    ASSERT_TRUE(first && second);
    // The two shared locks let go of the parent when they returned, so this gets past it and polls
    // the folder itself until the 5 ms are over.
    EXPECT_TRUE(FolderLock::lock_exclusive(path, 5ms).error().is(kTimedOut));
  }
  std::atomic<int> inside = 0;
  std::atomic<bool> done = false;
  {
    // No starvation: the exclusive lock succeeds although shared locks come and go all the time.
    std::vector<std::jthread> others;
    for (int i = 0; i < 8; ++i)
      others.emplace_back([&] {
        // Eight threads holding for 2 ms each overlap, so the folder alone would seldom be free.
        // The writer gets in because it keeps the parent locked while it waits.
        while (!done) {
          auto shared = FolderLock::lock_shared(path);
          ++inside;
          std::this_thread::sleep_for(2ms);
          --inside;
        }
      });
    for (int i = 0; i < 20; ++i) {
      auto alone = FolderLock::lock_exclusive(path, 5s);
      EXPECT_TRUE(alone && *alone);
      // A thread counts itself only while it has the shared lock, so anything but 0 means that
      // both kinds were held at once.
      EXPECT_EQ(inside, 0);
      std::this_thread::sleep_for(1ms);
      EXPECT_EQ(inside, 0);
    }
    // Must come before the block ends, where the jthreads are joined: they loop until they see it.
    done = true;
  }

  // A folder that takes the locked one's place is not affected.
  auto alone = FolderLock::lock_exclusive(path, 0ms).value();
  std::filesystem::rename(name, name + "-old");
  std::filesystem::create_directories(name);
  std::ofstream(name + "/1") << "y";
  // The descriptor follows the renamed folder, so this removes the "1" holding "x".
  EXPECT_TRUE(alone->remove("1") && alone->sync());
  EXPECT_TRUE(std::filesystem::exists(name + "/1"));
  EXPECT_TRUE(alone->remove("1").error().is(kObjectNotFound));
  std::filesystem::remove_all(std::filesystem::path(name).parent_path());
}

TEST(FolderLock, KnowsHowLongAgoTheFolderChanged) {
  std::string name = fmt::format("{}/{}/versions", testing::TempDir(), make_uuid_text());
  std::filesystem::create_directories(name);
  StorePath path = path_of_file(name).value();
  // A timeout of 0 still makes one attempt, since take() calls flock before it looks at the clock.
  auto alone = FolderLock::lock_exclusive(path, 0ms).value();
  std::this_thread::sleep_for(1s);
  auto before = last_change(path);
  EXPECT_GT(alone->unchanged_for(), 900ms);
  // Measuring sets the access time, which must leave the modification time alone.
  EXPECT_EQ(last_change(path), before);
  std::ofstream(name + "/1") << "x";
  // As a program does that restores files.
  std::filesystem::last_write_time(name, std::filesystem::file_time_type::clock::now() - 1h);
  // Setting mtime back moved ctime to now. Going by mtime would give about an hour.
  EXPECT_LT(alone->unchanged_for(), 900ms);
  std::filesystem::remove_all(std::filesystem::path(name).parent_path());
}

TEST(FolderLock, IsNotKeptByAForkedProcess) {
  std::string name = fmt::format("{}/{}/versions", testing::TempDir(), make_uuid_text());
  std::filesystem::create_directories(name + "/queue");
  StorePath path = path_of_file(name).value(), queue = path.child("queue");
  pid_t child;
  {
    auto shared = FolderLock::lock_shared(path);
    // The default time point is long past: one attempt, no waiting.
    auto turn = take_turn(queue, {});
    ASSERT_TRUE(shared && turn);
    // The child's copies share the parent's locks, and O_CLOEXEC doesn't close them without an
    // exec.
    child = fork();
    if (child == 0) {
      ::pause();
      _exit(0);
    }
  }
  // Succeeds while the child still has its copies, because ~LockableFolder unlocks explicitly;
  // closing alone wouldn't release the lock.
  EXPECT_TRUE(FolderLock::lock_exclusive(path, 0ms));
  EXPECT_TRUE(take_turn(queue, {}));
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  std::filesystem::remove_all(std::filesystem::path(name).parent_path());
}

}  // namespace
}  // namespace tamber::platform
