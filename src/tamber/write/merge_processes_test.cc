// Several processes that merge rows with the same keys into one table, while another one compacts it.
#include <map>
#include <set>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "tamber/commit/process_testing.h"
#include "tamber/read/scanner.h"
#include "tamber/write/compact.h"
#include "tamber/write/index.h"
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
    auto merged = merge_insert(table, rows, {.on = {"key"}, .update = true});
    ASSERT_TRUE(merged) << merged.error().display();
    table = merged->dataset;
  }
}

TEST_F(Processes, DISABLED_CompactWithOthers) {
  for (int done = 0; done < 4;) {
    auto compacted = compact_files(Dataset::open(folder_ + "/table").value());
    ASSERT_TRUE(compacted || compacted.error().is(kRetryableCommitConflict)) << compacted.error().display();
    if (compacted) ++done;
  }
}

// Each version is the one before, with the rows of one merge or none, so the table is as if they had come one after the
// other.
TEST_F(Processes, MergesAreAsIfOneCameAfterTheOther) {
  auto rows = parse_batch(columns(), R"([{"key":0,"value":0},{"key":1,"value":0},{"key":2,"value":0}])").value();
  auto first = insert(folder_ + "/table", *stream_of(columns(), {rows}), {.auto_cleanup = std::nullopt}).value();
  ASSERT_TRUE(create_index(first, {.column = "key"}));
  std::vector<pid_t> children;
  for (int i = 1; i <= kWriters; ++i) children.push_back(start("MergeWithOthers", folder_, std::to_string(i)));
  children.push_back(start("CompactWithOthers", folder_, ""));
  for (pid_t child : children) EXPECT_TRUE(join(child));

  std::map<int32_t, int32_t> before;
  std::set<int32_t> merges;
  for (uint64_t version = 1; version <= first.latest_version().value(); ++version) {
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
  EXPECT_EQ(merges.size(), 1u + kWriters * kMerges);
}

}  // namespace
}  // namespace tamber
