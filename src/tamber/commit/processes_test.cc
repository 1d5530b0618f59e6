// Writers in processes of their own: killed at every moment, and many at once.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "tamber/commit/process_testing.h"
#include "tamber/commit/testing.h"
#include "tamber/commit/turn.h"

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

// One of the writers that work on one table at once. Logs each change before it is tried, and when it is done.
TEST_F(Processes, DISABLED_WriteWithOthers) {
  std::string number = getenv("TAMBER_TEST_NUMBER");
  std::ofstream log(folder_ + "/log" + number);
  Dataset table = Dataset::open(folder_ + "/table").value();
  for (int i = 0; i < kChanges;) {
    auto fragments = table.fragments();
    auto& fragment = fragments[random_below(fragments.size())];
    std::string file = fragment.record().files[0].path, name = fmt::format("{}.{}", number, i);
    std::vector<uint32_t> offsets;
    auto deletions = fragment.deletions().value();
    for (uint32_t offset = 0; offset < 10; ++offset)
      if ((!deletions || !deletions->contains(offset)) && random_below(4) == 0) offsets.push_back(offset);
    uint64_t kind = offsets.empty() ? 0 : random_below(3);
    if (kind == 0) offsets.clear();
    log << "try " << name << " " << kind << " " << file << " " << fmt::format("{}", fmt::join(offsets, " "))
        << std::endl;
    auto made = kind == 0   ? append(table, name)
                : kind == 1 ? change(table, file, offsets, {}, true, name)
                            : change(table, file, offsets, name);
    if (made) {
      log << "done " << name << std::endl;
      table = *made;
      ++i;
    } else {
      ASSERT_TRUE(made.error().is(kRetryableCommitConflict)) << made.error().display();
      table = table.latest().value();
    }
  }
}

// The name of the change that made a version.
std::string name_of_change(const Transaction& transaction) {
  if (auto* append = std::get_if<op::Append>(&transaction.operation)) return append->fragments[0].files[0].path;
  if (auto* update = std::get_if<op::Update>(&transaction.operation)) return update->new_fragments[0].files[0].path;
  return std::get<op::Delete>(transaction.operation).predicate;
}

// Also when some are killed: then their last change is there as a whole, or not at all.
TEST_F(Processes, ManyAtOnceLoseNothingAndDoNothingTwice) {
  std::string uri = folder_ + "/table";
  ASSERT_TRUE(create(uri, {new_rows("a"), new_rows("b"), new_rows("c")}));
  std::vector<pid_t> children;
  int started = 0;
  auto start_one = [&] { return start("WriteWithOthers", folder_, std::to_string(started++)); };
  for (int i = 0; i < kWriters; ++i) children.push_back(start_one());
  for (int killed = 0; killed < 2 * kWriters; ++killed) {
    std::this_thread::sleep_for(std::chrono::milliseconds(random_below(200)));
    pid_t& child = children[random_below(children.size())];
    kill(child, SIGKILL);
    (void)join(child);
    child = start_one();
  }
  for (pid_t child : children) EXPECT_TRUE(join(child));

  struct Change {
    std::string file;  // of the deleted rows
    std::vector<uint32_t> offsets;
    bool adds = false, done = false;
  };
  std::map<std::string, Change> changes;
  for (int i = 0; i < started; ++i) {
    std::ifstream log(fmt::format("{}/log{}", folder_, i));
    for (std::string line, word, name; std::getline(log, line);) {
      std::istringstream words(line);
      words >> word >> name;
      if (word == "done") {
        changes[name].done = true;
        continue;
      }
      Change change;  // the last one of this name: those before met a conflict
      int kind;
      words >> kind >> change.file;
      change.adds = kind != 1;
      for (uint32_t offset; words >> offset;) change.offsets.push_back(offset);
      changes[name] = change;
    }
  }
  std::map<std::string, std::set<uint32_t>> expected = {{"a", {}}, {"b", {}}, {"c", {}}}, seen;
  std::set<std::string> made;
  Dataset table = Dataset::open(uri).value();
  for (uint64_t version = 2; version <= table.version(); ++version) {
    std::string name = name_of_change(*table.checkout(version).value().transaction().value());
    EXPECT_TRUE(made.insert(name).second) << name << " was done twice";
    const Change& change = changes[name];
    if (change.adds) expected[name];
    for (uint32_t offset : change.offsets)
      EXPECT_TRUE(expected[change.file].insert(offset).second) << "deleted twice in " << change.file;
  }
  for (auto& [name, change] : changes) EXPECT_TRUE(!change.done || made.contains(name)) << name << " is lost";
  EXPECT_GE(made.size(), static_cast<size_t>(kWriters * kChanges));
  std::erase_if(expected, [](auto& one) { return one.second.size() == 10; });
  for (auto& fragment : table.fragments()) {
    auto& rows = seen[fragment.record().files[0].path];
    if (auto deletions = fragment.deletions().value())
      for (uint32_t offset : deletions->rows().to_vector()) rows.insert(offset);
  }
  EXPECT_EQ(seen, expected);
  EXPECT_EQ(table.fragments().size(), expected.size());
}

// Its lock is only released when it goes on, or is killed.
TEST_F(Processes, ASuspendedWriterDelaysOthersOnlyOnce) {
  Dataset table = create(folder_ + "/table", {new_rows("a")}).value();
  table = append(table, "b").value();
  auto append_twenty = [&](std::string_view name) {
    auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 20; ++i) table = append(table, fmt::format("{}{}", name, i)).value();
    return std::chrono::steady_clock::now() - begin;
  };
  auto alone = append_twenty("c");
  auto its_turn = take_turn(transactions_folder(table.base()), {});
  ASSERT_TRUE(its_turn);
  EXPECT_LT(append_twenty("d"), 2 * alone + std::chrono::seconds(4));
  // Writers of other tables still queue.
  EXPECT_FALSE(WriterTurn(table).has_queue());
  EXPECT_TRUE(WriterTurn(create(folder_ + "/other", {new_rows("a")}).value()).has_queue());
}

}  // namespace
}  // namespace tamber
