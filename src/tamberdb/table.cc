#include "tamberdb/table.h"

#include <fmt/ranges.h>

#include "platform/arrow/check.h"
#include "platform/base/log.h"
#include "platform/runtime/stop.h"
#include "tamber/commit/commit.h"
#include "tamber/read/blobs.h"
#include "tamber/write/delete.h"
#include "tamber/write/update.h"
#include "tamberdb/callbacks.h"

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

// Converts the errors of a running search to those of the public API.
class ReportingStream final : public BatchStream {
 public:
  // `outdated`: set to the version that is searched if others have cleaned it up.
  ReportingStream(BatchStreamPtr stream, Dataset dataset, std::shared_ptr<std::atomic<uint64_t>> outdated)
      : stream_(std::move(stream)), dataset_(std::move(dataset)), outdated_(std::move(outdated)) {}
  const ArrowSchemaPtr& schema() const override { return stream_->schema(); }
  Result<std::optional<RecordBatch>> next() override {
    auto batch = catching([&] { return stream_->next(); });
    if (batch) return batch;
    forget_if_damaged(dataset_, batch.error());
    if (was_cleaned_up(dataset_, batch.error())) *outdated_ = dataset_.version();
    return std::unexpected(reading_error(batch.error()));
  }

 private:
  BatchStreamPtr stream_;
  const Dataset dataset_;
  const std::shared_ptr<std::atomic<uint64_t>> outdated_;
};

}  // namespace

Result<Dataset> Table::current(bool* is_newest) {
  std::unique_lock lock(mutex_);
  Dataset dataset = dataset_;
  auto now = std::chrono::steady_clock::now();
  if (pinned_ || !check_interval_ || now - loaded_ < *check_interval_) return dataset;
  lock.unlock();
  Dataset latest = TRY(reported([&] { return dataset.latest(); }));
  install(latest, dataset);
  lock.lock();
  // The interval starts only when there was a new version. Until then each read checks, so that the next one is seen at
  // once.
  if (latest.manifest() != dataset.manifest()) loaded_ = std::max(loaded_, now);
  // Another thread may have checked out an old version meanwhile.
  if (is_newest) *is_newest = dataset_.manifest() == latest.manifest();
  return dataset_;
}

void Table::install(Dataset dataset, const Dataset& before) {
  std::unique_lock lock(mutex_);
  if (pinned_) return;
  // Another thread may have installed a newer version meanwhile. If not, take `dataset` even if its version is lower:
  // it belongs to a new table, created after this one was dropped.
  if (dataset_.manifest() != before.manifest() && dataset.version() <= dataset_.version()) return;
  const Dataset old = std::exchange(dataset_, dataset);
  lock.unlock();
  // Its reads may have loaded index files again after another handle had found this version.
  if (old.manifest() != dataset.manifest()) forget_replaced(old, dataset);
}

void Table::forget_if_left(const Dataset& read) {
  std::unique_lock lock(mutex_);
  if (pinned_ || dataset_.manifest() == read.manifest()) return;  // a checkout replaces nothing
  const Dataset now = dataset_;
  lock.unlock();
  forget_replaced(read, now);
}

void Table::pin(Dataset dataset, bool pinned) {
  std::lock_guard lock(mutex_);
  dataset_ = std::move(dataset);
  pinned_ = pinned;
  loaded_ = std::chrono::steady_clock::now();
}

Result<Dataset> Table::writable(bool* is_newest) {
  {
    std::lock_guard lock(mutex_);
    if (pinned_) return fail(kInvalidInput, "table cannot be modified when a specific version is checked out");
  }
  return current(is_newest);
}

// Writes may take long, so waiting for one can be cancelled.
Result<std::unique_lock<Table::WriterMutex>> Table::lock_writes() {
  if (writer_.is_mine())
    return fail(kInvalidInput, "a function or stream that a write calls can't write through the same Table");
  std::unique_lock lock(writer_, std::defer_lock);
  while (!lock.try_lock_for(std::chrono::milliseconds(50))) TRY(Stop::current().check());
  return lock;
}

