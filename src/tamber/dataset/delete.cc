#include "tamber/dataset/delete.h"

#include "tamber-query/planner.h"
#include "tamber/dataset/concurrent.h"
#include "tamber/dataset/fragment.h"
#include "tamber/io/commit/commit.h"

namespace tamber {
namespace {

constexpr uint32_t kBatchSize = 32768;

// The offsets of a fragment's rows for which the condition is true.
Result<std::vector<uint32_t>> matching_rows(const FileFragment& fragment, const Schema& columns,
                                            const BoundExpression& condition) {
  FragmentReader reader = TRY(fragment.open(columns, {.with_row_address = true}));
  FragmentRead batches = TRY(reader.read({}, kBatchSize));
  LookAhead<std::vector<uint32_t>> found(compute_width(), [&]() -> Result<std::optional<Task<std::vector<uint32_t>>>> {
    auto batch = batches.next();
    if (!batch) return std::nullopt;
    return Task<std::vector<uint32_t>>(
        jobs(), [&condition, batch = std::move(*batch)]() mutable -> Result<std::vector<uint32_t>> {
          RecordBatch rows = TRY(batch.read());
          std::vector<uint32_t> offsets;
          auto addresses = rows.columns.back()->as<uint64_t>();
          TRY(select(condition, rows)).for_each_set([&](size_t i) { offsets.push_back(offset_of(addresses[i])); });
          return offsets;
        });
  });
  std::vector<uint32_t> offsets;
  while (auto some = TRY(found.next())) offsets.insert(offsets.end(), some->begin(), some->end());
  return offsets;
}

// The rows of a fragment that are not deleted.
Result<FragmentRows> all_rows(const FileFragment& fragment) {
  auto deleted = TRY(fragment.deletions());
  return FragmentRows{deleted ? deleted->rows() : RoaringBitmap(), true};
}

}  // namespace

Result<Dataset> delete_rows(const Dataset& dataset, std::string_view condition) {
  Planner planner(dataset.schema()->to_arrow());
  auto filter = TRY(planner.optimize(TRY(planner.parse_filter(condition, TrailingText::Refuse))));
  Schema columns = TRY(dataset.schema()->project(referenced_columns(*filter)));
  auto bound = TRY(Planner(columns.to_arrow()).bind(filter));
  // A condition that is the same for every row needs no look at any.
  std::optional<bool> constant;
  if (filter->kind == Expression::Kind::Literal) constant = TRY(select(*bound, {columns.to_arrow(), 1, {}}))[0];

  struct Outcome {
    FragmentRows rows = {};             // deleted now
    std::optional<Fragment> left = {};  // the fragment, if any row is left
  };
  auto fragments = dataset.fragments();
  auto outcomes = TRY(load_all(fragments.size(), compute_width(), [&](size_t i) -> Result<Outcome> {
    if (constant) return *constant ? Outcome{TRY(all_rows(fragments[i]))} : Outcome{{}, fragments[i].record()};
    auto offsets = TRY(matching_rows(fragments[i], columns, *bound));
    if (offsets.empty()) return Outcome{{}, fragments[i].record()};
    auto left = TRY(fragments[i].delete_rows(offsets));
    return Outcome{{RoaringBitmap(offsets)}, std::move(left)};
  }));

  op::Delete deletion{{}, {}, std::string(condition)};
  CommitOptions options;
  options.affected_rows.emplace();
  for (size_t i = 0; i < fragments.size(); ++i) {
    auto& [rows, left] = outcomes[i];
    if (rows.is_none()) continue;
    options.affected_rows->insert(static_cast<uint32_t>(fragments[i].id()), std::move(rows));
    if (left)
      deletion.updated_fragments.push_back(*std::move(left));
    else
      deletion.deleted_fragment_ids.push_back(fragments[i].id());
  }
  return commit(dataset, {dataset.version(), std::move(deletion)}, options);
}

}  // namespace tamber
