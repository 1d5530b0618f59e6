// Indexes of all kinds: what each can do, and the table that names them.
#pragma once

#include "platform/engine/expression.h"
#include "platform/engine/plan.h"
#include "tamber-core/row_moves.h"
#include "tamber-index/folder.h"
#include "tamber-index/query.h"
#include "tamber-index/text/params.h"
#include "tamber-index/vector/params.h"

namespace tamber {

// How an index is to be built. Each kind that can be told anything has its own struct here.
using IndexParams = std::variant<std::monostate, TextParams, VectorParams>;

// What an open index says of itself.
struct IndexInfo {
  std::string_view type;    // as users read it: "BTree", "IVF_PQ"
  IndexParams params = {};  // would build it again
  size_t memory = 0;        // that it holds, without what lies in the folder's cache
  std::optional<double> loss = {};
};

// An index, or a part of one that grew in parts, open. It names rows as they were called when it was written.
// Immutable; any thread may ask, and may have to wait for reads. Questions that a kind can't answer are kNotSupported.
class Index {
 public:
  explicit Index(IndexInfo info) : info(std::move(info)) {}
  virtual ~Index() = default;

  // The rows that fulfil a condition; nothing, as soon as that is clear, when they are many more than `most`.
  virtual Result<std::optional<RowIdTreeMap>> find(const IndexQuery& query, uint64_t most,
                                                   const TaskContext& context) const;
  // The best of the allowed rows, as pieces of work that each give _rowid and _distance or _score, in no order.
  virtual Result<BatchTasksPtr> rank(const RankQuery& query, RowSet allowed, const TaskContext& context) const;
  // The best of any rows, the best first, with exact scores instead of their first column, the indexed one: for rows
  // that the index lacks, and for those whose scores were estimates.
  virtual Result<PlanNodePtr> score(const RankQuery& query, PlanNodePtr rows) const;
  // Those of all rows that it names by their addresses. Reads the whole index: for versions that don't tell.
  virtual Result<RoaringBitmap> fragments() const;
  // What there is to know of it, as a JSON object: how many pages or documents it has, where its centroids lie.
  virtual Result<std::string> statistics() const { return "{}"; }
  // Brings into the folder's cache what searches would read bit by bit, for kinds that gain by it.
  virtual Result<> prewarm() const { return {}; }

  const IndexInfo info;
};
using IndexPtr = std::shared_ptr<const Index>;
inline size_t memory_size(const Index& index) { return index.info.memory; }

// Says what was done for an execution: "indices_loaded", "parts_loaded" of them, and "index_comparisons".
inline void count(const std::shared_ptr<Counters>& counters, std::string_view what, uint64_t number) {
  if (counters && number) counters->add(what, number);
}

struct IndexPart {
  IndexPtr index;
  RowMovesPtr moves;
};

// What an index is built over.
struct IndexedRows {
  uint64_t num_rows = 0;  // or fewer
  PlanNodePtr rows;       // the column, then _rowid; in no order, and read anew by each execution
  std::function<Result<ArrayPtr>(uint64_t count)> sample;  // values drawn at random, none of them null
};

// A kind of index is a line in a table. Its functions keep to the memory of their context, and write into a folder that
// is empty and that nobody sees if they fail.
struct IndexKind {
  std::string_view name;  // versions know it as "/tamber.table.<name>IndexDetails"
  int32_t version;        // the newest layout that it reads

  // What find() is asked for the rows of which a condition is true, if it can tell. The condition's first argument is
  // the column, and there is no "not" in it but for IS NOT NULL. Null: it never can.
  std::optional<IndexQuery> (*query)(const Expression& condition, const DataType& column);
  Result<> (*build)(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                    const TaskContext& context);
  Result<IndexPtr> (*open)(const IndexFolder& folder);
  // What would build an index again that can't be opened, if it still tells. Null: only open() finds that out.
  Result<IndexParams> (*params)(const IndexFolder& folder);
  // One index of the rows that are left of all parts, as they are called now, and of `added`. What was trained comes
  // from the first part. Without `added`, which is null then, the same rows are found as before. False, with nothing
  // written, where only build() helps.
  Result<bool> (*rewrite)(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                          const TaskContext& context);
};
std::span<const IndexKind> index_kinds();

}  // namespace tamber