template <class Write>
Result<uint64_t> Table::write(Write&& write, const RetryLimits& limits) {
  return reported([&]() -> Result<uint64_t> {
    auto lock = TRY(lock_writes());
    bool is_newest = false;
    const Dataset before = TRY(writable(&is_newest));
    // Reads may see an old version, but no write begins on one: others may have changed columns since.
    Dataset newest = is_newest ? before : TRY(latest_unless_dropped(before));
    Result<Dataset> written = write_to_newest(newest, limits, write);
    if (written) {
      uint64_t version = written->version();
      install(*std::move(written), before);
      return version;
    }
    // After a conflict, reads see what the others changed.
    const Error& error = written.error();
    if (is_conflict(error) || error.is(kTooMuchWriteContention)) install(TRY(latest_unless_dropped(newest)), before);
    return std::unexpected(error);
  });
}

Result<> Table::optimize_indices(const OptimizeOptions& options) {
  std::string names = options.index_names ? fmt::format("Some({})", *options.index_names) : "None";
  log(LogLevel::Info, log_target::kTable,
      "TamberDB: optimizing indices: OptimizeOptions {{ num_indices_to_merge: {}, index_names: {}, retrain: {} }}",
      options.num_indices_to_merge, names, options.retrain);
  TRY(write([&](const Dataset& dataset) { return tamber::optimize_indices(dataset, options); }));
  return {};
}

Result<OptimizeOutcome> Table::optimize() {
  OptimizeOutcome outcome;
  outcome.compaction = TRY(compact_files({}));
  outcome.prune = TRY(clean_up({.error_if_tagged_old_versions = false}));
  TRY(optimize_indices({}));
  return outcome;
}

Result<RemovalStats> Table::clean_up(const CleanupOptions& options) {
  return reported([&]() -> Result<RemovalStats> {
    auto lock = TRY(lock_writes());
    const Dataset before = TRY(writable());
    Dataset newest = TRY(latest_unless_dropped(before));
    install(newest, before);  // the version that reads see may go
    return cleanup_old_versions(newest, options);
  });
}

Result<> Table::checkout(uint64_t version) {
  return reported([&]() -> Result<> {
    pin(TRY(TRY(current()).checkout(version)), true);
    return {};
  });
}

Result<> Table::checkout(const std::string& tag) { return checkout(TRY(TRY(tags()).version(tag))); }

Result<> Table::checkout_latest() {
  return reported([&]() -> Result<> {
    Dataset before = TRY(current());
    Dataset latest = TRY(before.latest());
    {
      std::lock_guard lock(mutex_);
      pinned_ = false;
    }
    install(std::move(latest), before);
    return {};
  });
}

Result<> Table::restore() {
  return reported([&]() -> Result<> {
    auto writer = TRY(lock_writes());
    Dataset old = TRY(current());
    {
      std::lock_guard lock(mutex_);
      if (!pinned_) return fail(kInvalidInput, "you must run checkout before running restore");
    }
    Dataset newest = TRY(latest_unless_dropped(old));
    pin(TRY(commit(newest, {newest.version(), op::Restore{old.version()}})), false);
    return {};
  });
}

Result<std::vector<VersionInfo>> Table::versions() {
  return reported([&]() -> Result<std::vector<VersionInfo>> { return TRY(current()).versions(); });
}

Result<TableTags> Table::tags() { return TableTags(TRY(current())); }

Result<uint64_t> Table::version() { return TRY(current()).version(); }

Result<ArrowSchemaPtr> Table::schema() { return TRY(current()).schema()->to_arrow(); }

Result<TableDefinition> Table::table_definition() {
  auto schema = TRY(this->schema());
  auto columns = TRY(column_definitions(*schema));
  return TableDefinition{std::move(schema), std::move(columns)};
}

Result<TableStatistics> Table::statistics() {
  return reported([&] { return read(table_statistics); });
}

Result<BatchStreamPtr> Table::start(const Dataset& dataset, const SearchRequest& request) const {
  return start_search(dataset, TRY(embed_query(*dataset.schema(), request, *functions_)));
}

