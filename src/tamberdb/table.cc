#include "tamberdb/table.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cmath>

#include "platform/arrow/compute.h"
#include "platform/base/log.h"
#include "tamber-linalg/vector_column.h"
#include "tamber/commit/commit.h"
#include "tamber/read/blobs.h"
#include "tamber/write/delete.h"
#include "tamber/write/update.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

Error many_vector_columns(const std::vector<std::string>& names) {
  return Error(kSchema, fmt::format("More than one vector columns found, please specify which column to create "
                                    "index or query: [\"{}\"]",
                                    fmt::join(names, "\", \"")));
}

Result<std::string> vector_column(const Schema& schema, size_t dimension) {
  std::vector<std::string> names;
  for (const Field& field : schema.fields)
    if (vector_dimension(*field.type()) == dimension) names.push_back(field.name);
  if (names.empty())
    return fail(kInvalidInput,
                fmt::format("No vector column found to match with the query vector dimension: {}", dimension));
  if (names.size() > 1) return std::unexpected(many_vector_columns(names));
  return names[0];
}

// Who drops a column leaves its definition behind.
Result<std::vector<Embedding>> embeddings_of(const Schema& schema) {
  std::vector<Embedding> embeddings;
  for (auto& definition : TRY(column_definitions(*schema.to_arrow())))
    if (definition && schema.field(definition->column())) embeddings.push_back(*std::move(definition));
  return embeddings;
}

Result<NearestQuery> nearest_query(const Schema& schema, const SearchRequest& request) {
  std::string column =
      request.vector_column ? *request.vector_column : TRY(vector_column(schema, request.vector->size()));
  ArrayPtr vector = make_fixed(float32(), *request.vector);
  // Vectors of bits come as bytes.
  auto type = TRY(reported(vector_type(schema, column)));
  if (type.item->id == TypeId::UInt8) {
    auto bytes = cast(vector, type.item);
    if (!bytes) return std::unexpected(bytes.error().as(kArrow));
    vector = *std::move(bytes);
  }
  // Who asks for no rows gets none, but only if the rest of the query is right.
  uint64_t count = std::max<uint64_t>(request.limit.value_or(10), 1);
  return NearestQuery{.column = std::move(column),
                      .vector = std::move(vector),
                      .count = count,
                      .distance = request.distance,
                      .partitions = request.partitions,
                      .only_indexed = request.only_indexed};
}

// The field that an index is wanted for.
Result<const Field*> indexed_field(const Schema& schema, const std::string& column) {
  if (const Field* field = schema.field(column)) return field;
  std::vector<std::string> names;
  for (const Field& field : schema.fields) names.push_back(field.name);
  return fail(kArrow, fmt::format("Schema error: Unable to get field named \"{}\". Valid fields: {}", column, names));
}

// One search, for vectors or texts, or neither.
Result<Scanner> scanner(const Dataset& dataset, const SearchRequest& request) {
  Scanner scanner{dataset};
  scanner.columns = request.columns;
  scanner.limit = request.limit;
  if (request.filter) scanner.filter = *request.filter;
  if (request.vector) scanner.nearest = TRY(nearest_query(*dataset.schema(), request));
  scanner.text = request.text;
  scanner.filter_first = request.filter_first;
  scanner.with_row_id = request.with_row_id;
  return scanner;
}

}  // namespace

std::string_view index_type_name(std::string_view type) {
  constexpr std::pair<std::string_view, std::string_view> names[] = {
      {"BTree", "BTREE"}, {"Bitmap", "BITMAP"}, {"LabelList", "LABEL_LIST"}, {"Inverted", "FTS"}, {"NGram", "NGRAM"}};
  auto found = std::ranges::find(names, type, &std::pair<std::string_view, std::string_view>::first);
  return found == std::end(names) ? type : found->second;
}

Result<Dataset> Table::current() {
  std::unique_lock lock(mutex_);
  Dataset dataset = dataset_;
  auto now = std::chrono::steady_clock::now();
  if (pinned_ || !check_interval_ || now - loaded_ < *check_interval_) return dataset;
  lock.unlock();
  Dataset latest = TRY(reported(dataset.latest()));
  install(latest, dataset);
  lock.lock();
  // While nothing is new everybody looks, so that a change shows at once after a quiet time.
  if (latest.manifest() != dataset.manifest()) loaded_ = std::max(loaded_, now);
  return dataset_;
}

