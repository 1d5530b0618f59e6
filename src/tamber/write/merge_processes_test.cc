// Several processes that merge rows with the same keys into one table.
#include <map>
#include <set>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "tamber/commit/process_testing.h"
#include "tamber/read/scanner.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"

namespace tamber {
namespace {

constexpr int kWriters = 4, kMerges = 6, kKeys = 12;

const ArrowSchemaPtr& columns() {
  static const auto* made = new auto(schema({field("key", int32()), field("value", int32())}));
  return *made;
}

TEST_F(Processes, DISABLED_MergeWithOthers) {
  int number = std::stoi(getenv("TAMBER_TEST_NUMBER"));
  Dataset table = Dataset::open(folder_ + "/table").value();
  for (int i = 0; i < kMerges; ++i) {
    std::string json;
    for (int key = 0; key < kKeys; ++key)
      if (random_below(2))
        json += fmt::format(R"({}{{"key":{},"value":{}}})", json.empty() ? "" : ",", key, number * 100 + i);
    auto rows = parse_batch(columns(), "[" + json + "]").value();
    auto merged = merge_insert(table, columns(), {rows}, {.on = {"key"}, .update = true});
    ASSERT_TRUE(merged) << merged.error().display();
    table = merged->dataset;
  }
}

// Each version is the one before with the rows of one merge, so the table is as if they had come one after the other.
TEST_F(Processes, MergesAreAsIfOneCameAfterTheOther) {
  auto first = insert(folder_ + "/table", *stream_of(columns(), {}), {.auto_cleanup = std::nullopt}).value();
  std::vector<pid_t> children;
  for (int i = 1; i <= kWriters; ++i) children.push_back(start("MergeWithOthers", folder_, std::to_string(i)));
  for (pid_t child : children) EXPECT_TRUE(join(child));

  std::map<int32_t, int32_t> before;
  std::set<int32_t> merges;
  for (uint64_t version = 2; version <= 1 + kWriters * kMerges; ++version) {
    auto stream = Scanner{first.checkout(version).value()}.stream().value();
    auto rows = concat(columns(), collect(*stream).value()).value();
    std::map<int32_t, int32_t> now;
    std::set<int32_t> changed;
    for (size_t i = 0; i < rows.num_rows; ++i) {
      auto [key, value] = std::pair(rows.column<int32_t>(0)[i], rows.column<int32_t>(1)[i]);
      EXPECT_TRUE(now.emplace(key, value).second) << "key " << key << " twice in version " << version;
      auto old = before.find(key);
      if (old == before.end() || old->second != value) changed.insert(value);
    }
    EXPECT_GE(now.size(), before.size());
    EXPECT_LE(changed.size(), 1u) << "in version " << version;
    for (int32_t value : changed) EXPECT_TRUE(merges.insert(value).second) << value << " was merged twice";
    before = std::move(now);
  }
  EXPECT_EQ(first.latest_version(), 1u + kWriters * kMerges);
}

}  // namespace
}  // namespace tamber
