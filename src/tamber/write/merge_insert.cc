#include "tamber/write/merge_insert.h"

#include <fmt/format.h>

#include "platform/base/log.h"
#include "tamber/commit/commit.h"
#include "tamber/commit/dictionaries.h"
#include "tamber/read/scan.h"
#include "tamber/write/delete.h"
#include "tamber/write/fragments.h"
#include "tamber/write/insert.h"
#include "tamber/write/replace_columns.h"

namespace tamber {
namespace {

// The new rows, each as often as `copies` says.
class CopiedRows final : public BatchStream {
 public:
  CopiedRows(BatchStreamPtr rows, std::vector<uint32_t> copies) : rows_(std::move(rows)), copies_(std::move(copies)) {}
  const ArrowSchemaPtr& schema() const override { return rows_->schema(); }

  Result<std::optional<RecordBatch>> next() override {
    while (auto batch = TRY(rows_->next())) {
      std::vector<uint32_t> rows;
      bool all = true;
      for (uint32_t row = 0; row < batch->num_rows; ++row, ++at_) {
        all &= copies_[at_] == 1;
        rows.insert(rows.end(), copies_[at_], row);
      }
      if (rows.empty()) continue;
      if (all) return batch;
      return TRY(take(*batch, rows));
    }
    return std::nullopt;
  }