void Table::install(Dataset dataset, const Dataset& before) {
  std::lock_guard lock(mutex_);
  if (pinned_) return;
  // Somebody else may have moved on further meanwhile. If nobody did, an older version is that of a new table, made in
  // the place of one that was dropped.
  if (dataset_.manifest() == before.manifest() || dataset.version() > dataset_.version()) dataset_ = std::move(dataset);
}

void Table::pin(Dataset dataset, bool pinned) {
  std::lock_guard lock(mutex_);
  dataset_ = std::move(dataset);
  pinned_ = pinned;
  loaded_ = std::chrono::steady_clock::now();
}

Result<Dataset> Table::writable() {
  {
    std::lock_guard lock(mutex_);
    if (pinned_) return fail(kInvalidInput, "table cannot be modified when a specific version is checked out");
  }
  return current();
}

template <class Write>
Result<> Table::write(Write&& write, const RetryLimits& limits) {
  std::lock_guard lock(writer_);
  const Dataset before = TRY(writable());
  // It would fail in the end, but leave a folder that looks like a table.
  TRY(reported(before.check_not_dropped()));
  Dataset newest = before;
  Result<Dataset> written = write_to_newest(newest, limits, write);
  if (written) {
    install(*std::move(written), before);
    return {};
  }
  // The next write through this table must not start from before the other's.
  const Error& error = written.error();
  if (is_conflict(error) || error.is(kTooMuchWriteContention)) {
    TRY(reported(newest.check_not_dropped()));
    install(TRY(reported(newest.latest())), before);
  }
  return std::unexpected(database_error(error));
}

Result<> Table::optimize_indices(const OptimizeOptions& options) {
  std::string names = options.index_names ? fmt::format("Some({})", *options.index_names) : "None";
  log(LogLevel::Info, "tamberdb::table",
      "TamberDB: optimizing indices: OptimizeOptions {{ num_indices_to_merge: {}, index_names: {}, retrain: {} }}",
      options.num_indices_to_merge, names, options.retrain);
  return write([&](const Dataset& dataset) { return tamber::optimize_indices(dataset, options); });
}

Result<OptimizeOutcome> Table::optimize() {
  OptimizeOutcome outcome{TRY(compact_files({})), TRY(clean_up({}))};
  TRY(optimize_indices({}));
  return outcome;
}

Result<RemovalStats> Table::clean_up(const CleanupOptions& options) {
  std::lock_guard lock(writer_);
  return reported(cleanup_old_versions(TRY(writable()), options));
}

Result<> Table::checkout(uint64_t version) {
  pin(TRY(reported(TRY(current()).checkout(version))), true);
  return {};
}

Result<> Table::checkout(const std::string& tag) { return checkout(TRY(reported(TRY(tags()).version(tag)))); }

Result<> Table::checkout_latest() {
  Dataset before = TRY(current());
  Dataset latest = TRY(reported(before.latest()));
  {
    std::lock_guard lock(mutex_);
    pinned_ = false;
  }
  install(std::move(latest), before);
  return {};
}

Result<> Table::restore() {
  std::lock_guard writer(writer_);
  Dataset old = TRY(current());
  {
    std::lock_guard lock(mutex_);
    if (!pinned_) return fail(kInvalidInput, "you must run checkout before running restore");
  }
  uint64_t newest = TRY(reported(old.latest_version()));
  pin(TRY(reported(commit(old, {newest, op::Restore{old.version()}}))), false);
  return {};
}

Result<std::vector<VersionInfo>> Table::versions() { return reported(TRY(current()).versions()); }

Result<Tags> Table::tags() { return Tags(TRY(current())); }

Result<ArrowSchemaPtr> Table::schema() { return TRY(current()).schema()->to_arrow(); }

