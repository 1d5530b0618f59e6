// An open table: searches, changes, indexes and versions.
#pragma once

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/runtime/work_queue.h"
#include "tamber/commit/cleanup.h"
#include "tamber/commit/retry.h"
#include "tamber/dataset/tags.h"
#include "tamber/write/columns.h"
#include "tamber/write/compact.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamber/write/rows.h"
#include "tamberdb/error.h"
#include "tamberdb/index.h"
#include "tamberdb/search.h"
#include "tamberdb/statistics.h"

namespace tamber::db {

// What a change did. `version` is the new version.
struct WriteResult {
  uint64_t version = 0;
  uint64_t inserted_rows = 0, updated_rows = 0, deleted_rows = 0;
};

// Projection for reading single rows. Unlike searches it includes blob columns.
struct TakeOptions {
  std::optional<std::vector<std::string>> columns = {};                    // dotted paths; all when not given
  std::vector<std::pair<std::string, std::string>> computed_columns = {};  // names and SQL expressions; they come next
  bool with_row_address = false;                                           // column _rowaddr, last
};

struct TableDefinition {
  ArrowSchemaPtr schema;
  // Which columns are embeddings. Only in the order of the schema until columns are added or dropped: go by column().
  ColumnDefinitions columns;
};

struct OptimizeOutcome {
  CompactionMetrics compaction;
  RemovalStats prune;
};

// Tags: names for versions, as in Git. Cleanup keeps tagged versions. Thread-safe, and independent of the Table's
// lifetime.
class TableTags {
 public:
  explicit TableTags(Dataset dataset) : dataset_(std::move(dataset)), tags_(dataset_) {}
  [[nodiscard]] Result<std::map<std::string, Tag>> list() const {
    return reported([&] { return tags_.list(); });
  }
  [[nodiscard]] Result<uint64_t> version(const std::string& name) const {
    return reported([&] { return tags_.version(name); });
  }
  [[nodiscard]] Result<> create(const std::string& name, uint64_t version) const {
    return change([&] { return tags_.create(name, version); });
  }
  [[nodiscard]] Result<> update(const std::string& name, uint64_t version) const {
    return change([&] { return tags_.update(name, version); });
  }
  [[nodiscard]] Result<> remove(const std::string& name) const {
    return change([&] { return tags_.remove(name); });
  }

 private:
  Result<> change(std::invocable auto&& change) const {
    return reported([&]() -> Result<> {
      TRY(dataset_.check_not_dropped());  // another table may have taken its place
      return change();
    });
  }

  Dataset dataset_;
  Tags tags_;
};

// Snapshot isolation (MVCC): a read sees the version that is current when it begins, and never waits for writes. Each
// write begins on the newest version, and reads see that afterwards. Writes through one Table run one after the other;
// those through others, or in other processes, are reconciled when they commit (optimistic concurrency). Functions and
// streams that a write calls can't write through the same Table: that fails. Thread-safe. Errors have the kinds of
// tamberdb/error.h.
class Table {
 public:
  // `check_interval`: for how long reads may go without looking for versions that others made. Without it they look
  // never: they see the version that was opened, and after a write through this Table the one that it made.
  Table(std::string name, Dataset dataset, std::optional<std::chrono::nanoseconds> check_interval,
        std::shared_ptr<const EmbeddingFunctionRegistry> functions)
      : name_(std::move(name)),
        check_interval_(check_interval),
        functions_(std::move(functions)),
        uri_(dataset.uri()),
        store_(dataset.store()),
        dataset_(std::move(dataset)) {}

  const std::string& name() const { return name_; }
  const std::string& uri() const { return uri_; }

  // Of the version that reads see now.
  [[nodiscard]] Result<uint64_t> version();
  [[nodiscard]] Result<ArrowSchemaPtr> schema();
  [[nodiscard]] Result<TableDefinition> table_definition();
  [[nodiscard]] Result<BatchStreamPtr> search(const SearchRequest& request);
  // The same, with all rows in memory. Ends with kResultTooLarge as soon as the rows found take more than `max_bytes`.
  [[nodiscard]] Result<SearchResult> find(const SearchRequest& request, uint64_t max_bytes = UINT64_MAX);
  // EXPLAIN and EXPLAIN ANALYZE: the query plan, and the plan with the metrics of a run.
  [[nodiscard]] Result<std::string> explain_plan(const SearchRequest& request);
  [[nodiscard]] Result<std::string> analyze_plan(const SearchRequest& request);
  [[nodiscard]] Result<uint64_t> count_rows(const std::optional<std::string>& filter = {});

