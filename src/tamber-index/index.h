// The interface of all secondary indexes (scalar, full-text, vector), and the registry of index types.
#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"
#include "tamber-core/row_moves.h"
#include "tamber-index/folder.h"
#include "tamber-index/query.h"
#include "tamber-index/text/params.h"
#include "tamber-index/vector/params.h"

namespace tamber {

// Build parameters. Index types that have any define a struct for them.
using IndexParams = std::variant<std::monostate, TextParams, VectorParams>;

// Describes an open index.
struct IndexInfo {
  std::string_view type;    // the name that users see: "BTree", "IVF_PQ"
  IndexParams params = {};  // those that rebuild the same index
  size_t memory = 0;        // bytes held by the index itself, without those in the folder's cache
  std::optional<double> loss = {};
};

// An open index, or one part (delta index) of an index that grew in parts. It refers to rows by the addresses or stable
// ids that they had when it was written. Immutable; any thread may call it, and calls may block on reads. Queries that
// an index type can't answer fail with kNotSupported.
class Index {
 public:
  explicit Index(IndexInfo info) : info(std::move(info)) {}
  virtual ~Index() = default;

  // Predicate lookup: the rows that match a condition. Returns nullopt as soon as it is clear that many more than
  // `max_rows` match: a scan is cheaper then.
  virtual Result<std::optional<RowIdTreeMap>> find(const IndexQuery& query, uint64_t max_rows,
                                                   const TaskContext& context) const;
  // Top-k search among the allowed rows. Returns tasks that run in parallel; each gives batches of _rowid and _distance
  // or _score, unsorted. The index must outlive the tasks.
  virtual Result<BatchTasksPtr> rank(const RankQuery& query, RowSet allowed, const TaskContext& context) const;
  // Exact top-k over any rows, best first: replaces the first column of `rows`, the indexed one, with the exact score.
  // For rows that the index doesn't cover, and to re-rank (refine) approximate results.
  virtual Result<PlanNodePtr> score(const RankQuery& query, PlanNodePtr rows) const;
  // The fragments that the index covers, if it refers to rows by address. Reads the whole index: only for table
  // versions that don't record this.
  virtual Result<RoaringBitmap> fragments() const;
  // Statistics as a JSON object: number of pages or documents, centroids and so on.
  virtual Result<std::string> statistics() const { return "{}"; }
  // Loads into the folder's cache what searches would otherwise read piece by piece, for index types that gain by it.
  virtual Result<> prewarm() const { return {}; }

  const IndexInfo info;
};
using IndexPtr = std::shared_ptr<const Index>;
inline size_t memory_size(const Index& index) { return index.info.memory; }

// Adds to a counter of the execution: "indices_loaded", "parts_loaded" or "index_comparisons", and for vector indexes
// "deltas_searched" (index files), "partitions_ranked" and "partitions_searched".
inline void count(const std::shared_ptr<Counters>& counters, std::string_view what, uint64_t number) {
  if (counters && number) counters->add(what, number);
}

struct IndexPart {
  IndexPtr index;
  RowMovesPtr moves;
};

// The rows to build an index over.
struct IndexedRows {
  uint64_t num_rows = 0;  // an upper bound
  PlanNodePtr rows;       // the column, then _rowid; unsorted, and read again by each execution
  std::function<Result<ArrayPtr>(uint64_t count)> sample;  // a random sample of values without nulls
};

// An index type: its entry in the registry index_kinds(), which is all that the layers above know of it. The functions
// keep to the memory budget of their context. They write into an empty folder that nobody sees if they fail.
struct IndexKind {
  enum class Ranks : uint8_t { Nothing, Vectors, Texts };

  std::string_view name;  // manifests call it "/tamber.table.<name>IndexDetails"
  int32_t version;        // the newest layout that this code can read
  Ranks ranks;            // what rank() searches; indexes of vectors may grow in parts
  // Old tables don't record the type: it is the first in the registry that has one of these files and takes the column.
  std::array<std::string_view, 2> files;
  bool only_lists;

  // Predicate pushdown: translates a condition into a query for find(), or returns nullopt if the index can't help. The
  // first argument of the condition is the column; NOT occurs only as IS NOT NULL. Null: this index type has no
  // predicate lookup.
  std::optional<IndexQuery> (*query)(const Expression& condition, const DataType& column);
  Result<> (*build)(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                    const TaskContext& context);
  Result<IndexPtr> (*open)(const IndexFolder& folder);
  // Reads the parameters of an index that can't be opened any more, to rebuild it. Null: only open() can tell whether
  // it is damaged.
  Result<IndexParams> (*params)(const IndexFolder& folder);
  // Merges the live rows of all parts, under their present addresses, and the rows `added` into one index. Trained data
  // such as centroids is taken from the first part. If `added` is null, searches find the same rows as before. Returns
  // false, with nothing written, if only build() can do it.
  Result<bool> (*rewrite)(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                          const TaskContext& context);
};
std::span<const IndexKind> index_kinds();

}  // namespace tamber
