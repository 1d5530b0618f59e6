// A table as programs use it: at its newest version, unless told otherwise.
#pragma once

#include <chrono>

#include "platform/runtime/work_queue.h"
#include "tamber/commit/cleanup.h"
#include "tamber/dataset/tags.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/compact.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamberdb/embeddings.h"
#include "tamberdb/hybrid.h"

namespace tamber::db {

struct SearchRequest {
  std::optional<std::vector<std::string>> columns = {};  // all when not given
  std::optional<std::string> filter = {};                // SQL
  std::optional<uint64_t> limit = {};                    // of the nearest, 10 when not given
  // Looks for the rows nearest to this, in the one column whose vectors have as many items.
  std::optional<std::vector<float>> vector = {};
  // The same for a text, which the embedding function of the column turns into a vector.
  std::optional<std::string> embedded_text = {};
  std::optional<std::string> vector_column = {};  // must be given where several would do
  std::optional<DistanceType> distance = {};      // that of the column's index when not given, L2 without one
  uint64_t partitions = 20;                       // of the index that are looked into
  bool only_indexed = false;                      // leaves out rows that no index has yet
  bool filter_first = true;  // the nearest of those that the filter keeps, or those of the nearest that it keeps
  // Looks for the rows whose texts match. With a vector too it is a hybrid search: what both find is ranked together.
  std::optional<FtsQuery> text = {};
  bool by_rank = false;       // of a hybrid search: see HybridOptions
  RerankerPtr reranker = {};  // of a hybrid search: reciprocal rank fusion when not given
  bool with_row_id = false;
};

struct FoundRows {
  ArrowSchemaPtr schema;
  std::vector<RecordBatch> batches;
};

struct VectorIndexRequest {
  std::string column;
  bool replace = true;
  DistanceType distance = DistanceType::L2;
  std::optional<uint32_t> partitions = {};   // the square root of the number of rows when not given
  std::optional<uint32_t> sub_vectors = {};  // of 16 items each when not given, or of 8, or one
  uint32_t iterations = 50;
};

// What users call the types of indexes: "BTREE", "LABEL_LIST", "FTS".
std::string_view index_type_name(std::string_view type);

struct OptimizeOutcome {
  CompactionMetrics compaction;
  RemovalStats prune;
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
        store_(dataset.store()),
        dataset_(std::move(dataset)) {}

  const std::string& name() const { return name_; }

  Result<ArrowSchemaPtr> schema();
  Result<BatchStreamPtr> search(const SearchRequest& request);
  Result<FoundRows> find(const SearchRequest& request);  // the same at once
  Result<uint64_t> count_rows(const std::optional<std::string>& filter);

  // The table's embedding functions compute the columns that are theirs; rows come without these.
  Result<> add(const ArrowSchemaPtr& schema, std::vector<RecordBatch> rows, WriteMode mode);
  Result<> remove(const std::string& condition);
  // Columns and the SQL expressions that they are set to. Returns how many rows changed.
  Result<uint64_t> update(const std::optional<std::string>& condition,
                          const std::vector<std::pair<std::string, std::string>>& values);

  Result<> merge_insert(const ArrowSchemaPtr& schema, std::vector<RecordBatch> rows, const MergeInsertOptions& options);

  // By SQL expressions, by a function of the program's, or null.
  Result<> add_columns(const std::vector<std::pair<std::string, std::string>>& columns);
  Result<> add_columns(const ColumnFunction& function);
  Result<> add_columns(const ArrowSchema& nulls);
  Result<> alter_columns(const std::vector<ColumnChange>& changes);
  Result<> drop_columns(const std::vector<std::string>& columns);

  // Makes an index, or an index anew. What vector indexes leave open follows from the table: see VectorIndexRequest.
  Result<> create_index(const IndexRequest& request);
  Result<> create_index(const VectorIndexRequest& request);
  // Nothing when there is no index of that name.
  Result<std::optional<IndexStatistics>> index_statistics(const std::string& name);

  // Makes few full files of many small ones, and takes deleted rows out of them.
  Result<CompactionMetrics> compact_files(const CompactionOptions& options);
  // Takes the rows that came since into the indexes.
  Result<> optimize_indices(const OptimizeOptions& options);
  // All housekeeping as it is mostly wanted: compacts, cleans up, and brings the indexes up to date. Other writes may
  // come in between.
  Result<OptimizeOutcome> optimize();
  // Removes versions older than the one that reads see now, and what only they needed. No write through this table runs
  // meanwhile.
  Result<RemovalStats> clean_up(const CleanupOptions& options);

  // Time travel: from now on reads see this version, whatever is written, and writes through this table are refused.
  Result<> checkout(uint64_t version);
  Result<> checkout(const std::string& tag);
  // Back to the newest version, or on to it.
  Result<> checkout_latest();
  // Makes the version that is checked out the newest one, as one more version, and goes on from there.
  Result<> restore();
  Result<std::vector<VersionInfo>> versions();  // ascending
  Result<Tags> tags();

  // The version that reads see now.
  Result<Dataset> current();

  // Where calls that write wait for each other, when there are many: without a thread each.
  WorkQueue& writes() { return writes_; }
  WorkQueue& reads() { return store_->calls(); }

 private:
  template <class Read>
  std::invoke_result_t<Read, const Dataset&> read(Read&& read);
  template <class Write>
  Result<> write(Write&& write, const RetryLimits& limits = {});
  void install(Dataset dataset, const Dataset& before);
  Result<SearchRequest> with_vector(const Schema& schema, SearchRequest request) const;
  Result<BatchStreamPtr> start_search(const Dataset& current, const SearchRequest& request) const;
  Result<Dataset> writable();
  void pin(Dataset dataset, bool pinned);

  const std::string name_;
  const std::optional<std::chrono::nanoseconds> check_interval_;
  const std::shared_ptr<const EmbeddingFunctionRegistry> functions_;

  const ObjectStorePtr store_;

  std::mutex mutex_;  // for what follows; never held while reading or writing
  Dataset dataset_;
  bool pinned_ = false;  // by a checkout
  std::chrono::steady_clock::time_point loaded_ = std::chrono::steady_clock::now();

  std::mutex writer_;  // held by the one that writes
  WorkQueue writes_{jobs(), 1};
};

}  // namespace tamber::db