 private:
  BatchStreamPtr rows_;
  std::vector<uint32_t> copies_;
  size_t at_ = 0;
};

// Fails with a conflict if others have added rows with the keys of rows that this merge inserts, or have given such a
// key to an old row, since the version `checked`.
Result<> check_new_keys(const Dataset& read, const Dataset& checked, const Dataset& newest,
                        const std::vector<std::string>& on, const MergeJoin& join) {
  Schema keys = TRY(read.schema()->project(on));
  take_dictionaries(keys, *newest.schema());
  std::unordered_map<uint64_t, const Fragment*> old_fragments;
  for (const Fragment& fragment : *checked.manifest()->fragments) old_fragments.emplace(fragment.id, &fragment);
  std::vector<int32_t> ids = keys.field_ids();
  std::vector<Fragment> changed;
  for (const Fragment& fragment : *newest.manifest()->fragments) {
    auto before = old_fragments.find(fragment.id);
    auto has_new_keys = [&](const DataFile& file) {
      return !std::ranges::count(before->second->files, file.path, &DataFile::path) &&
             std::ranges::find_first_of(file.fields, ids) != file.fields.end();
    };
    if (before == old_fragments.end() || std::ranges::any_of(fragment.files, has_new_keys)) changed.push_back(fragment);
  }
  if (changed.empty()) return {};
  auto rows = scan_fragments(newest, {.projection = std::make_shared<const Schema>(std::move(keys)),
                                      .fragments = std::make_shared<const std::vector<Fragment>>(std::move(changed))});
  auto stream = TRY(rows->execute({}));
  while (auto batch = TRY(stream->next()))
    for (auto match : join.keys().find(*batch))
      if (!join.matched(match.known))
        return fail(kRetryableCommitConflict, std::to_string(newest.version()),
                    "Rows with the same keys were added meanwhile. Please retry.");
  return {};
}

// What the join says about the rows of both sides.
struct Changes {
  std::vector<uint64_t> gone;         // addresses of old rows that are deleted or replaced as a whole
  uint64_t deleted = 0;               // how many of them have no replacement
  std::vector<uint32_t> copies;       // how often each new row is written
  std::vector<ReplacedRow> replaced;  // old rows whose columns change in place
};

Result<Changes> find_changes(BatchStream& joined, const MergeSource& source) {
  Changes changes;
  changes.copies.resize(source.num_rows);
  while (auto batch = TRY(joined.next())) {
    auto new_rows = batch->column<uint32_t>(0);
    auto addresses = batch->column<uint64_t>(1);
    for (size_t i = 0; i < batch->num_rows; ++i)
      if (new_rows[i] == MergeJoin::kNone) {
        changes.gone.push_back(addresses[i]);
        ++changes.deleted;
      } else if (source.whole) {
        changes.gone.push_back(addresses[i]);
        ++changes.copies[new_rows[i]];
      } else {
        changes.replaced.push_back({addresses[i], new_rows[i]});
      }
  }
  return changes;
}

Result<RowsToDelete::Deleted> delete_old_rows(const Dataset& dataset, std::vector<uint64_t> addresses,
                                              NewFiles& files) {
  std::ranges::sort(addresses);
  if (auto repeated = std::ranges::unique(addresses); !repeated.empty()) {
    log_warning(log_target::kMergeInsert,
                "Keys repeat among the new rows, and each old row was replaced by all that have its key: {} rows "
                "more. Merging the same rows again will multiply them",
                repeated.size());
    addresses.erase(repeated.begin(), repeated.end());
  }
  RowsToDelete rows;
  rows.add(addresses);
  return rows.remove_from(dataset, files);
}

Result<MergedRows> merge_once(const Dataset& dataset, Rows& rows, const MergeInsertOptions& options,
                              WrittenColumns& done) {
  if (options.remove)
    log(LogLevel::Info, log_target::kMergeInsert,
        "The merge insert operation is configured to delete rows from the target table, this requires a potentially "
        "costly full table scan");
  MergeSource source = TRY(MergeSource::make(*dataset.schema(), rows, options));
  auto join = TRY(MergeJoin::make(dataset, source, options));
  Changes changes = TRY(find_changes(*TRY(run_join(dataset, source, options, join)), source));

  MergedRows merged{.dataset = dataset, .updated = join->num_updates(), .deleted = changes.deleted};
  for (uint32_t row = 0; options.insert && row < source.num_rows; ++row)
    if (!join->matched(row)) merged.inserted += changes.copies[row] = 1;
  FileVersion version = TRY(dataset.manifest()->data_format.file_version());
  CommitOptions commit_options{.storage_version = version};
  NewFiles files(dataset.place());
  op::Update update;
  auto copies = source.whole ? std::nullopt : TRY(copy_few_rows(dataset, source, changes.replaced));
  if (copies) {
    files.add(*copies);
    for (const ReplacedRow& row : changes.replaced) changes.gone.push_back(row.address);
  }
  if (source.whole || copies) {
    auto deleted = TRY(delete_old_rows(dataset, std::move(changes.gone), files));
    update.updated_fragments = std::move(deleted.left);
    update.removed_fragment_ids = std::move(deleted.emptied);
    commit_options.affected_rows = std::move(deleted.rows);
  } else {
    update.updated_fragments = TRY(replace_columns(dataset, source, std::move(changes.replaced), done));
    for (const Fragment& fragment : update.updated_fragments)
      for (int32_t id : fragment.files.back().fields)
        for (const Field* field : dataset.schema()->path_to(id))  // files of version 2.1 don't name the lists
          if (std::ranges::count(update.fields_modified, static_cast<uint32_t>(field->id)) == 0)
            update.fields_modified.push_back(static_cast<uint32_t>(field->id));
  }
  if (std::ranges::any_of(changes.copies, std::identity())) {
    CopiedRows new_rows(TRY(source.read()), std::move(changes.copies));
    update.new_fragments = TRY(write_fragments(*dataset.store(), dataset.base(), source.columns, new_rows, version, {},
                                               nullptr, options.progress));
    files.add(update.new_fragments);
  }
  if (copies) update.new_fragments.insert(update.new_fragments.end(), copies->begin(), copies->end());
  if (merged.inserted > 0)
    commit_options.check = [&, checked = dataset](const Dataset& newest) mutable -> Result<> {
      TRY(check_new_keys(dataset, checked, newest, options.on, *join));
      checked = newest;
      return {};
    };
  merged.dataset = TRY(done.keep_if_committed(
      files.keep_if_committed(commit(dataset, {dataset.version(), std::move(update)}, commit_options))));
  return merged;
}

// Into a table without columns, as an empty list from JSON makes it. The rows bring them.
Result<MergedRows> insert_first(const Dataset& dataset, Rows& rows, const MergeInsertOptions& options) {
  TRY(MergeSource::make(TRY(Schema::from_arrow(*rows.schema())), rows, options));  // checks the keys
  Dataset made = TRY(insert(dataset, *TRY(rows.read()), {.mode = WriteMode::Append, .progress = options.progress}));
  return MergedRows{.dataset = made, .inserted = TRY(made.count_rows())};
}

}  // namespace

Result<MergedRows> merge_insert(const Dataset& dataset, Rows rows, const MergeInsertOptions& options) {
  if (options.on.empty()) return fail(kInvalidInput, "A merge insert operation must specify at least one on key");
  if (!options.update && !options.insert && !options.remove)
    return fail(kInvalidInput, "The merge insert job is not configured to change the data in any way");
  rows.keep(merge_context(dataset));
  RetryLimits retry = options.retry;
  if (options.timeout) retry.time = options.timeout;
  CancellationScope limit(options.timeout ? Stop::within(*options.timeout) : Stop::current());
  uint32_t attempts = 0;
  Dataset newest = dataset;
  WrittenColumns done(dataset);
  return write_to_newest(newest, retry, [&](const Dataset& current) -> Result<MergedRows> {
    ++attempts;
    const bool first = options.insert && current.schema()->fields.empty();
    auto merged = TRY(first ? insert_first(current, rows, options) : merge_once(current, rows, options, done));
    merged.attempts = attempts;
    return merged;
  });
}

}  // namespace tamber
