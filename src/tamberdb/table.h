// A table as programs use it: at its newest version, unless told otherwise.
#pragma once

#include <chrono>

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

// What a change did. `version` is the one that it made.
struct WriteResult {
  uint64_t version = 0;
  uint64_t inserted_rows = 0, updated_rows = 0, deleted_rows = 0;
};

// What to read of single rows. Blob columns, which searches leave out, are read too.
struct TakeOptions {
  std::optional<std::vector<std::string>> columns = {};                    // dotted paths; all when not given
  std::vector<std::pair<std::string, std::string>> computed_columns = {};  // behind these: names with SQL expressions
  bool with_row_address = false;                                           // column _rowaddr, last
};

struct TableDefinition {
  ArrowSchemaPtr schema;
  ColumnDefinitions columns;  // in the order of the schema: which of them are embeddings
};

struct OptimizeOutcome {
  CompactionMetrics compaction;
  RemovalStats prune;
};

// Names for versions, as Git has them. A tagged version stays when old ones are cleaned up. Any thread may use it, also
// after the table is gone.
class TableTags {
 public:
  explicit TableTags(const Dataset& dataset) : tags_(dataset) {}
  Result<std::map<std::string, Tag>> list() const { return reported(tags_.list()); }
  Result<uint64_t> version(const std::string& name) const { return reported(tags_.version(name)); }
  Result<> create(const std::string& name, uint64_t version) const { return reported(tags_.create(name, version)); }
  Result<> update(const std::string& name, uint64_t version) const { return reported(tags_.update(name, version)); }
  Result<> remove(const std::string& name) const { return reported(tags_.remove(name)); }

 private:
  Tags tags_;
};

// An open table, shared by everybody who got it from one open call. Reads go to the version that is current when they
// begin, and never wait for writes. Writes through one table follow each other; others' are reconciled by the commit.
// Any thread may call anything. All failures are kinds of this floor.
class Table {
 public:
  // `check_interval`: how long a version may be taken for the newest one without a look at the store. Without it the
  // table only learns of what is written through it.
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

  // What reads see now.
  Result<uint64_t> version();
  Result<ArrowSchemaPtr> schema();
  Result<TableDefinition> table_definition();
  Result<BatchStreamPtr> search(const SearchRequest& request);
  // The same at once. Ends with kResultTooLarge as soon as the rows found take more than `max_bytes`.
  Result<SearchResult> find(const SearchRequest& request, uint64_t max_bytes = UINT64_MAX);
  // The steps of a search, and what a run of them read and took (EXPLAIN ANALYZE).
  Result<std::string> explain_plan(const SearchRequest& request);
  Result<std::string> analyze_plan(const SearchRequest& request);
  Result<uint64_t> count_rows(const std::optional<std::string>& filter = {});

  // Rows by their ids, which searches give as _rowid, in that order. Those that are gone are left out.
  Result<RecordBatch> take_rows(const std::vector<uint64_t>& row_ids, const TakeOptions& options = {});
  // Rows by position, from 0 on, as a scan without a filter gives them.
  Result<RecordBatch> take_offsets(const std::vector<uint64_t>& offsets, const TakeOptions& options = {});
  // So many different rows drawn at random, in the order of the table, or all if it has no more.
  Result<RecordBatch> sample(uint64_t count, const TakeOptions& options = {});

  // The table's embedding functions compute the columns that are theirs; rows come without these.
  Result<WriteResult> add(Rows rows, WriteMode mode = WriteMode::Append);
  Result<WriteResult> delete_rows(const std::string& condition);
  // Columns and the SQL expressions that they are set to, in the rows that fulfil the condition, or in all.
  Result<WriteResult> update(const std::optional<std::string>& condition,
                             const std::vector<std::pair<std::string, std::string>>& values);
  // Upsert (MERGE): see MergeInsertOptions. Computes no embeddings.
  Result<WriteResult> merge_insert(Rows rows, const MergeInsertOptions& options);

  // By SQL expressions, by a function of the program's, or null.
  Result<> add_columns(const std::vector<std::pair<std::string, std::string>>& columns);
  Result<> add_columns(const ColumnFunction& function);
  Result<> add_columns(const ArrowSchema& nulls);
  Result<> alter_columns(const std::vector<ColumnChange>& changes);
  Result<> drop_columns(const std::vector<std::string>& columns);

  // Trains and writes an index of all rows that there are. Rows that come later are found without it.
  Result<> create_index(const CreateIndexRequest& request);
  Result<> drop_index(const std::string& name);
  Result<std::vector<IndexSummary>> list_indices();
  // Nothing when there is no index of that name.
  Result<std::optional<IndexStatistics>> index_statistics(const std::string& name);
  // Loads ahead of searches what they would load of it.
  Result<> preload_index(const std::string& name);
  // Returns when all these indexes exist and have all rows, or with kTimeout. Looks once a second, and holds up nobody.
  Result<> wait_for_indices(std::vector<std::string> names, std::chrono::nanoseconds timeout);

  // Makes few full files of many small ones, and takes deleted rows out of them.
  Result<CompactionMetrics> compact_files(const CompactionOptions& options = {});
  // Takes the rows that came since into the indexes.
  Result<> optimize_indices(const OptimizeOptions& options = {});
  // All housekeeping as it is mostly wanted: compacts, cleans up, and brings the indexes up to date. Other writes may
  // come in between.
  Result<OptimizeOutcome> optimize();
  // Removes versions older than the one that reads see now, and what only they needed. No write through this table runs
  // meanwhile.
  Result<RemovalStats> clean_up(const CleanupOptions& options = {});

  // Time travel: from now on reads see this version, whatever is written, and writes through this table are refused.
  Result<> checkout(uint64_t version);
  Result<> checkout(const std::string& tag);
  // Back to the newest version, or on to it.
  Result<> checkout_latest();
  // Makes the version that is checked out the newest one, as one more version, and goes on from there.
  Result<> restore();
  Result<std::vector<VersionInfo>> versions();  // ascending
  Result<TableTags> tags();

  // How the table lies on disk.
  Result<TableStatistics> statistics();

  // The version that reads see now, for tools that look into it.
  Result<Dataset> current();

  // Where calls that write wait for each other, when there are many: without a thread each.
  WorkQueue& writes() { return writes_; }
  WorkQueue& reads() { return store_->calls(); }

 private:
  template <class Read>
  std::invoke_result_t<Read, const Dataset&> read(Read&& read);
  template <class Write>
  Result<uint64_t> write(Write&& write, const RetryLimits& limits = {});  // the version that it made
  void install(Dataset dataset, const Dataset& before);
  Result<BatchStreamPtr> start(const Dataset& dataset, const SearchRequest& request) const;
  Result<Dataset> writable();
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

  std::mutex writer_;  // held by the one that writes
  WorkQueue writes_{jobs(), 1};
};

}  // namespace tamber::db