Result<SearchRequest> Table::with_vector(const Schema& schema, SearchRequest request) const {
  auto embeddings = TRY(embeddings_of(schema));
  if (request.vector_column)
    std::erase_if(embeddings, [&](const Embedding& one) { return one.column() != *request.vector_column; });
  if (embeddings.empty()) return fail(kInvalidInput, "No embedding column found to search with a text");
  if (embeddings.size() > 1) {
    std::vector<std::string> names;
    for (const Embedding& embedding : embeddings) names.push_back(embedding.column());
    return std::unexpected(many_vector_columns(names));
  }
  const Field* source = schema.field(embeddings[0].source);
  auto function = TRY(functions_->get(embeddings[0].function));
  request.vector = TRY(embed_text(*request.embedded_text, source ? source->type() : utf8(), *function));
  request.vector_column = embeddings[0].column();
  request.embedded_text.reset();
  return request;
}

// A plain search, or a hybrid one over a single version.
Result<BatchStreamPtr> Table::start_search(const Dataset& current, const SearchRequest& request) const {
  Dataset dataset = TRY(describe_blobs(current));
  if (request.embedded_text) return start_search(current, TRY(with_vector(*dataset.schema(), request)));
  if (!request.vector || !request.text) return TRY(scanner(dataset, request)).stream();

  SearchRequest vectors = request, texts = request;
  vectors.text.reset();
  texts.vector.reset();
  vectors.with_row_id = texts.with_row_id = true;
  texts.limit = request.limit.value_or(10);  // as for vectors
  auto find = [&](const SearchRequest& one) -> Result<RecordBatch> {
    auto stream = TRY(TRY(scanner(dataset, one)).stream());
    auto batches = TRY(collect(*stream));
    return batches.empty() ? make_empty(stream->schema()) : concat(stream->schema(), batches);
  };
  Task<RecordBatch> matching(jobs(), [&] { return find(texts); });
  RecordBatch by_vector = TRY(find(vectors));
  RecordBatch by_text = TRY(matching.wait());
  HybridOptions options{request.by_rank, request.reranker, request.limit, request.with_row_id};
  RecordBatch ranked = TRY(rank_together(query_text(*request.text), by_vector, by_text, options));
  return stream_of(ranked.schema, {ranked});
}

// Nothing else may tell a table that others have cleaned up the version that it is at.
template <class Read>
std::invoke_result_t<Read, const Dataset&> Table::read(Read&& read) {
  Dataset dataset = TRY(current());
  auto result = read(dataset);
  if (result || !was_cleaned_up(dataset, result.error())) return result;
  TRY(dataset.check_not_dropped());
  install(TRY(dataset.latest()), dataset);
  return read(TRY(current()));
}

Result<BatchStreamPtr> Table::search(const SearchRequest& request) {
  return reported(start_search(TRY(current()), request));
}

Result<FoundRows> Table::find(const SearchRequest& request) {
  bool running = false;
  auto found = read([&](const Dataset& dataset) -> Result<FoundRows> {
    running = false;
    auto stream = TRY(start_search(dataset, request));
    running = true;
    auto batches = TRY(collect(*stream));
    return FoundRows{stream->schema(), std::move(batches)};
  });
  // Whatever ends a query that runs is a failure to read.
  if (!found && running) return std::unexpected(database_error(Error(kIo, "", found.error().display())));
  return reported(std::move(found));
}

Result<uint64_t> Table::count_rows(const std::optional<std::string>& filter) {
  return reported(read([&](const Dataset& dataset) -> Result<uint64_t> {
    Scanner scanner{TRY(describe_blobs(dataset))};
    if (filter) scanner.filter = *filter;
    return scanner.count();
  }));
}

Result<> Table::add(const ArrowSchemaPtr& schema, std::vector<RecordBatch> rows, WriteMode mode) {
  return write([&](const Dataset& dataset) -> Result<Dataset> {
    auto embeddings = TRY(embeddings_of(*dataset.schema()));
    auto stream = TRY(with_embeddings(stream_of(schema, rows), embeddings, *functions_));
    return insert(dataset, *stream, {.mode = mode});
  });
}

Result<> Table::create_index(const IndexRequest& request) {
  return write([&](const Dataset& dataset) -> Result<Dataset> {
    const Field* field = TRY(indexed_field(*dataset.schema(), request.column));
    TypePtr type = field->type();
    // Texts from JavaScript mostly come with a dictionary.
    TypeId id = type->id == TypeId::Dictionary ? type->value->id : type->id;
    bool has_btree = id == TypeId::Boolean || id == TypeId::Utf8 || id == TypeId::FixedSizeBinary || is_integer(id) ||
                     is_floating(id) || (is_temporal(id) && id != TypeId::Duration);
    if (request.kind == "BTree" && !has_btree)
      return fail(kSchema, fmt::format("A BTree index cannot be created on the field `{}` which has data type {}",
                                       request.column, type->display()));
    return tamber::create_index(dataset, request);
  });
}

