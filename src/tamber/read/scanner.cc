#include "tamber/read/scanner.h"

#include <fmt/format.h>

#include <cmath>
#include <set>

#include "platform/base/settings.h"
#include "platform/engine/batches.h"
#include "platform/engine/count.h"
#include "platform/engine/filter.h"
#include "platform/engine/limit.h"
#include "platform/engine/project.h"
#include "platform/engine/run.h"
#include "platform/engine/sort.h"
#include "platform/engine/union.h"
#include "tamber-core/bfloat16.h"
#include "tamber-core/projection.h"
#include "tamber-linalg/vector_column.h"
#include "tamber/read/scan.h"
#include "tamber/read/search.h"
#include "tamber/read/take.h"

namespace tamber {
namespace {

// Narrower values (in bytes) are read before sort and limit: fetching single ones would cost more than reading all.
constexpr size_t kNarrow = 10;

// If a filter allows few rows, all of them are compared: that takes some milliseconds, and an index would miss most.
// These are 1,000 to 10,000 rows, depending on the bytes of their vectors, in not too many files. In a bucket each is a
// request.
constexpr uint64_t kFewBytes = 16 << 20, kFewFiles = 1000, kFewRequests = 16;

bool contains(const std::vector<std::string>& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

// Whether this is a virtual column, which no table stores. Without a text search, _score is an ordinary name.
bool is_virtual(std::string_view name, bool scores) {
  return name == kRowId || name == kRowAddress || name == kDistance || (scores && name == kScore);
}

// The part of the table's schema with these columns. Members of structs keep their order.
Result<SchemaPtr> select_columns(const SchemaPtr& table, const std::vector<ColumnPath>& paths) {
  Projection selected{table};
  selected.add(TRY(table->project(paths)));
  return std::make_shared<const Schema>(selected.to_schema());
}

bool is_narrow(const Field& field) {
  TypePtr type = field.type();
  return type->id == TypeId::Boolean || byte_width(*type).value_or(SIZE_MAX) < kNarrow;
}

// The number of live rows according to the manifest; nullopt if it doesn't say.
std::optional<uint64_t> recorded_rows(const Dataset& dataset, const std::vector<Fragment>& fragments) {
  uint64_t sum = 0;
  for (const Fragment& fragment : fragments) {
    auto rows = dataset.manifest()->writer_version ? fragment.live_rows() : std::nullopt;
    if (!rows) return std::nullopt;
    sum += *rows;
  }
  return sum;
}

// The query vector, converted to the item type of the column.
Result<ArrayPtr> query_vector(const Schema& table, const NearestQuery& query) {
  if (query.count == 0) return fail(kInvalidInput, "k must be positive");
  size_t length = query.vector->length;
  if (length == 0) return fail(kInvalidInput, "Query vector must have non-zero length");
  auto vectors = TRY(vector_type(table, query.column));
  if (vectors.in_lists ? length % vectors.dimension != 0 : length != vectors.dimension)
    return fail(kInvalidInput, fmt::format("query dim({}) doesn't match the column {} vector dim({})", length,
                                           query.column, vectors.dimension));
  ArrayPtr vector = query.vector;
  if (*vector->type != *vectors.item) {
    if (!is_floating(vectors.item->id))
      return fail(kInvalidInput, fmt::format("Column {} has element type {} and the query vector is {}", query.column,
                                             vectors.item->display(), vector->type->display()));
    vector = TRY(convert_items(vector, vectors.item));
  }
  if (has_holes(*vector)) return fail(kInvalidInput, "Query vector must not have null or NaN inside");
  return vector;
}

// The fragments that an index covers.
FragmentList covered_by(const Dataset& dataset, const TableIndex& index) {
  auto covered = std::make_shared<std::vector<Fragment>>();
  for (const Fragment& fragment : *dataset.manifest()->fragments)
    if (index.fragments.contains(static_cast<uint32_t>(fragment.id))) covered->push_back(fragment);
  return covered;
}

// Projection: the column of vectors first, then the others.
Result<PlanNodePtr> vectors_first(PlanNodePtr rows, const Schema& table, const std::string& vectors,
                                  std::vector<std::string> others) {
  std::vector<NamedExpression> columns;
  columns.push_back({TRY(bind_expression(column_path(table.exact_path(vectors)), *rows->schema())), vectors});
  for (std::string& name : others) {
    auto bound = TRY(bind_expression(column(name), *rows->schema()));
    columns.push_back({std::move(bound), std::move(name)});
  }
  return project(std::move(rows), std::move(columns));
}

}  // namespace

// The simplified filter.
struct Scanner::Condition {
  ExpressionPtr expression;  // null: all rows pass, or none if `never`
  bool never = false;