  // Rows by id (column _rowid of a search), in this order. Rows that don't exist any more are left out.
  [[nodiscard]] Result<RecordBatch> take_rows(const std::vector<uint64_t>& row_ids, const TakeOptions& options = {});
  // Rows by position, from 0 on, as a scan without a filter gives them.
  [[nodiscard]] Result<RecordBatch> take_offsets(const std::vector<uint64_t>& offsets, const TakeOptions& options = {});
  // A random sample of so many different rows, in the order of the table; all rows if it has no more.
  [[nodiscard]] Result<RecordBatch> sample(uint64_t count, const TakeOptions& options = {});

  // Adds rows, or replaces all rows of the table. A stream is written as it comes, so it may be larger than memory; if
  // it fails, the table stays as it was. Other writes through this Table wait meanwhile. Embedding columns are
  // computed: rows come without them. Overwriting with an empty list of batches keeps the columns.
  [[nodiscard]] Result<WriteResult> add(Rows rows, WriteMode mode = WriteMode::Append, OnProgress progress = {});
  [[nodiscard]] Result<WriteResult> delete_rows(const std::string& condition);
  // Sets columns to SQL expressions, in the rows that fulfil the condition, or in all. Embeddings of changed columns
  // are computed anew, unless they are set themselves or their function is not registered.
  [[nodiscard]] Result<WriteResult> update(const std::optional<std::string>& condition,
                                           const std::vector<std::pair<std::string, std::string>>& values);
  // Upsert (SQL MERGE): see MergeInsertOptions. Computes embeddings as update() does. Fails with kTimeout after the
  // `timeout` of the options.
  [[nodiscard]] Result<WriteResult> merge_insert(Rows rows, const MergeInsertOptions& options);

  // New columns are computed by SQL expressions or by a function, or are null.
  [[nodiscard]] Result<> add_columns(const std::vector<std::pair<std::string, std::string>>& columns);
  [[nodiscard]] Result<> add_columns(const ColumnFunction& function);
  [[nodiscard]] Result<> add_columns(const ArrowSchemaPtr& nulls);
  // Or they come with one row for each row of the table, in the order of a scan. Fails with kConflict if others have
  // changed the table since the last call on this one. That may be any read or write, also one that failed with a
  // conflict: so scan the table, then call this next.
  [[nodiscard]] Result<> add_columns(BatchStreamPtr values);
  [[nodiscard]] Result<> alter_columns(const std::vector<ColumnChange>& changes);
  // A column that later gets the name of a dropped embedding column, also by a rename, becomes that embedding if its
  // type fits, unless it is an embedding itself. To change the model: fill a new column, register the new function
  // under the old name, drop the old column, then rename the new one. For vectors of your own, use a new name:
  // otherwise changes of the text are refused that don't bring a vector, too.
  [[nodiscard]] Result<> drop_columns(const std::vector<std::string>& columns);

  // Builds an index over all rows. Searches find rows that are added later by a scan, until optimize_indices(). When
  // none of the rows is left that it was built for, because they were deleted or updated, the index goes too, unless it
  // is for text searches, which need one. Vector searches that don't name their distance type use L2 without it.
  [[nodiscard]] Result<> create_index(const CreateIndexRequest& request);
  [[nodiscard]] Result<> drop_index(const std::string& name);
  [[nodiscard]] Result<std::vector<IndexSummary>> list_indices();
  // Nothing when there is no index of that name.
  [[nodiscard]] Result<std::optional<IndexStatistics>> index_statistics(const std::string& name);
  // Warms the cache: loads the index before the first search needs it.
  [[nodiscard]] Result<> preload_index(const std::string& name);
  // Waits until all these indexes exist and cover all rows, or fails with kTimeout. Polls once a second, without a
  // lock.
  [[nodiscard]] Result<> wait_for_indices(std::vector<std::string> names, std::chrono::nanoseconds timeout);

