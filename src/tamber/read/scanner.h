// Query builder: filters, projections, searches, sorting and limits over one version of a table.
#pragma once

#include <set>
#include <variant>

#include "platform/engine/plan.h"
#include "tamber-linalg/nearest.h"
#include "tamber-query/planner.h"
#include "tamber/dataset/index.h"
#include "tamber/read/find.h"
#include "tamber/read/text_search.h"

namespace tamber {

struct Ordering {
  std::string column;  // a dotted path
  bool descending = false;
  bool nulls_first = true;
};

// Nearest-neighbour search (kNN).
struct NearestQuery {
  std::string column;  // a dotted path
  // The items of the query vector. Any floating-point type fits a column of floats. For a column of lists of vectors:
  // one or more vectors, concatenated.
  ArrayPtr vector;
  uint64_t count = 10;                        // k
  std::optional<DistanceType> distance = {};  // default: that of the index, L2 without one
  DistanceRange range = {};

  // An index on the column is used if it was built for this distance type.
  bool use_index = true;
  uint64_t partitions = 20;                     // to search (nprobes); more if they have too few rows
  std::optional<uint64_t> max_partitions = {};  // default: all
  std::optional<uint32_t> refine = {};          // refine factor: count × this candidates are compared exactly
  std::optional<uint64_t> ef_search = {};       // candidates that a graph search (HNSW) keeps
  bool only_indexed = false;                    // skips rows that no index has yet
};

// A query. Set the fields you need, then call stream(), count() or plan():
//
//   Scanner scanner{dataset};
//   scanner.columns = {"id", "name"};
//   scanner.filter = "price < 10";
//   auto stream = TRY(scanner.stream());
//
// Late materialization: columns that only the output needs are read after filter, sort and limit. A plain value, which
// can run any number of times.
struct Scanner {
  Dataset dataset;

  // Dotted paths; each becomes a column of that name. Default: all columns.
  std::optional<std::vector<std::string>> columns = {};
  // SQL text or an expression over the table's columns, _rowid and _rowaddr.
  std::variant<std::monostate, std::string, ExpressionPtr> filter = {};
  // Returns the nearest rows, nearest first, with a column _distance behind the others. A postfilter may use it, too.
  std::optional<NearestQuery> nearest = {};
  // Or full-text search: the rows that match, best first, with a column _score. Needs a full-text index.
  std::optional<FtsQuery> text = {};
  std::optional<uint64_t> text_limit = {};  // matches before a postfilter; default: offset + limit
  float wand_factor = 1;                    // above 1 a text search is faster, but may miss some of the best rows
  bool filter_first = false;                // prefilter: searches only rows that pass. Otherwise postfilter
  std::vector<Ordering> ordering = {};
  uint64_t offset = 0;
  std::optional<uint64_t> limit = {};
  bool with_row_id = false;       // column _rowid behind these
  bool with_row_address = false;  // column _rowaddr, last
  FragmentList fragments = {};    // default: all
  // Rows in a batch; fewer where values are long, see ScanOptions. Default: by the width of the columns.
  std::optional<uint32_t> batch_size = {};
  bool strict_batch_size = false;               // exactly `batch_size` (default 8192) rows in all batches but the last
  bool use_scalar_index = true;                 // for the filter
  std::optional<uint64_t> io_buffer_size = {};  // bytes; prefetch limit for remote stores
  // Also returns rows that were deleted since the last compaction, with null as _rowid. Needs `with_row_id`; not for
  // searches.
  bool include_deleted_rows = false;
  // Appended to `columns`: names and SQL expressions, also over _rowid, _rowaddr, _distance and _score.
  std::vector<std::pair<std::string, std::string>> computed_columns = {};

  Result<PlanNodePtr> plan() const;
  Result<BatchStreamPtr> stream(const TaskContext& context = {}) const;
  // The number of rows that pass the filter. Ignores offset and limit.
  Result<uint64_t> count() const;
  // Whether there is no filter, or one that is always true.
  Result<bool> selects_all() const;

 private:
  struct Condition;
  struct Outline;
  bool searches() const { return nearest || text; }
  Planner planner(bool with_scores) const;
  Result<Condition> condition() const;
  Result<Outline> outline() const;
  Result<std::vector<ColumnPath>> choose_output(Outline& outline) const;
  Result<std::set<ColumnPath>> add_computed_columns(Outline& outline) const;
  Result<> choose_late_columns(Outline& outline, const std::vector<ColumnPath>& stored) const;
  void push_down_limit(Outline& outline) const;
  Result<PlanNodePtr> scan(const Outline& outline) const;
  Result<PlanNodePtr> scan_vectors(const Outline& outline, FragmentList some, bool row_id,
                                   std::shared_ptr<const CandidateRows> found = {}) const;
  Result<PlanNodePtr> search(const Outline& outline) const;
  Result<PlanNodePtr> search(const Outline& outline, const TableIndex& index) const;
  Result<PlanNodePtr> index_candidates(const Outline& outline, const TableIndex& index, const Array& vectors,
                                       VectorQuery query) const;
  Result<PlanNodePtr> rank_exactly(PlanNodePtr rows, DistanceType distance, DistanceRange range) const;
  Result<PlanNodePtr> compare_few(const Outline& outline, const RowIdTreeMap& rows, DistanceType distance,
                                  DistanceRange range) const;
  Result<PlanNodePtr> search_text(const Outline& outline) const;
  uint64_t searched_rows() const;
  Result<PlanNodePtr> sort(PlanNodePtr rows, const Outline& outline) const;
};

// The context with the default memory pool for sorts, unless it has one.
TaskContext query_context(TaskContext context = {});

}  // namespace tamber
