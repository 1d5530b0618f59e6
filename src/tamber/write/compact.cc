#include "tamber/write/compact.h"

#include <fmt/format.h>

#include "platform/base/log.h"
#include "platform/base/random.h"
#include "platform/runtime/concurrent.h"
#include "tamber/commit/commit.h"
#include "tamber/commit/retry.h"
#include "tamber/dataset/row_ids.h"
#include "tamber/read/scan.h"
#include "tamber/write/fragments.h"

namespace tamber {
namespace {

// Tasks that run at the same time. One keeps all cores busy and takes some hundred MiB; a second one works while the
// first waits for fsync.
constexpr uint64_t kAtOnce = 2;

// Fragments of so many bytes are large, however few rows they have. Otherwise a table of long texts would be copied as
// a whole each time.
constexpr uint64_t kLargeFragment = 256 << 20;

// Columns that were added one by one are in files of their own. With more files than these, whole rows take 1.5 times
// as long to read, and with 120 of them 5 times.
constexpr size_t kManyFiles = 8;

// How long compaction tries to win against others who keep changing the same files.
constexpr std::chrono::seconds kPatience{3};
constexpr uint32_t kPatientAttempts = 10;

struct Candidate {
  Fragment fragment;
  uint64_t live_rows;
  bool alone;                    // worth rewriting on its own
  std::vector<int32_t> missing;  // see missing_columns()
  std::vector<size_t> indexes;   // that cover it
};

bool erases(const CompactionOptions& options) {
  return options.materialize_deletions && options.materialize_deletions_threshold <= 0;
}

// Whether its files have columns that were dropped, or whose values a merge replaced.
bool has_old_columns(const Dataset& dataset, const Fragment& fragment) {
  std::vector<int32_t> current = dataset.schema()->field_ids();
  std::ranges::sort(current);
  return std::ranges::any_of(fragment.files, [&](const DataFile& file) {
    return std::ranges::any_of(file.fields, [&](int32_t id) { return !std::ranges::binary_search(current, id); });
  });
}

// nullopt if the fragment doesn't need compaction.
Result<std::optional<Candidate>> judge(const Dataset& dataset, const FileFragment& fragment,
                                       const CompactionOptions& options) {
  uint64_t physical = TRY(fragment.physical_rows()), live = TRY(fragment.count_rows());
  float deleted = physical ? static_cast<float>(physical - live) / static_cast<float>(physical) : 0;
  float threshold = options.materialize_deletions_threshold;
  bool alone =
      (options.materialize_deletions && !(threshold >= 1) && deleted > threshold) ||
      (erases(options) && (has_old_columns(dataset, fragment.record()) || fragment.record().files.size() > kManyFiles));
  uint64_t bytes = 0;
  for (const DataFile& file : fragment.record().files) bytes += file.size.get().value_or(0);
  bool large =
      physical >= options.target_rows_per_fragment || bytes >= options.max_bytes_per_file.value_or(kLargeFragment);
  if (!alone && large) return std::nullopt;
  auto missing = TRY(missing_columns(dataset, fragment.record()));
  if (missing.size() == dataset.schema()->fields.size()) return std::nullopt;  // files have at least one
  return Candidate{fragment.record(), live, alone, std::move(missing), {}};
}

// Splits a run of consecutive fragments into tasks of at least `target` rows.
void split(std::span<const Candidate> run, uint64_t target, std::vector<CompactionTask>& tasks) {
  uint64_t remaining_rows = 0, task_rows = 0;
  for (const Candidate& candidate : run) remaining_rows += candidate.live_rows;
  tasks.emplace_back();
  for (const Candidate& candidate : run) {
    if (task_rows >= target && remaining_rows >= target) {
      tasks.emplace_back();
      task_rows = 0;
    }
    tasks.back().fragments.push_back(candidate.fragment);
    task_rows += candidate.live_rows;
    remaining_rows -= candidate.live_rows;
  }
}

uint64_t count_files(const std::vector<Fragment>& fragments) {
  uint64_t count = 0;
  for (const Fragment& fragment : fragments) count += fragment.files.size() + fragment.deletion_file.has_value();
  return count;
}

// With stable row ids: assigns the ids of the old rows to the new fragments.
Result<> carry_row_ids(const Dataset& dataset, const std::vector<Fragment>& from, std::vector<Fragment>& to) {
  if (!dataset.manifest()->has_stable_row_ids()) return {};
  std::vector<RowIdSequence> old;
  for (const Fragment& record : from) {
    FileFragment fragment(dataset, record);
    auto ids = TRY(load_row_ids(fragment));
    auto deleted = TRY(fragment.deletions());
    old.push_back(deleted ? ids->without(deleted->rows()) : *ids);
    if (old.back().size() == 0) old.pop_back();
  }
  uint64_t at = 0;
  auto next = old.begin();
  for (Fragment& fragment : to) {
    RowIdSequence ids;
    while (ids.size() < *fragment.physical_rows) {
      if (next == old.end()) return fail(kInvalidInput, "Got too few segments for the provided chunk lengths");
      uint64_t end = std::min(next->size(), at + *fragment.physical_rows - ids.size());
      ids.append(*next, at, end);
      at = end < next->size() ? end : 0;
      if (at == 0) ++next;
    }
    fragment.row_id_meta = write_row_ids(ids);
  }
  if (next != old.end()) return fail(kInvalidInput, "Got too many segments for the provided chunk lengths");
  return {};
}

// Logs the progress of a task.
class Progress final : public BatchStream {
 public:
  // `total` includes deleted rows, which are not read.
  Progress(BatchStreamPtr rows, const CompactionTask& task, uint64_t total) : rows_(std::move(rows)), total_(total) {
    say("Begin compacting {} rows across {} fragments", total, task.fragments.size());
  }
  template <class... Args>
  void say(fmt::format_string<Args...> format, Args&&... args) const {
    if (log_enabled(LogLevel::Info, log_target::kCompaction))
      log(LogLevel::Info, log_target::kCompaction, "Compaction task {}: {}", name_,
          fmt::format(format, std::forward<Args>(args)...));
  }