  std::vector<ColumnPath> columns(bool scores) const {
    auto paths = expression ? referenced_columns(*expression) : std::vector<ColumnPath>();
    std::erase_if(paths, [&](const ColumnPath& path) { return is_virtual(path[0], scores); });
    return paths;
  }
  bool reads(std::string_view column) const {
    return expression && std::ranges::any_of(referenced_columns(*expression),
                                             [&](const ColumnPath& path) { return path[0] == column; });
  }

  // The rows that pass.
  Result<PlanNodePtr> scan(const Dataset& dataset, ScanOptions options) const {
    if (expression) return scan_where(dataset, std::move(options), expression);
    PlanNodePtr all = scan_fragments(dataset, std::move(options));
    return never ? limit_rows(std::move(all), 0, 0) : all;
  }
};

// The decisions that a plan is built from.
struct Scanner::Outline {
  Condition prefilter = {};              // also the filter of a scan
  Condition postfilter = {};             // only after a search
  std::vector<std::string> output = {};  // names of virtual and computed columns, and dotted paths
  std::map<std::string, ExpressionPtr, std::less<>> computed = {};
  bool row_id = false, row_address = false;  // whether any step needs these columns
  SchemaPtr early = {};                      // columns that the source reads
  SchemaPtr late = {};                       // columns that are read at the end, for the remaining rows
  std::optional<RowRange> rows = {};         // limit pushdown: the source reads only these
  uint64_t skip = 0;
  std::optional<uint64_t> fetch = {};

