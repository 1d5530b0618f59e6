// Writers in processes of their own: killed at every moment, and many at once.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "tamber/commit/process_testing.h"
#include "tamber/commit/testing.h"

namespace tamber {
namespace {

// The writes of the crash test, one after the other. Each is noted once it is done.
TEST_F(Processes, DISABLED_WriteStepByStep) {
  std::string uri = folder_ + "/table";
  int log = open((folder_ + "/log").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0666);
  auto table = create(uri);
  for (size_t step = 1; step < std::size(kSteps); ++step) {
    if (table) table = make_step(*table, step);
    if (!table || write(log, ".", 1) != 1) _exit(1);
  }
  _exit(0);
}

// What a writer killed at its n-th change of files leaves behind. False when it was done before.
bool check_moment(const std::string& folder, int n, std::atomic<int>& moments) {
  std::string uri = folder + "/table";
  std::filesystem::create_directories(folder);
  pid_t child = start("WriteStepByStep", folder, "", true);
  bool killed = child > 0 && kill_at(child, n);
  std::error_code none;
  size_t done = std::filesystem::file_size(folder + "/log", none);
  if (none) done = 0;
  if (!killed) {
    EXPECT_EQ(done, std::size(kSteps) - 1) << "the writer failed by itself";
    return false;
  }
  if (done) ++moments;

  auto table = Dataset::open(uri);
  if (!table) {
    EXPECT_TRUE(done == 0 && table.error().is(kDatasetNotFound)) << n << ": " << table.error().display();
    table = create(uri);
  } else {
    std::string seen = contents(*table);
    EXPECT_TRUE(seen == kSteps[done] || seen == kSteps[done + 1]) << n << ": " << seen << " after " << kSteps[done];
  }
  std::string before = contents(table.value());
  auto next = append(*table, "z");
  EXPECT_EQ(next ? contents(*next) : next.error().display(), before.empty() ? "z" : before + " z") << n;
  std::filesystem::remove_all(folder);
  return true;
}

TEST_F(Processes, KilledAtAnyMomentAWriterLeavesAWholeTable) {
  std::atomic<int> next = 1, moments = 0;
  std::atomic<bool> more = true;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&] {
        while (more && !HasFailure()) {
          int n = next++;
          if (!check_moment(fmt::format("{}/{}", folder_, n), n, moments)) more = false;
        }
      });
  }
  EXPECT_GT(moments, 40);  // during writes to a table that was there; sanitizers add some of their own
}

constexpr int kWriters = 8;
constexpr int kChanges = 15;

// One of the writers that work on one table at once. Notes which rows it added and took away.
TEST_F(Processes, DISABLED_WriteWithOthers) {
  std::string number = getenv("TAMBER_TEST_NUMBER");
  std::ofstream log(folder_ + "/log" + number);
  Dataset table = Dataset::open(folder_ + "/table").value();
  for (int i = 0; i < kChanges;) {
    auto fragments = table.fragments();
    auto& fragment = fragments[random_below(fragments.size())];
    std::string file = fragment.record().files[0].path, added = fmt::format("{}.{}", number, i);
    std::vector<uint32_t> offsets;
    auto deletions = fragment.deletions().value();
    for (uint32_t offset = 0; offset < 10; ++offset)
      if ((!deletions || !deletions->contains(offset)) && random_below(4) == 0) offsets.push_back(offset);
    uint64_t kind = offsets.empty() ? 0 : random_below(3);
    auto made = kind == 0   ? append(table, added)
                : kind == 1 ? change(table, file, offsets)
                            : change(table, file, offsets, added);
    if (made) {
      if (kind != 1) log << "+ " << added << "\n";
      if (kind != 0)
        for (uint32_t offset : offsets) log << "- " << file << " " << offset << "\n";
      table = *made;
      ++i;
    } else {
      ASSERT_TRUE(made.error().is(kRetryableCommitConflict)) << made.error().display();
      table = table.latest().value();
    }
  }
}

TEST_F(Processes, ManyAtOnceLoseNothingAndDoNothingTwice) {
  std::string uri = folder_ + "/table";
  ASSERT_TRUE(create(uri, {new_rows("a"), new_rows("b"), new_rows("c")}));
  std::vector<pid_t> children;
  for (int i = 0; i < kWriters; ++i) children.push_back(start("WriteWithOthers", folder_, std::to_string(i)));
  for (pid_t child : children) EXPECT_TRUE(join(child));

  std::map<std::string, std::set<uint32_t>> expected = {{"a", {}}, {"b", {}}, {"c", {}}};
  std::vector<std::pair<std::string, uint32_t>> deleted;
  for (int i = 0; i < kWriters; ++i) {
    std::ifstream log(fmt::format("{}/log{}", folder_, i));
    std::string kind, file;
    for (uint32_t offset; log >> kind >> file;) {
      if (kind == "+")
        EXPECT_TRUE(expected.emplace(file, std::set<uint32_t>()).second);
      else if (log >> offset)
        deleted.emplace_back(file, offset);
    }
  }
  for (auto& [file, offset] : deleted) EXPECT_TRUE(expected[file].insert(offset).second) << "deleted twice";
  std::erase_if(expected, [](auto& one) { return one.second.size() == 10; });

  Dataset table = Dataset::open(uri).value();
  EXPECT_EQ(table.version(), 1u + kWriters * kChanges);
  std::map<std::string, std::set<uint32_t>> seen;
  for (auto& fragment : table.fragments()) {
    auto& rows = seen[fragment.record().files[0].path];
    if (auto deletions = fragment.deletions().value())
      for (uint32_t offset : deletions->rows().to_vector()) rows.insert(offset);
  }
  EXPECT_EQ(seen, expected);
  EXPECT_EQ(table.fragments().size(), expected.size());
}

}  // namespace
}  // namespace tamber