Result<BatchStreamPtr> Table::search(const SearchRequest& request) {
  auto begin = [&](const Dataset& dataset) -> Result<BatchStreamPtr> {
    return std::make_unique<ReportingStream>(TRY(start(dataset, request)), dataset, outdated_);
  };
  return reported([&]() -> Result<BatchStreamPtr> {
    if (uint64_t outdated = outdated_->exchange(0)) {
      Dataset dataset = TRY(current());
      if (dataset.version() == outdated) install(TRY(latest_unless_dropped(dataset)), dataset);
    }
    return read(begin);
  });
}

Result<SearchResult> Table::find(const SearchRequest& request, uint64_t max_bytes) {
  bool running = false;
  auto search = [&](const Dataset& dataset) -> Result<SearchResult> {
    running = false;
    auto stream = TRY(start(dataset, request));
    running = true;
    SearchResult result{stream->schema(), {}};
    uint64_t bytes = 0;
    while (auto batch = TRY(stream->next())) {
      bytes += least_size(*batch);
      if (bytes > max_bytes) return fail(kResultTooLarge, fmt::format("a result of more than {} bytes", max_bytes));
      result.batches.push_back(*std::move(batch));
    }
    return result;
  };
  auto found = catching([&] { return read(search); });
  if (!found) return std::unexpected(running ? reading_error(found.error()) : database_error(found.error()));
  return found;
}

Result<std::string> Table::explain_plan(const SearchRequest& request) {
  auto explain = [&](const Dataset& dataset) -> Result<std::string> {
    return db::explain_plan(dataset, TRY(embed_query(*dataset.schema(), request, *functions_)));
  };
  return reported([&] { return read(explain); });
}

Result<std::string> Table::analyze_plan(const SearchRequest& request) {
  auto analyze = [&](const Dataset& dataset) -> Result<std::string> {
    return db::analyze_plan(dataset, TRY(embed_query(*dataset.schema(), request, *functions_)));
  };
  return reported([&] { return read(analyze); });
}

Result<uint64_t> Table::count_rows(const std::optional<std::string>& filter) {
  auto count = [&](const Dataset& dataset) -> Result<uint64_t> {
    Scanner scanner{TRY(describe_blobs(dataset))};
    if (filter) scanner.filter = *filter;
    return scanner.count();
  };
  return reported([&] { return read(count); });
}

Result<WriteResult> Table::add(Rows rows, WriteMode mode, OnProgress progress) {
  std::optional<Insert> insert;
  WriteResult result;
  result.version = TRY(write([&](const Dataset& dataset) -> Result<Dataset> {
    if (!insert) {
      auto embeddings = TRY(embeddings_of(*dataset.schema()));
      // An embedding whose source column was dropped is an ordinary column, also if it has got the source's name.
      std::erase_if(embeddings, [&](const Embedding& one) {
        return !dataset.schema()->field(one.source) || one.source == one.column();
      });
      Rows sound = TRY(guarded(std::move(rows)));
      // An empty list from JSON names no columns. Without those of the table, no search or add would work any more.
      if (mode == WriteMode::Overwrite && sound.schema()->fields.empty() && sound.in_memory() &&
          std::ranges::all_of(*sound.in_memory(), [](const RecordBatch& batch) { return batch.num_rows == 0; })) {
        sound = Rows(dataset.schema()->to_arrow());
        embeddings.clear();
      }
      insert.emplace(TRY(with_embeddings(std::move(sound), embeddings, *functions_,
                                         mode == WriteMode::Append ? dataset.schema().get() : nullptr)),
                     InsertOptions{.mode = mode, .progress = guarded(std::move(progress))});
    }
    return insert->into(dataset);
  }));
  result.inserted_rows = insert->num_rows();
  return result;
}

Result<WriteResult> Table::delete_rows(const std::string& condition) {
  WriteResult result;
  result.version = TRY(write([&](const Dataset& dataset) -> Result<Dataset> {
    return tamber::delete_rows(dataset, condition, &result.deleted_rows);
  }));
  return result;
}