  // How many rows the steps before OFFSET need to return; nullopt: all.
  std::optional<uint64_t> first_rows() const {
    if (!fetch) return std::nullopt;
    return *fetch > UINT64_MAX - skip ? UINT64_MAX : *fetch + skip;
  }
};

// A planner for expressions over the table's columns and the virtual ones. Scores exist only after a search.
Planner Scanner::planner(bool with_scores) const {
  auto fields = dataset.schema()->to_arrow()->fields;
  fields.push_back(row_id_field());
  fields.push_back(row_address_field());
  if (nearest && with_scores) fields.push_back(distance_field());
  if (text && with_scores) fields.push_back(score_field());
  return Planner(schema(std::move(fields)));
}

Result<Scanner::Condition> Scanner::condition() const {
  if (std::holds_alternative<std::monostate>(filter)) return Condition{};
  Planner planner = this->planner(!filter_first);
  const auto* given = std::get_if<ExpressionPtr>(&filter);
  ExpressionPtr parsed =
      given ? *given : TRY(planner.parse_filter(std::get<std::string>(filter), TrailingText::Ignore));
  ExpressionPtr simple = TRY(planner.optimize(parsed));
  for (const ColumnPath& path : referenced_columns(*simple))
    if (auto fields = dataset.schema()->path_to(path);
        !fields.empty() && fields[0]->storage_class == StorageClass::Blob)
      return fail(kNotSupported, "non-default storage columns cannot be used as filters");
  if (simple->kind != Expression::Kind::Literal) return Condition{std::move(simple)};
  TypeId type = simple->value->type->id;
  if (type != TypeId::Boolean && type != TypeId::Null)
    return fail(kInvalidInput, "Filter predicate must return BOOLEAN values, got " + simple->value->type->display());
  return Condition{nullptr, simple->value->is_null(0) || !simple->value->bits[0]};
}

// Returns the columns that the expressions read.
Result<std::set<ColumnPath>> Scanner::add_computed_columns(Outline& outline) const {
  std::set<ColumnPath> read;
  if (computed_columns.empty()) return read;
  Planner planner = this->planner(true);
  for (const auto& [name, sql] : computed_columns) {
    if (contains(outline.output, name)) return fail(kIo, "Duplicate column name: " + name);
    auto parsed = TRY(planner.optimize(TRY(planner.parse_expression(sql, TrailingText::Ignore))));
    for (ColumnPath& path : referenced_columns(*parsed)) read.insert(std::move(path));
    outline.output.push_back(name);
    outline.computed.emplace(name, std::move(parsed));
  }
  return read;
}

// Chooses the output columns. Returns the stored columns that they are made of.
Result<std::vector<ColumnPath>> Scanner::choose_output(Outline& outline) const {
  const Schema& table = *dataset.schema();
  std::vector<ColumnPath> stored;
  if (columns)
    outline.output = *columns;
  else
    for (const Field& field : table.fields)
      if (field.storage_class == StorageClass::Default) outline.output.push_back(field.name);
  std::set<std::string_view> names;
  for (const std::string& path : outline.output) {
    if (!names.insert(path).second) return fail(kIo, "Duplicate column name: " + path);
    if (!columns)
      stored.push_back({path});
    else if (table.field(path))
      stored.push_back(table.exact_path(path));
    else if (!is_virtual(path, text.has_value()) || (path == kDistance && !nearest))
      return fail(kSchemaError, fmt::format("Column {} does not exist", path));
  }
  std::set<ColumnPath> read = TRY(add_computed_columns(outline));
  for (const ColumnPath& path : read)
    if (!is_virtual(path[0], text.has_value())) stored.push_back(path);
  if (outline.output.empty() && !with_row_id && !with_row_address)
    return fail(kInvalidInput, "no columns were selected and with_row_id is false, there is nothing to scan");
  if (include_deleted_rows) {
    if (!with_row_id) return fail(kInvalidInput, "include_deleted_rows is set but with_row_id is false");
    if (nearest) return fail(kInvalidInput, "Cannot include deleted rows in a nearest neighbor search");
    if (text) return fail(kInvalidInput, "Cannot include deleted rows in an FTS search");
  }
  for (const auto& [name, flag] : {std::pair(kDistance, nearest.has_value()),
                                   {kScore, text.has_value()},
                                   {kRowId, with_row_id},
                                   {kRowAddress, with_row_address}})
    if (flag && !contains(outline.output, name)) outline.output.emplace_back(name);

  auto needs = [&](std::string_view name) {
    return contains(outline.output, name) || read.contains({std::string(name)}) ||
           std::ranges::find(ordering, name, &Ordering::column) != ordering.end();
  };
  outline.row_id = needs(kRowId) || outline.postfilter.reads(kRowId);
  outline.row_address = needs(kRowAddress);
  return stored;
}

// Late materialization: columns that only the output needs are read after filter, sort and limit, for the rows that are
// left. Narrow columns are not worth it, except after a search, which reads single rows anyway.
Result<> Scanner::choose_late_columns(Outline& outline, const std::vector<ColumnPath>& stored) const {
  const Schema& table = *dataset.schema();
  std::vector<ColumnPath> early = outline.postfilter.columns(text.has_value()), late;
  for (const Ordering& key : ordering) {
    if (is_virtual(key.column, text.has_value())) continue;
    if (!table.field(key.column)) return fail(kInvalidInput, fmt::format("Column {} does not exist", key.column));
    early.push_back(table.exact_path(key.column));
  }
  std::set<std::string> needed_early;
  for (const ColumnPath& path : early) needed_early.insert(path[0]);
  bool filtered = outline.prefilter.expression != nullptr, sorted = !ordering.empty();
  bool drops_rows = searches() || (filtered && (limit || sorted)) || (sorted && limit);
  // Late columns are fetched by row address, which deleted rows don't have.
  bool can_wait = drops_rows && !include_deleted_rows;
  for (const ColumnPath& path : stored) {
    bool now = !can_wait || needed_early.contains(path[0]) || (!searches() && is_narrow(*table.field(path[0])));
    (now ? early : late).push_back(path);
  }
  outline.early = TRY(select_columns(dataset.schema(), early));
  outline.late = TRY(select_columns(dataset.schema(), late));
  return {};
}

// Limit pushdown: a scan of all rows reads only those between offset and limit.
void Scanner::push_down_limit(Outline& outline) const {
  if (outline.prefilter.never || outline.postfilter.never) {
    outline.fetch = 0;
    return;
  }
  bool all_rows = !searches() && !outline.prefilter.expression && ordering.empty() && !include_deleted_rows;
  if (!all_rows || (offset == 0 && !limit)) return;
  auto count = recorded_rows(dataset, *(fragments ? fragments : dataset.manifest()->fragments));
  if (!count) return;
  uint64_t begin = std::min(offset, *count);
  outline.rows = RowRange{begin, begin + std::min(limit.value_or(UINT64_MAX), *count - begin)};
  outline.skip = 0;
  outline.fetch.reset();
}

Result<Scanner::Outline> Scanner::outline() const {
  Outline outline{.skip = offset, .fetch = limit};
  (searches() && !filter_first ? outline.postfilter : outline.prefilter) = TRY(condition());
  auto stored = TRY(choose_output(outline));
  TRY(choose_late_columns(outline, stored));
  push_down_limit(outline);
  return outline;
}

// Source of a plan: a scan of the early columns.
Result<PlanNodePtr> Scanner::scan(const Outline& outline) const {
  bool nothing = outline.early->fields.empty() && !outline.row_id;
  return outline.prefilter.scan(dataset,
                                {.projection = outline.early,
                                 .fragments = fragments,
                                 .rows = outline.rows,
                                 .limit = ordering.empty() ? outline.first_rows().value_or(UINT64_MAX) : UINT64_MAX,
                                 .batch_size = batch_size,
                                 .with_row_id = outline.row_id,
                                 .with_row_address = outline.row_address || !outline.late->fields.empty() || nothing,
                                 .keep_deleted = include_deleted_rows,
                                 .use_indexes = use_scalar_index,
                                 .io_buffer_bytes = io_buffer_size});
}

// The vectors of some fragments, with the address and, if wanted, the id of each row.
Result<PlanNodePtr> Scanner::scan_vectors(const Outline& outline, FragmentList some, bool row_id,
                                          std::shared_ptr<const CandidateRows> found) const {
  auto vectors = std::make_shared<const Schema>(TRY(dataset.schema()->project({nearest->column})));
  PlanNodePtr rows =
      TRY(outline.prefilter.scan(dataset, {.projection = vectors,
                                           .fragments = std::move(some),
                                           .found = std::move(found),
                                           .batch_size = batch_size,
                                           .max_batch_size = rows_of_batch(*vectors, dataset.store()->traits().remote),
                                           .with_row_id = row_id,
                                           .with_row_address = true}));
  std::vector<std::string> others{std::string(kRowAddress)};
  if (row_id) others.emplace_back(kRowId);
  return vectors_first(std::move(rows), *dataset.schema(), nearest->column, std::move(others));
}

// Source of a plan: vector search. Finds the rows by their vectors alone, and then reads the early columns. Uses an
// index if there is one for this distance type, otherwise compares all vectors.
Result<PlanNodePtr> Scanner::search(const Outline& outline) const {
  const Schema& table = *dataset.schema();
  ArrayPtr vector = TRY(query_vector(table, *nearest));
  if (nearest->use_index && !fragments)
    if (auto index = TRY(find_vector_index(dataset, nearest->column, nearest->distance)))
      return search(outline, *index);
  auto query = TRY(
      ColumnQuery::make(nearest->distance.value_or(DistanceType::L2), table.field(nearest->column)->type(), *vector));
  PlanNodePtr rows = TRY(scan_vectors(outline, fragments, outline.row_id));
  rows = add_distances(std::move(rows), 0, std::move(query), searched_rows(), nearest->range);
  rows = take_columns(dataset, top_k_by_distance(std::move(rows), searched_rows()), outline.early);
  return outline.postfilter.expression ? filter_rows(std::move(rows), outline.postfilter.expression) : rows;
}

// The nearest rows that the index finds, for each vector of the query.
Result<PlanNodePtr> Scanner::index_candidates(const Outline& outline, const TableIndex& index, const Array& vectors,
                                              VectorQuery query) const {
  size_t dimension = TRY(vector_type(*dataset.schema(), nearest->column)).dimension;
  const DistanceType distance = std::get<VectorParams>(index.parts[0].index->info.params).distance;
  std::vector<PlanNodePtr> plans;
  for (size_t at = 0; at < vectors.length; at += dimension) {
    PlanNodePtr allowed;
    CompareRows compare;
    if (outline.prefilter.expression) {
      allowed = TRY(outline.prefilter.scan(dataset, {.projection = std::make_shared<const Schema>(),
                                                     .fragments = covered_by(dataset, index),
                                                     .with_row_address = true}));
      // That compares rows with all vectors of the query, so the searches for the others have nothing to add.
      compare = [scanner = *this, outline, distance, range = DistanceRange{nearest->range.lower, query.range.upper},
                 first = at == 0](const RowIdTreeMap& rows) -> Result<PlanNodePtr> {
        PlanNodePtr few = TRY(scanner.compare_few(outline, rows, distance, range));
        return few && !first ? limit_rows(std::move(few), 0, 0) : few;
      };
    }
    query.vector = vectors.slice(at, dimension);
    PlanNodePtr ranked =
        rank_rows(index, query, std::move(allowed), nearest->max_partitions.value_or(UINT64_MAX), std::move(compare));
    plans.push_back(top_k_by_distance(std::move(ranked), query.count));
  }
  return union_all(std::move(plans));
}

// Compares vectors with the query, and returns the nearest rows by their exact distance. `rows` has the vectors and
// _rowaddr.
Result<PlanNodePtr> Scanner::rank_exactly(PlanNodePtr rows, DistanceType distance, DistanceRange range) const {
  const Schema& table = *dataset.schema();
  auto type = TRY(vector_type(table, nearest->column)).column;
  auto query = TRY(ColumnQuery::make(distance, type, *TRY(query_vector(table, *nearest))));
  rows = add_distances(std::move(rows), 0, std::move(query), searched_rows(), range);
  return top_k_by_distance(std::move(rows), searched_rows());
}

// The nearest of the rows that the prefilter let through, if these are few; otherwise null.
Result<PlanNodePtr> Scanner::compare_few(const Outline& outline, const RowIdTreeMap& rows, DistanceType distance,
                                         DistanceRange range) const {
  const auto width = byte_width(*dataset.schema()->field(nearest->column)->type());
  const uint64_t few = std::clamp<uint64_t>(kFewBytes / width.value_or(SIZE_MAX), 1000, 10'000);
  if (rows.size() > (dataset.store()->traits().remote ? kFewRequests : few)) return nullptr;
  if (rows.fragments().size() > kFewFiles) return nullptr;
  // Scans keep small fragments in the cache, but read them only as a whole. Opening each would take longer.
  const uint64_t small = (128 << 10) / width.value_or(SIZE_MAX);
  CandidateRows found{rows, {}};
  for (const Fragment& fragment : *dataset.manifest()->fragments) {
    auto id = static_cast<uint32_t>(fragment.id);
    if (!rows.find(id)) continue;
    if (fragment.physical_rows.value_or(UINT64_MAX) <= small)
      found.rows.insert_fragment(id);
    else
      found.exact.insert(id);
  }
  PlanNodePtr vectors =
      TRY(scan_vectors(outline, nullptr, false, std::make_shared<const CandidateRows>(std::move(found))));
  // An index lacks vectors that have no distance to others. For cosine these are at NaN, which lies in no range.
  if (distance == DistanceType::Cosine)
    range.lower = range.lower.value_or(-INFINITY);
  else
    vectors = drop_holes(std::move(vectors));
  return rank_exactly(std::move(vectors), distance, range);
}

// Vector search by an index. Distances from the index may be estimates. They are replaced by exact ones if the query
// asks for it (refine), if some fragments are not in the index and are searched beside it, and for multivectors.
Result<PlanNodePtr> Scanner::search(const Outline& outline, const TableIndex& index) const {
  const Schema& table = *dataset.schema();
  auto type = TRY(vector_type(table, nearest->column));
  ArrayPtr vector = TRY(query_vector(table, *nearest));
  if (nearest->refine == 0u) return fail(kInvalidInput, "Refine factor can not be zero");
  const auto& params = std::get<VectorParams>(index.parts[0].index->info.params);
  auto missing = std::make_shared<std::vector<Fragment>>();
  if (!nearest->only_indexed)
    for (const Fragment& fragment : *dataset.manifest()->fragments)
      if (!index.fragments.contains(static_cast<uint32_t>(fragment.id))) missing->push_back(fragment);

  bool exact = nearest->refine || !missing->empty() || type.in_lists;
  // The distance of a multivector depends on all of its vectors, so each query vector needs more candidates.
  uint64_t count = searched_rows();
  uint64_t factor = type.in_lists ? kMultivectorOverfetch.value() : nearest->refine.value_or(1);
  if (params.graph && nearest->ef_search && *nearest->ef_search / nearest->refine.value_or(1) < nearest->count)
    return fail(kIndexError, "ef must be greater than or equal to k");
  VectorQuery query{.count = count > UINT64_MAX / factor ? UINT64_MAX : count * factor,
                    .partitions = {0, std::min(nearest->partitions, nearest->max_partitions.value_or(UINT64_MAX))},
                    .ef_search = nearest->ef_search};
  if (!exact) query.range = nearest->range;
  std::vector<PlanNodePtr> attempts;
  auto add_attempt = [&]() -> Result<> {
    PlanNodePtr rows = TRY(index_candidates(outline, index, *vector, query));
    if (exact) {
      auto vectors = std::make_shared<const Schema>(TRY(table.project({nearest->column})));
      rows = take_columns(dataset, distinct_rows(std::move(rows)), vectors);
      rows = TRY(vectors_first(std::move(rows), table, nearest->column, {std::string(kRowAddress)}));
      rows = TRY(rank_exactly(std::move(rows), params.distance, {.lower = nearest->range.lower}));
    }
    attempts.push_back(std::move(rows));
    return {};
  };
  TRY(add_attempt());
  // With a lower bound, all candidates may be too near. Then try again with ten times as many, up to all rows.
  if (exact && nearest->range.lower)
    for (uint64_t all = TRY(dataset.count_rows()); query.count < all; TRY(add_attempt()))
      query.count = query.count > all / 10 ? all : query.count * 10;
  PlanNodePtr rows = first_with(std::move(attempts), count);
  if (!missing->empty()) {
    PlanNodePtr others =
        TRY(rank_exactly(TRY(scan_vectors(outline, missing, false)), params.distance, {.lower = nearest->range.lower}));
    rows = top_k_by_distance(union_all({std::move(rows), std::move(others)}), count);
  }
  if (exact && nearest->range.upper) {
    auto upper = literal(make_fixed(float32(), std::vector{*nearest->range.upper}));
    rows = TRY(filter_rows(std::move(rows), binary(Operator::Less, column(std::string(kDistance)), std::move(upper))));
  }
  if (outline.row_id) rows = add_row_ids(dataset, std::move(rows));
  rows = take_columns(dataset, std::move(rows), outline.early);
  return outline.postfilter.expression ? filter_rows(std::move(rows), outline.postfilter.expression) : rows;
}

// Source of a plan: full-text search, best rows first.
Result<PlanNodePtr> Scanner::search_text(const Outline& outline) const {
  if (nearest) return fail(kInvalidInput, "Cannot have both nearest and full text search");
  auto count = text_limit ? text_limit : outline.first_rows();
  PlanNodePtr rows = TRY(search_texts(dataset, *text, count, outline.prefilter.expression, fragments, wand_factor));
  if (outline.row_id) rows = add_row_ids(dataset, std::move(rows));
  rows = take_columns(dataset, std::move(rows), outline.early);
  return outline.postfilter.expression ? filter_rows(std::move(rows), outline.postfilter.expression) : rows;
}

// How many rows a vector search must find, including those that OFFSET skips.
uint64_t Scanner::searched_rows() const {
  return nearest->count > UINT64_MAX - offset ? UINT64_MAX : nearest->count + offset;
}

Result<PlanNodePtr> Scanner::sort(PlanNodePtr rows, const Outline& outline) const {
  std::vector<SortKey> keys;
  // Nested sort keys become temporary columns.
  std::vector<NamedExpression> with_keys;
  for (const auto& field : rows->schema()->fields)
    with_keys.push_back({TRY(bind_expression(column(field->name), *rows->schema())), field->name});
  for (const Ordering& key : ordering) {
    auto bound = TRY(bind_expression(column_path(dataset.schema()->exact_path(key.column)), *rows->schema()));
    size_t at = bound->column_index().value_or(with_keys.size());
    if (at == with_keys.size()) with_keys.push_back({std::move(bound), "sort key " + key.column});
    keys.push_back({at, key.descending, key.nulls_first});
  }
  return sort_plan(project(std::move(rows), std::move(with_keys)), std::move(keys), outline.first_rows());
}

Result<PlanNodePtr> Scanner::plan() const {
  Outline outline = TRY(this->outline());
  PlanNodePtr rows = TRY(nearest ? search(outline) : text ? search_text(outline) : scan(outline));
  if (!ordering.empty()) rows = TRY(sort(std::move(rows), outline));
  rows = limit_rows(std::move(rows), outline.skip, outline.fetch);
  rows = take_columns(dataset, std::move(rows), outline.late);
  if (outline.computed.empty() && std::ranges::equal(rows->schema()->fields, outline.output, {}, &ArrowField::name))
    return rows;
  std::vector<NamedExpression> result;
  for (const std::string& name : outline.output) {
    auto computed = outline.computed.find(name);
    auto expression =
        computed != outline.computed.end() ? computed->second : column_path(dataset.schema()->exact_path(name));
    result.push_back({TRY(bind_expression(expression, *rows->schema())), name});
  }
  return project(std::move(rows), std::move(result));
}

TaskContext query_context(TaskContext context) {
  if (!context.memory && !environment(kNoSpilling)) context.memory = query_memory();
  return context;
}

Result<BatchStreamPtr> Scanner::stream(const TaskContext& context) const {
  auto rows = TRY(run_plan(*TRY(plan()), query_context(context)));
  if (!strict_batch_size) return rows;
  uint64_t exactly = batch_size ? kScanBatchRows.value_or(*batch_size) : kScanBatchRows.value();
  return rebatch(std::move(rows), std::max<uint64_t>(exactly, 1));
}

Result<bool> Scanner::selects_all() const {
  Condition condition = TRY(this->condition());
  return !condition.expression && !condition.never;
}

Result<uint64_t> Scanner::count() const {
  Condition condition = TRY(this->condition());
  if (condition.never) return 0;
  const FragmentList& list = fragments ? fragments : dataset.manifest()->fragments;
  if (!condition.expression) {
    if (auto rows = recorded_rows(dataset, *list)) return *rows;
    if (!fragments) return dataset.count_rows();
  }
  // Count the rows by scanning them.
  ScanOptions scan{
      .projection = std::make_shared<const Schema>(), .fragments = list, .with_row_address = !condition.expression};
  PlanNodePtr plan = TRY(condition.scan(dataset, std::move(scan)));
  auto stream = TRY(run_plan(*count_rows(std::move(plan))));
  auto row = TRY(stream->next());
  return static_cast<uint64_t>(row->column<int64_t>(0)[0]);
}

}  // namespace tamber
