#include "tamber/write/index.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "platform/arrow/utf8.h"
#include "platform/base/log.h"
#include "platform/engine/project.h"
#include "platform/runtime/concurrent.h"
#include "platform/store/url.h"
#include "tamber-core/projection.h"
#include "tamber-io/dictionaries.h"
#include "tamber-table/reuse.h"
#include "tamber/commit/commit.h"
#include "tamber/commit/next_version.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/scan.h"
#include "tamber/read/scanner.h"
#include "tamber/read/take.h"
#include "tamber/write/fragments.h"

namespace tamber {
namespace {

// Random sample of a column's values that are not null, for training. All values if the table has no more rows than
// `count`, otherwise at least half of `count` if the table has as many.
Result<ArrayPtr> sample_column(const Dataset& dataset, const ColumnPath& column, uint64_t count) {
  Schema projection = TRY(dataset.schema()->project(std::span(&column, 1)));
  std::vector<std::pair<uint64_t, uint64_t>> fragments;  // the number of rows before each, and its id
  const std::vector<FileFragment> records = dataset.fragments();
  const auto deletions = TRY(FileFragment::deletions_of(records));
  uint64_t total = 0, live = 0;
  for (const FileFragment& fragment : records) {
    fragments.push_back({total, fragment.id()});
    total += TRY(fragment.physical_rows());
    live += TRY(fragment.count_rows());
  }
  count = std::min(count, live);
  // Null lists take no memory, so many rows can be read at once to find the few that have one.
  const bool lists = dataset.schema()->path_to(column).back()->type_id() == TypeId::List;
  const size_t at_once = std::max<uint64_t>(count, lists ? 65'536 : 1);

  // Stratified sampling: one random row of each of so many equal ranges.
  auto sample = [&](uint64_t stretches) -> Result<ArrayPtr> {
    std::vector<ArrayPtr> parts;
    for (uint64_t i = 0, at = 0; parts.empty() || i < stretches;) {
      std::vector<uint64_t> addresses;
      for (; i < stretches && addresses.size() < at_once; ++i) {
        auto begin = static_cast<uint64_t>(static_cast<double>(total) / stretches * i);
        uint64_t end =
            i + 1 == stretches ? total : static_cast<uint64_t>(static_cast<double>(total) / stretches * (i + 1));
        uint64_t row = begin + random_below(end - begin);
        while (at + 1 < fragments.size() && fragments[at + 1].first <= row) ++at;
        uint64_t offset = row - fragments[at].first;
        // Skip deleted rows before reading: where few others are left, most reads would find nothing.
        if (deletions[at] && deletions[at]->contains(static_cast<uint32_t>(offset))) continue;
        addresses.push_back(row_address(fragments[at].second, offset));
      }
      RecordBatch rows = TRY(take_rows(dataset, addresses, projection));
      ArrayPtr values = rows.columns[0];
      for (size_t step = 1; step < column.size(); ++step) values = values->children[0];
      parts.push_back(TRY(filter(*values, is_not_null({values}).array->bits)));
    }
    return concat(parts);
  };
  // More ranges than `count`, since some rows are deleted or null.
  double needed = count < live ? static_cast<double>(count) * total / live : total;
  while (true) {
    uint64_t stretches = needed < total ? static_cast<uint64_t>(needed) : total;
    ArrayPtr values = TRY(sample(stretches));
    if (values->length >= count / 2 || stretches == total) {
      log(LogLevel::Info, log_target::kVectorSample, "Sample training data: retrieved {} rows {}", values->length,
          stretches == total ? "scanning full datasets" : "by sampling");
      return values;
    }
    needed = static_cast<double>(stretches) * count / std::max<size_t>(values->length, 1);
  }
}

// The rows of some fragments, which may be in no version yet, as an index build reads them.
Result<IndexedRows> rows_to_index(const Dataset& dataset, int32_t field, std::vector<Fragment> fragments) {
  ColumnPath column;
  for (const Field* step : dataset.schema()->path_to(field)) column.push_back(step->name);
  if (column.empty()) return fail(kIndexError, fmt::format("Append index: column {} does not exist", field));
  uint64_t count = 0;
  for (const Fragment& fragment : fragments) count += TRY(FileFragment(dataset, fragment).count_rows());
  ScanOptions options{
      .projection = std::make_shared<const Schema>(TRY(dataset.schema()->project(std::span(&column, 1)))),
      .fragments = std::make_shared<const std::vector<Fragment>>(std::move(fragments)),
      .with_row_id = true};
  // Many batches wait at the same time, and those of texts would take hundreds of MB.
  TypePtr type = dataset.schema()->path_to(field).back()->type();
  // In a bucket many are read at the same time, and each would fetch a dictionary again.
  if (has_dictionaries(*options.projection) ? !dataset.store()->traits().remote : !byte_width(*type))
    options.max_batch_size = 8192;
  PlanNodePtr rows = scan_fragments(dataset, std::move(options));
  if (column.size() > 1) {
    std::vector<NamedExpression> columns;
    columns.push_back({TRY(bind_expression(column_path(column), *rows->schema())), column.back()});
    columns.push_back(
        {TRY(bind_expression(platform::column(std::string(kRowId)), *rows->schema())), std::string(kRowId)});
    rows = project(std::move(rows), std::move(columns));
  }
  return IndexedRows{count, std::move(rows), [=](uint64_t count) { return sample_column(dataset, column, count); }};
}

// Logs the progress of an index build at every million rows.
class ProgressNode final : public MapNode {
 public:
  ProgressNode(PlanNodePtr rows, std::string column, uint64_t total)
      : MapNode(std::move(rows)), column_(std::move(column)), total_(total) {}
  std::string describe() const override { return "TrainingProgress: " + column_; }
  const ArrowSchemaPtr& schema() const override { return input_->schema(); }

 protected:
  Result<Map> start(const TaskContext&) const override {
    std::string job = make_uuid_text();
    auto report = [job, total = total_](uint64_t rows) {
      log(LogLevel::Info, log_target::kScalarIndex, "Training index (job_id={}): {}/{}", job, rows, total);
    };
    log(LogLevel::Info, log_target::kScalarIndex, "Starting index training job with id {} on column {}", job, column_);
    report(0);
    return [report, seen = std::make_shared<std::atomic<uint64_t>>(0)](RecordBatch batch) -> Result<RecordBatch> {
      constexpr uint64_t kStep = 1'000'000;
      uint64_t before = seen->fetch_add(batch.num_rows), now = before + batch.num_rows;
      if (now / kStep > before / kStep) report(now);
      return batch;
    };
  }

 private:
  std::string column_;
  uint64_t total_;
};

IndexDetails details_of(const IndexKind& kind) { return {fmt::format("/tamber.table.{}IndexDetails", kind.name), ""}; }

// The metadata of a new index over all rows.
IndexMetadata record_of(const Dataset& dataset, const IndexKind& kind, std::string name, std::vector<int32_t> fields) {
  return {.uuid = make_uuid(),
          .fields = std::move(fields),
          .name = std::move(name),
          .dataset_version = dataset.version(),
          .fragment_bitmap = fragment_ids(dataset),
          .details = details_of(kind),
          .index_version = kind.version};
}

// Whether the store failed, not the content of the files: then another attempt may succeed.
bool may_pass(const Error& error) {
  ErrorDomain domain = error.kind().domain;
  return domain == ErrorDomain::Store || domain == ErrorDomain::System;
}

void warn_of_building(std::string_view name, const Error& error) {
  log_warning(log_target::kIndex, "Building the index {} anew, since it can't be read: {}", name, error.display());
}

// Runs an index build within its memory budget. If it fails, deletes the index folder.
Result<> write_index(const IndexFolder& into, const std::function<Result<>(const TaskContext&)>& write) {
  TaskContext context{.memory = index_build_memory()};
  context.spill_directory = spill_directory(*into.store, into.path);
  if (!context.spill_directory.empty()) TRY(into.store->client().make_directory(into.path));
  auto written = write(context);
  if (!written) (void)into.store->remove_directory(into.path);  // else it stays until the next clean-up
  return written;
}

// Merges `parts` of an index with the rows of `added`, fragments that they don't cover yet (null if rows only moved).
// Builds the index from scratch over `all` its fragments if its kind can't be merged, if it is to be trained again, or
// if the parts are damaged.
Result<> rewrite_index(const Dataset& dataset, const IndexKind& kind, const IndexMetadata& record,
                       std::span<const IndexPart> parts, const std::vector<Fragment>* added,
                       const std::vector<Fragment>& all, bool train = false) {
  IndexFolder folder = index_folder(dataset, record.uuid);
  return write_index(folder, [&](const TaskContext& context) -> Result<> {
    if (!train) {
      std::optional<IndexedRows> rows;
      if (added) rows = TRY(rows_to_index(dataset, record.fields[0], *added));
      auto rewritten = kind.rewrite(parts, rows ? &*rows : nullptr, folder, context);
      if (!rewritten) warn_of_building(record.name, rewritten.error());
      if (rewritten && *rewritten) return {};
    }
    IndexedRows rows = TRY(rows_to_index(dataset, record.fields[0], all));
    return kind.build(rows, parts[0].index->info.params, folder, context);
  });
}

// Builds an index over all its fragments to replace `damaged`, which can't be opened. kIndexError if its parameters
// were only in the damaged files.
Result<> replace_damaged(const Dataset& dataset, const IndexKind& kind, const IndexMetadata& damaged,
                         const IndexMetadata& record, const std::vector<Fragment>& all, const Error& reason) {
  if (reason.is(kStoreBusy) || reason.kind().domain == ErrorDomain::System) return std::unexpected(reason);
  auto params = kind.params ? kind.params(index_folder(dataset, damaged.uuid)) : std::unexpected(reason);
  if (!params) return std::unexpected(reason.as(kIndexError));
  warn_of_building(record.name, reason);
  IndexFolder folder = index_folder(dataset, record.uuid);
  return write_index(folder, [&](const TaskContext& context) -> Result<> {
    IndexedRows rows = TRY(rows_to_index(dataset, record.fields[0], all));
    return kind.build(rows, *params, folder, context);
  });
}

// Whether an index can be remapped when rows move. One with a newer layout is left without these rows.
Result<bool> can_remap(const Dataset& dataset, const IndexMetadata& index) {
  if (index.name == kFragmentReuseIndex || has_newer_layout(dataset, index)) return false;
  if (kind_of(dataset, index)) return true;
  if (!index.details) return false;  // an old record, whose files are gone
  return fail(kIndexError, fmt::format("Index type {} is not supported: index '{}' can't follow its rows",
                                       index.details->type_url, index.name));
}

// The rows that an index covers after a compaction replaced some of its fragments.
RowSet live_after(RowIdTreeMap live, RoaringBitmap before, RoaringBitmap after) {
  RoaringBitmap unchanged = before;
  unchanged &= after;
  before -= unchanged;
  after -= unchanged;
  for (uint32_t fragment : before.to_vector()) live.remove_fragment(fragment);
  for (uint32_t fragment : after.to_vector()) live.insert_fragment(fragment);
  return std::make_shared<const RowIdTreeMap>(std::move(live));
}

std::vector<Fragment> select(const std::vector<Fragment>& fragments, const RoaringBitmap& ids) {
  std::vector<Fragment> selected;
  for (const Fragment& fragment : fragments)
    if (ids.contains(static_cast<uint32_t>(fragment.id))) selected.push_back(fragment);
  return selected;
}

// An index to remap, since some of its fragments are replaced.
struct IndexToRemap {
  const IndexMetadata& record;
  RoaringBitmap before, after;  // its fragments
  Uuid new_id;
};

Result<> remap(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups, const RowMoves& moves,
               const IndexToRemap& index) {
  const IndexKind& kind = *kind_of(dataset, index.record);
  std::vector<Fragment> fragments = select(*dataset.manifest()->fragments, index.after);
  for (auto& group : groups) std::ranges::copy(select(group.new_fragments, index.after), std::back_inserter(fragments));
  IndexMetadata renewed = index.record;
  renewed.uuid = index.new_id;
  auto part = open_part(dataset, index.record, index.before);
  if (!part) return replace_damaged(dataset, kind, index.record, renewed, fragments, part.error());
  RowSet live = live_after(*part->moves->live(), index.before, index.after);
  part->moves = std::make_shared<const RowMoves>(part->moves->then(moves).then(RowMoves({}, std::move(live))));
  return rewrite_index(dataset, kind, renewed, {&*part, 1}, nullptr, fragments);
}

// Optimizes one index. Adds the records of its new part, and of the earlier parts that stay, to `change`.
Result<> optimize_index(const Dataset& dataset, const std::string& name, const OptimizeOptions& options,
                        op::CreateIndex& change) {
  std::vector<IndexMetadata> records;
  for (const IndexMetadata& record : *dataset.indices())
    if (record.name == name && kind_of(dataset, record)) records.push_back(record);
  if (records.empty()) return {};
  auto opened = open_index(dataset, name);
  if (!opened) {
    const IndexKind& kind = *kind_of(dataset, records.back());
    IndexMetadata record = record_of(dataset, kind, name, records.back().fields);
    auto replaced =
        replace_damaged(dataset, kind, records.back(), record, *dataset.manifest()->fragments, opened.error());
    if (!replaced && may_pass(replaced.error())) return replaced;
    if (!replaced) {
      log_warning(log_target::kIndex, "Leaving the index {} as it is: {}", name, replaced.error().display());
      return {};
    }
    change.removed_indices.insert(change.removed_indices.end(), records.begin(), records.end());
    change.new_indices.push_back(std::move(record));
    return {};
  }
  TableIndex& index = *opened;

  // Only vector indexes have several parts. Look-ups in the others would get slower with each part.
  bool vectors = std::holds_alternative<VectorParams>(index.parts[0].index->info.params);
  bool train = options.retrain && vectors;
  size_t merged = vectors && !train ? std::min(options.num_indices_to_merge, records.size()) : records.size();
  auto first = records.end() - static_cast<ptrdiff_t>(merged);
  std::vector<IndexPart> parts(index.parts.end() - static_cast<ptrdiff_t>(merged), index.parts.end());
  RoaringBitmap added = fragment_ids(dataset);
  added -= index.fragments;
  RoaringBitmap covered = added;
  for (const IndexPart& part : parts)
    for (auto& [fragment, rows] : part.moves->live()->fragments()) covered.insert(fragment);
  if (parts.empty() && added.empty()) return {};
  // With stable row ids, index files name rows by id, not by address.
  if (dataset.manifest()->has_stable_row_ids())
    for (IndexPart& part : parts)
      part.moves = std::make_shared<const RowMoves>(std::vector<Compaction>(), part.moves->before(nullptr));
  // The new part takes the trained model (centroids, codebook) of the first part, even if that one isn't merged.
  if (first != records.begin())
    parts.insert(parts.begin(),
                 {index.parts[0].index,
                  std::make_shared<const RowMoves>(std::vector<Compaction>(), std::make_shared<RowIdTreeMap>())});

  IndexMetadata record = records.back();
  record.uuid = make_uuid();
  record.dataset_version = dataset.version();
  record.index_version = index.kind->version;
  if (!record.details) record.details = details_of(*index.kind);
  const std::vector<Fragment>& fragments = *dataset.manifest()->fragments;
  std::vector<Fragment> new_fragments = select(fragments, added);
  TRY(rewrite_index(dataset, *index.kind, record, parts, &new_fragments, select(fragments, covered), train));
  record.fragment_bitmap = std::move(covered);
  change.removed_indices.insert(change.removed_indices.end(), first, records.end());
  // A commit replaces all records of a name, so those that stay are listed again.
  change.new_indices.insert(change.new_indices.end(), records.begin(), first);
  change.new_indices.push_back(std::move(record));
  return {};
}

// Deletes the files of new indexes whose commit failed.
void remove_new(const Dataset& dataset, const op::CreateIndex& change) {
  for (const IndexMetadata& record : change.new_indices)
    if (!std::ranges::count(*dataset.indices(), record.uuid, &IndexMetadata::uuid))
      (void)dataset.store()->remove_directory(index_folder(dataset, record.uuid).path);
}

Result<Dataset> commit_indexes(const Dataset& dataset, op::CreateIndex change) {
  auto made = commit(dataset, {dataset.version(), change});
  if (!made && !made.error().is(kUnknownOutcome)) remove_new(dataset, change);
  return made;
}

}  // namespace

Result<decltype(VectorParams::precomputed_partitions)> read_partitions(const std::string& uri,
                                                                       const OpenOptions& options) {
  log(LogLevel::Info, log_target::kIvf, "Loading precomputed partitions from file: {}", without_secrets(uri));
  Dataset table = TRY(Dataset::open(uri, options));
  auto partitions = std::make_shared<std::unordered_map<uint64_t, uint32_t>>();
  partitions->reserve(TRY(table.count_rows()));
  for (auto [name, type] : {std::pair("row_id", TypeId::UInt64), {"partition", TypeId::UInt32}}) {
    const Field* column = table.schema()->field(name);
    if (!column || column->type_id() != type)
      return fail(kInvalidInput, fmt::format("malformed partition file: missing {} column", name));
  }
  auto rows = TRY(Scanner{.dataset = table, .columns = {{"row_id", "partition"}}}.stream());
  while (auto batch = TRY(rows->next()))
    for (size_t i = 0; i < batch->num_rows; ++i)
      (*partitions)[batch->column<uint64_t>(0)[i]] = batch->column<uint32_t>(1)[i];
  return partitions;
}

Result<Dataset> create_index(const Dataset& dataset, const IndexRequest& request) {
  const Field* field = dataset.schema()->field(request.column);
  if (!field) return fail(kIndexError, fmt::format("CreateIndex: column '{}' does not exist", request.column));
  if (dataset.schema()->path_to(field->id)[0]->storage_class != StorageClass::Default)
    return fail(kNotSupported,
                fmt::format("Column \"{}\" is not a default storage column and cannot yet be indexed", request.column));
  std::string name = request.name.value_or(request.column + "_idx");
  if (name == kFragmentReuseIndex) return fail(kIndexError, fmt::format("The index name '{}' is reserved", name));
  if (!is_utf8(name)) return fail(kIndexError, "The name of an index must be UTF-8");
  auto has_rows = [&](const IndexMetadata& index) {
    return !index.fragment_bitmap || index.fragment_bitmap->intersects(fragment_ids(dataset));
  };
  // An upsert of some columns can take all fragments from an index's record. Then only the files tell that it had rows.
  auto has_lost_rows = [&](const IndexMetadata& index) {
    if (has_rows(index)) return false;
    if (!index.fragment_bitmap->empty()) return true;
    auto opened = open_index(dataset, index.name);
    if (!opened || opened->kind->name != request.kind) return false;
    auto fragments = opened->parts[0].index->fragments();
    return fragments && !fragments->empty();
  };
  for (const IndexMetadata& other : *dataset.indices()) {
    if (other.name != name) continue;
    if (other.fields != std::vector{field->id})
      return fail(kIndexError, fmt::format("Index name '{} already exists with different fields, please specify a "
                                           "different name",
                                           name));
    // A text index whose rows are gone stays for searches, but doesn't keep its name from a new one.
    if (!request.replace && !has_lost_rows(other))
      return fail(kIndexError, fmt::format("Index name '{} already exists, please specify a different name or use "
                                           "replace=True",
                                           name));
  }
  auto kinds = index_kinds();
  auto kind = std::ranges::find(kinds, request.kind, &IndexKind::name);
  if (kind == kinds.end() || !kind->build)
    return fail(kIndexError, fmt::format("Index type {} is not supported", request.kind));

  IndexedRows rows = TRY(rows_to_index(dataset, field->id, *dataset.manifest()->fragments));
  if (kind->ranks != IndexKind::Ranks::Vectors)
    rows.rows = std::make_shared<const ProgressNode>(std::move(rows.rows), request.column, rows.num_rows);
  IndexMetadata record = record_of(dataset, *kind, std::move(name), {field->id});
  IndexFolder folder = index_folder(dataset, record.uuid);
  TRY(write_index(folder, [&](auto& context) { return kind->build(rows, request.params, folder, context); }));
  op::CreateIndex change{{std::move(record)}};
  // Text searches use the first index of a column. One that has lost all rows was only kept until there is another.
  if (kind->ranks == IndexKind::Ranks::Texts)
    for (const IndexMetadata& other : *dataset.indices())
      if (kind_of(dataset, other) == &*kind && other.fields == std::vector{field->id} && !has_rows(other) &&
          !(other.fragment_bitmap->empty() && dataset.manifest()->fragments->empty()))
        change.removed_indices.push_back(other);
  return commit_indexes(dataset, std::move(change));
}

Result<Dataset> drop_index(const Dataset& dataset, std::string_view name) {
  std::vector<IndexMetadata> removed;
  for (const IndexMetadata& index : *dataset.indices())
    if (index.name == name) removed.push_back(index);
  if (removed.empty()) return fail(kIndexNotFound, fmt::format("name={}", name));
  return commit(dataset, {dataset.version(), op::CreateIndex{{}, std::move(removed)}});
}

Result<> check_can_remap(const Dataset& dataset, const Fragment& fragment) {
  for (const IndexMetadata& index : *dataset.indices())
    if (index.fragment_bitmap && index.fragment_bitmap->contains(static_cast<uint32_t>(fragment.id)))
      TRY(can_remap(dataset, index));
  return {};
}

Result<Compaction> compaction_of(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups) {
  Compaction compaction;
  for (auto& group : groups) {
    for (const Fragment& old : group.old_fragments) {
      FileFragment fragment(dataset, old);
      RoaringBitmap kept;
      kept.insert_range(0, TRY(fragment.physical_rows()));
      if (auto deleted = TRY(fragment.deletions())) kept -= deleted->rows();
      compaction.kept.insert(static_cast<uint32_t>(old.id), {std::move(kept), false});
    }
    for (const Fragment& made : group.new_fragments)
      compaction.written.push_back({static_cast<uint32_t>(made.id), static_cast<uint32_t>(*made.physical_rows)});
  }
  return compaction;
}

Result<> remap_indexes(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups,
                       const Compaction& compaction, std::vector<op::Rewrite::Index>& rewritten) {
  std::vector<IndexToRemap> indexes;
  for (const IndexMetadata& record : *dataset.indices()) {
    if (!record.fragment_bitmap || record.name == kFragmentReuseIndex) continue;
    RoaringBitmap before = fragment_ids(dataset);
    before &= *record.fragment_bitmap;
    RoaringBitmap after = TRY(remap_fragments(before, groups));
    if (after == before || !TRY(can_remap(dataset, record))) continue;
    // Without any row left there is nothing to remap.
    Uuid new_id = after.empty() ? record.uuid : make_uuid();
    rewritten.push_back({record.uuid, new_id});
    if (!after.empty()) indexes.push_back({record, std::move(before), std::move(after), new_id});
  }
  if (indexes.empty()) return {};
  RowMoves moves({compaction}, nullptr);
  // Several at once, since they mostly wait for fsync.
  auto remapped = TRY(load_all(indexes.size(), 4, [&](size_t i) -> Result<bool> {
    auto result = remap(dataset, groups, moves, indexes[i]);
    if (!result && may_pass(result.error())) return std::unexpected(std::move(result).error());
    if (!result)
      log_warning(log_target::kIndex, "Leaving the index {} without the rows that were compacted: {}",
                  indexes[i].record.name, result.error().display());
    return result.has_value();
  }));
  for (size_t i = 0; i < indexes.size(); ++i)
    if (!remapped[i]) std::erase_if(rewritten, [&](auto& one) { return one.new_id == indexes[i].new_id; });
  return {};
}

Result<IndexMetadata> defer_remapping(const Dataset& dataset, const std::vector<op::Rewrite::Group>& groups,
                                      const Compaction& compaction) {
  auto before = std::ranges::find(*dataset.indices(), kFragmentReuseIndex, &IndexMetadata::name);
  bool first = before == dataset.indices()->end();
  PendingCompactions pending;
  if (!first) pending = TRY(read_pending(*dataset.store(), dataset.base(), *before));
  auto& version = *pending.add_versions();
  version.set_dataset_version(dataset.version());
  RoaringBitmap written;
  for (auto& group : groups) {
    RowIdTreeMap kept;
    for (const Fragment& old : group.old_fragments)
      if (auto id = static_cast<uint32_t>(old.id); const FragmentRows* rows = compaction.kept.find(id))
        kept.insert(id, *rows);
    *version.add_groups() = pending_group(kept, group.old_fragments, group.new_fragments);
    for (const Fragment& made : group.new_fragments) written.insert(static_cast<uint32_t>(made.id));
  }
  return write_pending(*dataset.store(), dataset.base(), pending, std::move(written), dataset.version(),
                       first ? nullptr : &*before);
}

Result<Dataset> optimize_indices(const Dataset& dataset, const OptimizeOptions& options) {
  std::vector<std::string> names;
  for (const IndexMetadata& record : *dataset.indices())
    if (record.name != kFragmentReuseIndex && !std::ranges::count(names, record.name) &&
        (!options.index_names || std::ranges::count(*options.index_names, record.name)))
      names.push_back(record.name);
  op::CreateIndex change;
  for (const std::string& name : names)
    if (auto done = optimize_index(dataset, name, options, change); !done) {
      remove_new(dataset, change);
      return std::unexpected(std::move(done).error());
    }
  if (change.new_indices.empty()) return dataset;
  return commit_indexes(dataset, std::move(change));
}

}  // namespace tamber