Result<WriteResult> Table::update(const std::optional<std::string>& condition,
                                  const std::vector<std::pair<std::string, std::string>>& values) {
  if (values.empty()) return fail(kInvalidInput, "at least one column must be specified in an update operation");
  std::vector<std::string> columns;
  for (const auto& [name, value] : values) columns.push_back(name);
  WriteResult result;
  result.version = TRY(write([&](const Dataset& dataset) -> Result<Dataset> {
    auto stale = stale_embeddings(*dataset.schema(), columns, *functions_);
    auto updated = TRY(update_rows(dataset, condition, values, [&](BatchStreamPtr rows) {
      return recompute_embeddings(std::move(rows), stale, *functions_);
    }));
    result.updated_rows = updated.num_rows;
    return std::move(updated.dataset);
  }));
  return result;
}

Result<WriteResult> Table::merge_insert(Rows rows, const MergeInsertOptions& options) {
  WriteResult result;
  CancellationScope limit(options.timeout ? Stop::within(*options.timeout) : Stop::current());
  const auto deadline = Stop::current().deadline;
  MergeInsertOptions guarded_options = options;
  guarded_options.progress = guarded(options.progress);
  // No retries here: tamber::merge_insert() repeats itself, within the limits of the options.
  auto version = write(
      [&](const Dataset& dataset) -> Result<Dataset> {
        Rows sound = TRY(guarded(std::move(rows)));
        std::vector<std::string> columns;
        for (const auto& field : sound.schema()->fields) columns.push_back(field->name);
        auto stale = stale_embeddings(*dataset.schema(), columns, *functions_);
        auto whole = TRY(with_embeddings(std::move(sound), stale, *functions_, dataset.schema().get()));
        auto merged = TRY(tamber::merge_insert(dataset, std::move(whole), guarded_options));
        result.inserted_rows = merged.inserted;
        result.updated_rows = merged.updated;
        result.deleted_rows = merged.deleted;
        return std::move(merged.dataset);
      },
      {.conflicts = 0});
  bool late = options.timeout && std::chrono::steady_clock::now() >= deadline;
  if (!version && late && !version.error().is(kUnknownOutcome)) return fail(kTimeout, "merge insert timed out");
  result.version = TRY(std::move(version));
  return result;
}

Result<> Table::create_index(const CreateIndexRequest& request) {
  TRY(write([&](const Dataset& dataset) -> Result<Dataset> {
    return tamber::create_index(dataset, TRY(index_request(dataset, request)));
  }));
  return {};
}

Result<> Table::drop_index(const std::string& name) {
  TRY(write([&](const Dataset& dataset) { return tamber::drop_index(dataset, name); }));
  return {};
}

Result<std::vector<IndexSummary>> Table::list_indices() {
  bool again = false;  // a version that is checked out stays: then list what is left
  auto list = [&](const Dataset& dataset) { return db::list_indices(dataset, std::exchange(again, true)); };
  return reported([&] { return read(list); });
}

Result<std::optional<IndexStatistics>> Table::index_statistics(const std::string& name) {
  return reported([&] { return read([&](const Dataset& dataset) { return db::index_statistics(dataset, name); }); });
}

Result<> Table::preload_index(const std::string& name) {
  return reported([&] { return read([&](const Dataset& dataset) { return prewarm_index(dataset, name); }); });
}

Result<> Table::wait_for_indices(std::vector<std::string> names, std::chrono::nanoseconds timeout) {
  constexpr std::chrono::seconds kLongest{7200};
  if (timeout > kLongest) return fail(kInvalidInput, "timeout must be less than " + text_of(kLongest));
  auto start = std::chrono::steady_clock::now();
  while (std::chrono::steady_clock::now() - start < timeout) {
    std::vector<std::string> waiting;
    for (std::string& name : names) {
      auto stats = TRY(index_statistics(name));
      if (!stats)
        log_debug(log_target::kIndexWaiter, "still waiting for new index '{}'", name);
      else if (stats->num_unindexed_rows)
        log_debug(log_target::kIndexWaiter, "still waiting for index '{}'. unindexed rows: {}", name,
                  stats->num_unindexed_rows);
      else
        log_debug(log_target::kIndexWaiter, "fully indexed '{}'. indexed rows: {}", name, stats->num_indexed_rows);
      if (!stats || stats->num_unindexed_rows) waiting.push_back(std::move(name));
    }
    names = std::move(waiting);
    if (names.empty()) return {};
    TRY(reported(pause(std::chrono::seconds(1))));
  }
  for (const std::string& name : names) {
    auto stats = TRY(index_statistics(name));
    if (stats)
      log_debug(log_target::kIndexWaiter,
                "index '{}' not fully indexed after {}. stats: {} indexed rows, {} unindexed rows", name,
                text_of(timeout), stats->num_indexed_rows, stats->num_unindexed_rows);
    else
      log_debug(log_target::kIndexWaiter, "index '{}' not found after {}", name, text_of(timeout));
  }
  return fail(kTimeout, fmt::format("timed out waiting for indices: {} after {}", names, text_of(timeout)));
}