  // Merges small files into large ones, and removes deleted rows from files.
  [[nodiscard]] Result<CompactionMetrics> compact_files(const CompactionOptions& options = {});
  // Adds rows to the indexes that were added to the table since.
  [[nodiscard]] Result<> optimize_indices(const OptimizeOptions& options = {});
  // All maintenance with default options: compacts, cleans up, then optimizes the indexes. Old versions with tags stay.
  // Other writes may run in between.
  [[nodiscard]] Result<OptimizeOutcome> optimize();
  // Deletes old versions, and files that only they need. Waits for writes through this Table, and they wait for it.
  [[nodiscard]] Result<RemovalStats> clean_up(const CleanupOptions& options = {});

  // Time travel: from now on reads see this version, and writes through this Table fail.
  [[nodiscard]] Result<> checkout(uint64_t version);
  [[nodiscard]] Result<> checkout(const std::string& tag);
  // Reads see the newest version again. Also finds versions that others made.
  [[nodiscard]] Result<> checkout_latest();
  // Commits the checked-out version as the newest one, and ends the checkout.
  [[nodiscard]] Result<> restore();
  [[nodiscard]] Result<std::vector<VersionInfo>> versions();  // ascending
  [[nodiscard]] Result<TableTags> tags();

  // Sizes and numbers of rows, files and indexes.
  [[nodiscard]] Result<TableStatistics> statistics();

  // The version that reads see now, for tools. Sets `is_newest` if this call looked and found it to be the newest.
  [[nodiscard]] Result<Dataset> current(bool* is_newest = nullptr);

  // Queues for asynchronous calls, so that waiting calls don't need a thread each.
  WorkQueue& writes() { return writes_; }
  WorkQueue& reads() { return store_->calls(); }

 private:
  // Knows whether this thread has it: a write calls the program's functions and streams on its own thread.
  class WriterMutex {
   public:
    bool is_mine() const { return owner_ == std::this_thread::get_id(); }
    bool try_lock_for(std::chrono::milliseconds time) {
      if (!mutex_.try_lock_for(time)) return false;
      owner_ = std::this_thread::get_id();
      return true;
    }
    void unlock() {
      owner_ = std::thread::id();
      mutex_.unlock();
    }

   private:
    std::timed_mutex mutex_;
    std::atomic<std::thread::id> owner_ = {};
  };

  // Runs a read. If another process has cleaned up this version, runs it again on the newest one.
  template <class Read>
  std::invoke_result_t<Read, const Dataset&> read(Read&& read) {
    Dataset dataset = TRY(current());
    auto result = read(dataset.for_queries());
    forget_if_left(dataset);
    if (!result) forget_if_damaged(dataset, result.error());
    if (result || !was_cleaned_up(dataset, result.error())) return result;
    install(TRY(latest_unless_dropped(dataset)), dataset);
    return read(TRY(current()).for_queries());
  }
  template <class Write>
  Result<uint64_t> write(Write&& write, const RetryLimits& limits = {});  // the version that it made
  void install(Dataset dataset, const Dataset& before);
  // After a read: it may have loaded files of its version again after another thread had gone on to a newer one.
  void forget_if_left(const Dataset& read);
  Result<BatchStreamPtr> start(const Dataset& dataset, const SearchRequest& request) const;
  Result<Dataset> writable(bool* is_newest = nullptr);
  Result<std::unique_lock<WriterMutex>> lock_writes();
  void pin(Dataset dataset, bool pinned);

  const std::string name_;
  const std::optional<std::chrono::nanoseconds> check_interval_;
  const std::shared_ptr<const EmbeddingFunctionRegistry> functions_;

  const std::string uri_;
  const ObjectStorePtr store_;

  std::mutex mutex_;  // for what follows; never held while reading or writing
  Dataset dataset_;
  bool pinned_ = false;  // by a checkout
  std::chrono::steady_clock::time_point loaded_ = std::chrono::steady_clock::now();

  // The version that a running search found cleaned up, or 0: the next search takes the newest instead.
  const std::shared_ptr<std::atomic<uint64_t>> outdated_ = std::make_shared<std::atomic<uint64_t>>(0);

  WriterMutex writer_;  // held during a write
  WorkQueue writes_{jobs(), 1};
};

}  // namespace tamber::db
