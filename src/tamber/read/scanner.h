// The one way to read a table.
#pragma once

#include <set>
#include <variant>

#include "platform/engine/plan.h"
#include "tamber-linalg/nearest.h"
#include "tamber-query/planner.h"
#include "tamber/dataset/index.h"
#include "tamber/read/text_search.h"

namespace tamber {

struct Ordering {
  std::string column;  // a dotted path
  bool descending = false;
  bool nulls_first = true;
};

// Which rows are wanted for their vectors.
struct NearestQuery {
  std::string column;  // a dotted path
  // The items of one vector, of any floating-point type for columns of such. For a column of lists of vectors, those of
  // one or more end to end.
  ArrayPtr vector;
  uint64_t count = 10;
  std::optional<DistanceType> distance = {};  // that of the index when not given, L2 without one
  DistanceRange range = {};

  // An index on the column is used when it measures this distance. It looks into so many partitions, and into more when
  // they have too few rows.
  bool use_index = true;
  uint64_t partitions = 20;
  std::optional<uint64_t> most_partitions = {};  // all when not given
  std::optional<uint32_t> refine = {};           // so many times as many rows are compared exactly
  std::optional<uint64_t> ef_search = {};        // rows that a graph search keeps in sight
  bool only_indexed = false;                     // leaves out rows that no index has yet
};

// What to read of a version. Set what is wanted and ask for a stream, a count or a plan:
//
//   Scanner scanner{dataset};
//   scanner.columns = {"id", "name"};
//   scanner.filter = "price < 10";
//   auto stream = TRY(scanner.stream());
//
// Columns that only the output needs are read after the filter, for the rows that are left. A plain value; may be used
// any number of times.
struct Scanner {
  Dataset dataset;

  // Dotted paths, each a column of the output under that name; all columns when not given.
  std::optional<std::vector<std::string>> columns = {};
  // SQL text or an expression over the table's columns, _rowid and _rowaddr.
  std::variant<std::monostate, std::string, ExpressionPtr> filter = {};
  // The nearest rows, the nearest first, with a column _distance behind the others. The filter may use it too, unless
  // it decides beforehand which rows are searched.
  std::optional<NearestQuery> nearest = {};
  // Or the rows whose texts match, the best first, with a column _score. Needs a full-text index.
  std::optional<FtsQuery> text = {};
  std::optional<uint64_t> text_limit = {};  // rows that are found before the filter, if not `limit` and `offset`
  float wand_factor = 1;                    // above 1 a text search is faster, and may miss some of the best rows
  bool filter_first = false;
  std::vector<Ordering> ordering = {};
  uint64_t offset = 0;
  std::optional<uint64_t> limit = {};
  bool with_row_id = false;       // column _rowid behind these
  bool with_row_address = false;  // column _rowaddr, last
  FragmentList fragments = {};    // all when not given
  std::optional<uint32_t> batch_size = {};
  bool strict_batch_size = false;               // gives all batches but the last exactly so many rows, 8192 if not told
  bool use_scalar_index = true;                 // to find the rows of the filter
  std::optional<uint64_t> io_buffer_size = {};  // bytes that are read ahead over a network
  // Rows that were deleted since the last compaction come too, without _rowid, which must be wanted. Not for searches.
  bool include_deleted_rows = false;
  // Behind `columns`: names, and SQL expressions over the table's columns and those that no table stores.
  std::vector<std::pair<std::string, std::string>> computed_columns = {};

  Result<PlanNodePtr> plan() const;
  Result<BatchStreamPtr> stream(const TaskContext& context = {}) const;
  // How many rows there are, whatever the limit.
  Result<uint64_t> count() const;
  // Whether the filter lets every row through, as one does that is always true.
  Result<bool> selects_all() const;

 private:
  struct Condition;
  struct Outline;
  bool searches() const { return nearest || text; }
  Planner planner(bool with_scores) const;
  Result<Condition> condition() const;
  Result<std::set<ColumnPath>> add_computed_columns(Outline& outline) const;
  Result<Outline> outline() const;
  Result<PlanNodePtr> scan(const Outline& outline) const;
  Result<PlanNodePtr> scan_vectors(const Outline& outline, FragmentList some, bool row_id) const;
  Result<PlanNodePtr> search(const Outline& outline) const;
  Result<PlanNodePtr> search(const Outline& outline, TableIndex index) const;
  Result<PlanNodePtr> search_text(const Outline& outline) const;
  uint64_t searched_rows() const;
  Result<PlanNodePtr> sort(PlanNodePtr rows, const Outline& outline) const;
};

// With the memory that the collecting steps of a query have unless told otherwise.
TaskContext query_context(TaskContext context = {});

}  // namespace tamber