Result<CompactionMetrics> Table::compact_files(const CompactionOptions& options) {
  CompactionMetrics metrics;
  // No retries here: tamber::compact_files() repeats itself.
  TRY(write(
      [&](const Dataset& dataset) -> Result<Dataset> {
        auto compacted = TRY(tamber::compact_files(dataset, options));
        metrics = compacted.metrics;
        return std::move(compacted.dataset);
      },
      {.conflicts = 0}));
  return metrics;
}

Result<> Table::add_columns(const std::vector<std::pair<std::string, std::string>>& columns) {
  TRY(write([&](const Dataset& dataset) { return tamber::add_columns(dataset, columns); }, {.conflicts = 0}));
  return {};
}

Result<> Table::add_columns(const ColumnFunction& function) {
  TRY(reported(check(function.columns)));
  TRY(write([&](const Dataset& dataset) { return tamber::add_columns(dataset, guarded(function)); }, {.conflicts = 0}));
  return {};
}

Result<> Table::add_columns(const ArrowSchemaPtr& nulls) {
  TRY(reported(check(nulls)));
  TRY(write([&](const Dataset& dataset) { return tamber::add_columns(dataset, *nulls); }));
  return {};
}

Result<> Table::add_columns(BatchStreamPtr values) {
  BatchStreamPtr rows =
      TRY(reported([&]() -> Result<BatchStreamPtr> { return TRY(guarded(Rows(std::move(values)))).read(); }));
  std::unique_lock lock(mutex_);
  const Dataset seen = dataset_;  // current() may look for a newer one
  lock.unlock();
  TRY(write(
      [&](const Dataset& dataset) -> Result<Dataset> {
        if (dataset.manifest() == seen.manifest()) return tamber::add_columns(dataset, *rows);
        return fail(kCommitConflict, std::to_string(dataset.version()), "the new values are for the rows before it");
      },
      {.conflicts = 0}));
  return {};
}

Result<> Table::alter_columns(const std::vector<ColumnChange>& changes) {
  TRY(write([&](const Dataset& dataset) -> Result<Dataset> {
    std::map<std::string, std::string> new_names;
    for (const ColumnChange& change : changes)
      if (auto path = dataset.schema()->exact_path(change.path); change.new_name && path.size() == 1)
        new_names.emplace(path[0], *change.new_name);
    auto schema = dataset.schema()->to_arrow();
    auto definitions = TRY(column_definitions(*schema));
    if (new_names.empty() || std::ranges::none_of(definitions, &std::optional<Embedding>::has_value))
      return tamber::alter_columns(dataset, changes);
    // An embedding that gets the name of a dropped one replaces its definition, which is still there.
    auto exists = [&](const std::string& column) { return dataset.schema()->field(column) != nullptr; };
    for (const auto& [name, new_name] : new_names)
      if (!exists(new_name) && std::ranges::any_of(definitions, [&](const std::optional<Embedding>& one) {
            return one && one->column() == name && exists(one->source);
          }))
        std::ranges::replace_if(
            definitions, [&](const auto& one) { return one && one->column() == new_name; }, std::nullopt);
    auto defined = TRY(with_column_definitions(*schema, renamed(std::move(definitions), new_names)));
    return tamber::alter_columns(dataset, changes, defined->metadata);
  }));
  return {};
}

Result<> Table::drop_columns(const std::vector<std::string>& columns) {
  TRY(write([&](const Dataset& dataset) { return tamber::drop_columns(dataset, columns); }));
  return {};
}

}  // namespace tamber::db
