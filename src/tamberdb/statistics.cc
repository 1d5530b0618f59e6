#include "tamberdb/statistics.h"

#include <algorithm>
#include <numeric>

#include "platform/runtime/concurrent.h"
#include "tamber/dataset/fragment.h"
#include "tamber/dataset/index.h"

namespace tamber::db {

Result<TableStatistics> table_statistics(const Dataset& dataset) {
  TableStatistics statistics;
  statistics.rows = TRY(dataset.count_rows());
  statistics.indexes = static_cast<uint64_t>(std::ranges::count_if(
      *dataset.indices(), [&](const IndexMetadata& index) { return kind_of(dataset, index) != nullptr; }));

  std::map<int32_t, uint64_t> sizes;
  for (int32_t id : dataset.schema()->field_ids()) sizes[id] = 0;
  auto fragments = dataset.fragments();
  auto measure = [&](size_t i) -> Result<std::map<int32_t, uint64_t>> {
    auto own = sizes;
    TRY(fragments[i].add_storage_sizes(own));
    return own;
  };
  auto measured = TRY(load_all(fragments.size(), dataset.store()->traits().at_once, measure));
  for (auto& own : measured)
    for (auto [field, bytes] : own) statistics.stored_bytes += bytes;

  std::vector<uint64_t> rows;
  for (auto& fragment : fragments) rows.push_back(fragment.physical_rows().value_or(0));
  std::ranges::sort(rows);
  size_t n = rows.size();
  statistics.fragments = n;
  statistics.small_fragments = static_cast<uint64_t>(std::ranges::lower_bound(rows, 100'000u) - rows.begin());
  if (n)
    statistics.fragment_rows = {rows[0],           rows[n - 1], std::reduce(rows.begin(), rows.end()) / n,
                                rows[n / 4],       rows[n / 2], rows[3 * n / 4],
                                rows[99 * n / 100]};
  return statistics;
}

}  // namespace tamber::db