Result<std::optional<IndexStatistics>> Table::index_statistics(const std::string& name) {
  auto found = tamber::index_statistics(TRY(current()), name);
  if (!found && found.error().is(kIndexNotFound)) return std::nullopt;
  return TRY(reported(std::move(found)));
}

Result<> Table::create_index(const VectorIndexRequest& request) {
  return write([&](const Dataset& dataset) -> Result<Dataset> {
    const Field* field = TRY(indexed_field(*dataset.schema(), request.column));
    auto vectors = vector_type(field->type());
    if (!vectors)
      return fail(kInvalidInput, fmt::format("An IVF PQ index cannot be created on the column `{}` which has data type "
                                             "{}",
                                             request.column, field->type()->display()));
    auto roots =
        static_cast<uint32_t>(std::min(std::sqrt(static_cast<double>(TRY(dataset.count_rows()))), 4294967295.0));
    size_t dimension = vectors->dimension;
    size_t parts = dimension % 16 == 0 ? dimension / 16 : dimension % 8 == 0 ? dimension / 8 : 1;
    if (!request.sub_vectors && parts == 1 && dimension % 8 != 0)
      log_warning("tamberdb::index::vector",
                  "The dimension of the vector is not divisible by 8 or 16, which may cause "
                  "performance degradation in PQ");
    VectorParams params{.distance = request.distance,
                        .partitions = request.partitions.value_or(std::max(roots, 1u)),
                        .sub_vectors = request.sub_vectors.value_or(static_cast<uint32_t>(parts)),
                        .word_iterations = request.iterations};
    return tamber::create_index(
        dataset, {.column = request.column, .kind = "Vector", .params = params, .replace = request.replace});
  });
}

Result<> Table::remove(const std::string& condition) {
  return write([&](const Dataset& dataset) { return delete_rows(dataset, condition); });
}

Result<uint64_t> Table::update(const std::optional<std::string>& condition,
                               const std::vector<std::pair<std::string, std::string>>& values) {
  if (values.empty()) return fail(kInvalidInput, "at least one column must be specified in an update operation");
  uint64_t changed = 0;
  TRY(write([&](const Dataset& dataset) -> Result<Dataset> {
    auto updated = TRY(update_rows(dataset, condition, values));
    changed = updated.num_rows;
    return std::move(updated.dataset);
  }));
  return changed;
}

Result<> Table::merge_insert(const ArrowSchemaPtr& schema, std::vector<RecordBatch> rows,
                             const MergeInsertOptions& options) {
  // It is repeated below, by the options' limits.
  return write(
      [&](const Dataset& dataset) -> Result<Dataset> {
        return TRY(tamber::merge_insert(dataset, schema, rows, options)).dataset;
      },
      {.conflicts = 0});
}

Result<CompactionMetrics> Table::compact_files(const CompactionOptions& options) {
  CompactionMetrics metrics;
  TRY(write([&](const Dataset& dataset) -> Result<Dataset> {
    auto compacted = TRY(tamber::compact_files(dataset, options));
    metrics = compacted.metrics;
    return std::move(compacted.dataset);
  }));
  return metrics;
}

Result<> Table::add_columns(const std::vector<std::pair<std::string, std::string>>& columns) {
  return write([&](const Dataset& dataset) { return tamber::add_columns(dataset, columns); });
}

Result<> Table::add_columns(const ColumnFunction& function) {
  return write([&](const Dataset& dataset) { return tamber::add_columns(dataset, function); });
}

Result<> Table::add_columns(const ArrowSchema& nulls) {
  return write([&](const Dataset& dataset) { return tamber::add_columns(dataset, nulls); });
}

Result<> Table::alter_columns(const std::vector<ColumnChange>& changes) {
  return write([&](const Dataset& dataset) { return tamber::alter_columns(dataset, changes); });
}

Result<> Table::drop_columns(const std::vector<std::string>& columns) {
  return write([&](const Dataset& dataset) { return tamber::drop_columns(dataset, columns); });
}

}  // namespace tamber::db