  const ArrowSchemaPtr& schema() const override { return rows_->schema(); }
  Result<std::optional<RecordBatch>> next() override {
    auto batch = TRY(rows_->next());
    if (batch) say("Read progress {}/{}", read_ += batch->num_rows, total_);
    return batch;
  }

 private:
  const BatchStreamPtr rows_;
  const std::string name_ = make_uuid_text();
  const uint64_t total_;
  uint64_t read_ = 0;
};

Result<std::vector<Fragment>> rewrite(const Dataset& dataset, const CompactionTask& task,
                                      const CompactionOptions& options) {
  uint64_t physical = 0, live = 0, written = 0;
  for (const Fragment& record : task.fragments) {
    FileFragment fragment(dataset, record);
    physical += TRY(fragment.physical_rows());
    live += TRY(fragment.count_rows());
  }
  auto old = std::make_shared<const std::vector<Fragment>>(task.fragments);
  // Blobs are in the blob table, and are found by row id.
  Schema stored = dataset.schema()->of_class(StorageClass::Default);
  auto missing = TRY(missing_columns(dataset, task.fragments[0]));
  std::erase_if(stored.fields, [&](const Field& field) { return std::ranges::count(missing, field.id) > 0; });
  auto columns = std::make_shared<const Schema>(std::move(stored));
  ScanOptions scan{.projection = columns, .fragments = old, .max_batch_size = options.batch_size, .fresh = true};
  Progress rows(TRY(scan_fragments(dataset, std::move(scan))->execute({})), task, physical);
  FragmentLimits limits{.max_rows = options.target_rows_per_fragment,
                        .batch_rows = static_cast<uint32_t>(std::min<uint64_t>(options.max_rows_per_group, INT32_MAX))};
  if (options.max_bytes_per_file) limits.max_bytes = *options.max_bytes_per_file;
  auto fragments = TRY(write_fragments(*dataset.store(), dataset.base(), *columns, rows,
                                       TRY(dataset.manifest()->data_format.file_version()), limits));
  rows.say("file written");
  if (dataset.manifest()->has_stable_row_ids()) rows.say("rechunking stable row ids");
  for (const Fragment& fragment : fragments) written += *fragment.physical_rows;
  auto done = written == live ? carry_row_ids(dataset, task.fragments, fragments)
                              : fail(kInternal, fmt::format("{} rows became {} in compaction", live, written));
  if (done) {
    rows.say("completed");
    return fragments;
  }
  remove_files(*dataset.store(), dataset.base(), fragments);
  return std::unexpected(std::move(done).error());
}

// Assigns ids to the new fragments before the commit, because the rewritten indexes contain them. Returns the version
// that reserves them.
Result<Dataset> reserve_numbers(const Dataset& dataset, std::vector<op::Rewrite::Group>& groups) {
  uint32_t count = 0;
  for (auto& group : groups) count += static_cast<uint32_t>(group.new_fragments.size());
  if (count == 0) return dataset;
  Dataset reserved = TRY(commit(dataset, {dataset.version(), op::ReserveFragments{count}}));
  uint64_t next = uint64_t(reserved.manifest()->max_fragment_id) + 1 - count;
  for (auto& group : groups)
    for (Fragment& fragment : group.new_fragments) fragment.id = next++;
  return reserved;
}

// Leaves out old fragments that no longer exist, and groups without any other.
std::vector<op::Rewrite::Group> without_gone(const Dataset& dataset, std::vector<op::Rewrite::Group> groups) {
  for (auto& group : groups)
    std::erase_if(group.old_fragments, [&](const Fragment& old) { return !dataset.fragment(old.id); });
  std::erase_if(groups, [](auto& group) { return group.old_fragments.empty(); });
  return groups;
}

// Commits the new fragments with updated indexes. These contain all rows that were copied; rows that were deleted since
// are handled by the commit.
Result<Dataset> replace(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups, const Compaction& moved,
                        const CompactionOptions& options, NewFiles& files) {
  op::Rewrite change{.groups = groups};
  auto prepare = [&]() -> Result<> {
    // With stable row ids, indexes don't change.
    if (dataset.manifest()->has_stable_row_ids()) return {};
    if (!options.defer_index_remap) {
      const auto& remap = options.remap_indexes ? options.remap_indexes : remap_indexes;
      return remap(dataset, without_gone(dataset, groups), moved, change.rewritten_indices);
    }
    change.frag_reuse_index = TRY(defer_remapping(dataset, groups, moved));
    return {};
  };
  Result<> prepared = prepare();
  Result<Dataset> new_version =
      prepared ? files.keep_if_committed(commit(dataset, {dataset.version(), change}, {.moved_rows = &moved}))
               : std::unexpected(prepared.error());
  if (!new_version && !new_version.error().is(kUnknownOutcome)) {
    auto remove = [&](const Uuid& index) {
      (void)dataset.store()->remove_directory(index_folder(dataset, index).path);
    };
    for (auto& [old_id, new_id] : change.rewritten_indices)
      if (new_id != old_id) remove(new_id);
    if (change.frag_reuse_index) remove(change.frag_reuse_index->uuid);
  }
  return new_version;
}

// Whether a version has some of these new fragments. Their ids alone don't tell, since an overwrite begins again at 0.
bool has_any(const Dataset& dataset, const std::vector<Fragment>& fragments) {
  return std::ranges::any_of(fragments, [&](const Fragment& one) {
    auto there = dataset.fragment(one.id);
    return there && std::ranges::any_of(one.files, [&](const DataFile& file) {
             return std::ranges::count(there->record().files, file.path, &DataFile::path) > 0;
           });
  });
}

// Whether each index covers all remaining old fragments of a group, or none.
bool fits_indexes(const Dataset& dataset, const op::Rewrite::Group& group) {
  RoaringBitmap ids;
  for (const Fragment& old : group.old_fragments)
    if (dataset.fragment(old.id)) ids.insert(static_cast<uint32_t>(old.id));
  return !ids.empty() && std::ranges::all_of(*dataset.indices(), [&](const IndexMetadata& index) {
    if (!index.fragment_bitmap) return true;
    RoaringBitmap covered = ids;
    covered &= *index.fragment_bitmap;
    return covered.empty() || covered == ids;
  });
}

// Removes deleted values from indexes. kRetryableCommitConflict if others replaced all rows, and with them the indexes.
Result<Dataset> erase(Dataset dataset) {
  bool are_replaced = false;
  auto erased = write_to_newest(dataset, {}, [&](const Dataset& now) -> Result<Dataset> {
    // An index covers other fragments than the table has if some are gone. With stable row ids, without any rows, or
    // while remapping is deferred, that doesn't show.
    bool all = now.manifest()->has_stable_row_ids() || now.manifest()->fragments->empty() ||
               std::ranges::count(*now.indices(), kFragmentReuseIndex, &IndexMetadata::name) > 0;
    std::vector<std::string> outdated;
    for (const IndexMetadata& index : *now.indices())
      if (all || index.fragment_bitmap != fragment_ids(now)) outdated.push_back(index.name);
    auto made = optimize_indices(now, {.num_indices_to_merge = SIZE_MAX, .index_names = std::move(outdated)});
    are_replaced = !made && made.error().is(kCommitConflict);
    return made;
  });
  if (are_replaced) return std::unexpected(erased.error().as(kRetryableCommitConflict));
  return erased;
}

}  // namespace

Result<std::vector<CompactionTask>> plan_compaction(const Dataset& dataset, const CompactionOptions& options,
                                                    const RoaringBitmap& done, const RoaringBitmap& apart) {
  std::vector<FileFragment> fragments = dataset.fragments();
  // The order of rows after the compaction, by which indexes are updated.
  std::ranges::sort(fragments, {}, &FileFragment::id);
  auto judge_one = [&](size_t i) { return judge(dataset, fragments[i], options); };
  auto judge_recorded = [&](size_t i) -> std::optional<std::optional<Candidate>> {
    if (!fragments[i].recorded_rows()) return std::nullopt;  // must be counted in the files
    auto judged = judge_one(i);
    return judged ? std::make_optional(*std::move(judged)) : std::nullopt;
  };
  auto candidates = TRY(load_missing(fragments.size(), dataset.store()->traits().at_once, judge_recorded, judge_one));

  std::vector<std::vector<Candidate>> runs;
  bool open = false;
  for (auto& candidate : candidates) {
    if (!candidate || done.contains(static_cast<uint32_t>(candidate->fragment.id))) {
      open = false;
      continue;
    }
    const std::vector<IndexMetadata>& indexes = *dataset.indices();
    for (size_t i = 0; i < indexes.size(); ++i)
      if (indexes[i].fragment_bitmap && indexes[i].fragment_bitmap->contains(candidate->fragment.id))
        candidate->indexes.push_back(i);
    bool joins = !apart.contains(static_cast<uint32_t>(candidate->fragment.id));
    if (!open || !joins || runs.back()[0].indexes != candidate->indexes || runs.back()[0].missing != candidate->missing)
      runs.emplace_back();
    runs.back().push_back(*std::move(candidate));
    open = joins;
  }
  std::vector<CompactionTask> tasks;
  for (auto& run : runs)
    if (run.size() > 1 || run[0].alone) split(run, options.target_rows_per_fragment, tasks);
  return tasks;
}

namespace {

// Whether others have changed the files of a fragment.
bool is_changed(const Fragment& old, const Dataset& now) {
  auto same = now.fragment(old.id);
  return same && same->record().files != old.files;
}

// kRetryableCommitConflict if others changed some of the fragments. The next attempt is only for these: adds all others
// to `done`, and counts in `metrics` what was compacted. For `apart` see plan_compaction().
Result<Dataset> compact_fragments(const Dataset& dataset, const CompactionOptions& options, const RoaringBitmap& apart,
                                  RoaringBitmap& done, CompactionMetrics& metrics) {
  auto tasks = TRY(plan_compaction(dataset, options, done, apart));
  if (tasks.empty()) return dataset;
  if (!dataset.manifest()->has_stable_row_ids() && !options.defer_index_remap && !options.remap_indexes)
    for (const CompactionTask& task : tasks) TRY(check_can_remap(dataset, task.fragments[0]));

  std::vector<op::Rewrite::Group> groups(tasks.size());
  // Removes the new files if this fails: they may be as large as the table, and the disk may be full.
  NewFiles files(dataset.place());
  Compaction moved;
  auto drop = [&](const op::Rewrite::Group& group) {
    remove_files(*dataset.store(), dataset.base(), group.new_fragments);
    for (const Fragment& old : group.old_fragments) moved.kept.remove_fragment(static_cast<uint32_t>(old.id));
    std::erase_if(moved.written,
                  [&](auto& one) { return std::ranges::count(group.new_fragments, one.id, &Fragment::id); });
  };
  size_t at_once = std::max<uint64_t>(options.num_threads.value_or(kAtOnce), 1);
  const auto begun = std::chrono::steady_clock::now();
  TRY(load_all(tasks.size(), at_once, [&](size_t i) -> Result<size_t> {
    // In a long compaction, others may have changed these fragments by now: then a copy would be in vain.
    if (std::chrono::steady_clock::now() - begun > std::chrono::seconds(1)) {
      Dataset now = TRY(latest_unless_dropped(dataset));
      if (std::ranges::any_of(tasks[i].fragments, [&](auto& old) { return is_changed(old, now); })) return i;
    }
    groups[i].new_fragments = TRY(rewrite(dataset, tasks[i], options));
    files.add(groups[i].new_fragments);
    groups[i].old_fragments = tasks[i].fragments;
    return i;
  }));
  Dataset newest = TRY(latest_unless_dropped(dataset));
  newest = TRY(write_to_newest(newest, {}, [&](const Dataset& now) { return reserve_numbers(now, groups); }));
  moved = TRY(compaction_of(dataset, groups));

  // After a conflict, only the groups that others changed are lost. The new files of the rest are used again.
  auto committed = TRY(write_to_newest(newest, {}, [&](const Dataset& now) -> Result<std::optional<Dataset>> {
    // It was published already, but the response was lost.
    if (std::ranges::any_of(groups, [&](auto& group) { return has_any(now, group.new_fragments); }))
      return TRY(files.keep_if_committed(now));
    std::ranges::for_each(TRY(remove_conflicting(dataset, now, moved, groups)), drop);
    std::erase_if(groups, [&](auto& group) {
      bool falls = !fits_indexes(now, group);
      if (falls) drop(group);
      return falls;
    });
    if (groups.empty()) return std::nullopt;
    Dataset new_version = TRY(replace(now, groups, moved, options, files));
    // New fragments whose rows were all deleted meanwhile are not in the new version.
    for (auto& group : groups) {
      auto unused = std::ranges::stable_partition(
          group.new_fragments, [&](const Fragment& one) { return new_version.fragment(one.id).has_value(); });
      remove_files(*dataset.store(), dataset.base(), {unused.begin(), unused.end()});
      group.new_fragments.erase(unused.begin(), unused.end());
    }
    return new_version;
  }));
  done |= fragment_ids(dataset);
  for (const CompactionTask& task : tasks)
    for (const Fragment& old : task.fragments) done.remove(static_cast<uint32_t>(old.id));
  for (auto& [old_fragments, new_fragments] : groups) {
    for (const Fragment& made : new_fragments) done.insert(static_cast<uint32_t>(made.id));
    metrics.fragments_removed += old_fragments.size();
    metrics.fragments_added += new_fragments.size();
    metrics.files_removed += count_files(old_fragments);
    metrics.files_added += count_files(new_fragments);
  }
  if (committed && groups.size() == tasks.size()) return *std::move(committed);
  return fail(kRetryableCommitConflict, std::to_string(newest.version()),
              "Others changed fragments that were compacted. Please retry.");
}

Result<Compacted> compact_once(const Dataset& dataset, const CompactionOptions& given) {
  CompactionOptions options = given;
  options.target_rows_per_fragment = std::clamp<uint64_t>(given.target_rows_per_fragment, 1, UINT32_MAX);
  CompactionMetrics metrics;
  RoaringBitmap done;
  uint32_t attempts = 0;
  const auto begun = std::chrono::steady_clock::now();
  Dataset newest = dataset;
  if (erases(options)) {
    newest = TRY(latest_unless_dropped(dataset));
    newest = TRY(write_to_newest(newest, {}, mark_erasure));
  }
  newest = TRY(write_to_newest(newest, {}, [&](const Dataset& read) -> Result<Dataset> {
    // Others may be filling a column, batch by batch. So the files that they change are no longer joined with the rest,
    // and are left for the next time, unless they have values that are to be erased. But a first attempt may take long,
    // and a single new column changes all files.
    bool late = ++attempts > kPatientAttempts || (attempts > 2 && std::chrono::steady_clock::now() - begun > kPatience);
    RoaringBitmap apart;
    for (const Fragment& old : *dataset.manifest()->fragments)
      if (late && is_changed(old, read)) apart.insert(static_cast<uint32_t>(old.id));
    auto made = compact_fragments(read, options, apart, done, metrics);
    return !made && is_conflict(made.error()) && late && !erases(options) ? latest_unless_dropped(read) : made;
  }));
  if (erases(options)) newest = TRY(erase(std::move(newest)));
  return Compacted{std::move(newest), metrics};
}

}  // namespace

Result<Compacted> compact_files(const Dataset& dataset, const CompactionOptions& options) {
  // An erasure begins anew if others replace all rows meanwhile: the new ones may have deleted values, too.
  return retry_write({}, WriteOrder::None, [&] { return compact_once(dataset, options); });
}

}  // namespace tamber
