#include "tamberdb/statistics.h"

#include <fmt/ranges.h>

#include "platform/base/log.h"
#include "platform/runtime/concurrent.h"
#include "platform/runtime/stop.h"
#include "tamber/dataset/fragment.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

// "1.5s", "500ms", "0ns"
std::string text_of(std::chrono::nanoseconds time) {
  constexpr std::pair<int64_t, const char*> units[] = {{1'000'000'000, "s"}, {1'000'000, "ms"}, {1'000, "µs"}};
  for (auto [length, unit] : units)
    if (time.count() >= length) {
      auto whole = time.count() / length, rest = time.count() % length;
      return rest ? fmt::format("{}{}", static_cast<double>(time.count()) / static_cast<double>(length), unit)
                  : fmt::format("{}{}", whole, unit);
    }
  return fmt::format("{}ns", time.count());
}

}  // namespace

Result<TableStatistics> table_statistics(Table& table) {
  Dataset dataset = TRY(table.current());
  TableStatistics found;
  found.rows = TRY(reported(dataset.count_rows()));
  found.indexes = static_cast<uint64_t>(std::ranges::count_if(
      *dataset.indices(), [&](const IndexMetadata& index) { return kind_of(dataset, index) != nullptr; }));

  std::map<int32_t, uint64_t> sizes;
  for (int32_t id : dataset.schema()->field_ids()) sizes[id] = 0;
  auto fragments = dataset.fragments();
  auto measure = [&](size_t i) -> Result<std::map<int32_t, uint64_t>> {
    auto own = sizes;
    TRY(fragments[i].add_storage_sizes(own));
    return own;
  };
  auto measured = TRY(reported(load_all(fragments.size(), dataset.store()->traits().at_once, measure)));
  for (auto& own : measured)
    for (auto [field, bytes] : own) found.stored_bytes += bytes;

  std::vector<uint64_t> rows;
  for (auto& fragment : fragments) rows.push_back(fragment.physical_rows().value_or(0));
  std::ranges::sort(rows);
  size_t n = rows.size();
  found.fragments = n;
  found.small_fragments = static_cast<uint64_t>(std::ranges::lower_bound(rows, 100'000u) - rows.begin());
  if (n)
    found.fragment_rows = {rows[0],           rows[n - 1], std::reduce(rows.begin(), rows.end()) / n,
                           rows[n / 4],       rows[n / 2], rows[3 * n / 4],
                           rows[99 * n / 100]};
  return found;
}

Result<> wait_for_indexes(Table& table, std::vector<std::string> names, std::chrono::nanoseconds timeout) {
  constexpr std::string_view kTarget = "tamberdb::index::waiter";
  constexpr std::chrono::seconds kLongest{7200};
  if (timeout > kLongest) return fail(kInvalidInput, "timeout must be less than " + text_of(kLongest));
  auto start = std::chrono::steady_clock::now();
  while (std::chrono::steady_clock::now() - start < timeout) {
    std::vector<std::string> waiting;
    for (std::string& name : names) {
      auto found = TRY(table.index_statistics(name));
      if (!found)
        log_debug(kTarget, "still waiting for new index '{}'", name);
      else if (found->unindexed_rows)
        log_debug(kTarget, "still waiting for index '{}'. unindexed rows: {}", name, found->unindexed_rows);
      else
        log_debug(kTarget, "fully indexed '{}'. indexed rows: {}", name, found->indexed_rows);
      if (!found || found->unindexed_rows) waiting.push_back(std::move(name));
    }
    names = std::move(waiting);
    if (names.empty()) return {};
    TRY(reported(pause(std::chrono::seconds(1))));
  }
  for (const std::string& name : names) {
    auto found = TRY(table.index_statistics(name));
    if (found)
      log_debug(kTarget, "index '{}' not fully indexed after {}. stats: {} indexed rows, {} unindexed rows", name,
                text_of(timeout), found->indexed_rows, found->unindexed_rows);
    else
      log_debug(kTarget, "index '{}' not found after {}", name, text_of(timeout));
  }
  return fail(kTimeout, fmt::format("timed out waiting for indices: {} after {}", names, text_of(timeout)));
}

}  // namespace tamber::db
