#include "tamberdb/search.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cmath>

#include "platform/arrow/batch.h"
#include "platform/arrow/compute.h"
#include "platform/engine/run.h"
#include "tamber-linalg/vector_column.h"
#include "tamber/read/blobs.h"
#include "tamber/read/take.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

Error many_vector_columns(const std::vector<std::string>& names) {
  return Error(kSchema, fmt::format("More than one vector columns found, please specify which column to create "
                                    "index or query: [\"{}\"]",
                                    fmt::join(names, "\", \"")));
}

Result<std::string> find_vector_column(const Schema& schema, size_t dimension) {
  std::vector<std::string> names;
  for (const Field& field : schema.fields)
    if (vector_dimension(*field.type()) == dimension) names.push_back(field.name);
  if (names.empty())
    return fail(kInvalidInput,
                fmt::format("No vector column found to match with the query vector dimension: {}", dimension));
  if (names.size() > 1) return std::unexpected(many_vector_columns(names));
  return names[0];
}

// `items`: one query vector, or several end to end for a column of lists of vectors.
Result<NearestQuery> nearest_query(const VectorType& type, const SearchRequest& request, std::vector<float> items) {
  // Cut to whole numbers, a short vector would have no direction.
  if (type.item->id == TypeId::Int8 && std::ranges::any_of(items, [](float x) { return x != std::trunc(x); }))
    return fail(kInvalidInput, "vectors of Int8 can't be searched with fractions");
  ArrayPtr vector = make_fixed(float32(), std::move(items));
  // Columns of bytes need a query vector of bytes.
  if (type.item->id == TypeId::UInt8 || type.item->id == TypeId::Int8) {
    auto bytes = cast(vector, type.item);
    if (!bytes) return std::unexpected(bytes.error().as(kArrow));
    vector = *std::move(bytes);
  }
  // A limit of 0 returns no rows, but the query is still validated.
  uint64_t count = std::max<uint64_t>(request.limit.value_or(10), 1);
  return NearestQuery{.column = *request.vector_column,
                      .vector = std::move(vector),
                      .count = count,
                      .distance = request.distance_type,
                      .range = {request.lower_bound, request.upper_bound},
                      .use_index = request.use_index || request.fast_search,
                      .partitions = request.minimum_nprobes,
                      .max_partitions = request.maximum_nprobes,
                      .refine = request.refine_factor,
                      .ef_search = request.ef,
                      .only_indexed = request.fast_search};
}

// Runs several searches in parallel. Returns their rows in the order of the searches, with a column query_index.
class SearchEach final : public PlanNode {
 public:
  explicit SearchEach(std::vector<PlanNodePtr> searches) : searches_(std::move(searches)) {
    auto fields = searches_[0]->schema()->fields;
    fields.push_back(field("query_index", int32(), false));
    schema_ = platform::schema(std::move(fields), searches_[0]->schema()->metadata);
  }
  std::string describe() const override { return fmt::format("SearchEach: queries={}", searches_.size()); }
  const ArrowSchemaPtr& schema() const override { return schema_; }
  std::span<const PlanNodePtr> inputs() const override { return searches_; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    return run_parallel(schema_, std::make_unique<Tasks>(schema_, searches_, context));
  }

 private:
  struct Tasks final : BatchTasks {
    Tasks(ArrowSchemaPtr schema, std::vector<PlanNodePtr> searches, TaskContext context)
        : schema(std::move(schema)), searches(std::move(searches)), context(std::move(context)) {}

    Result<std::optional<BatchWork>> next() override {
      if (at == searches.size()) return std::nullopt;
      return BatchWork([schema = schema, search = searches[at], context = context,
                        index = static_cast<int32_t>(at++)]() -> Result<BatchStep> {
        return next_batch(TRY(search->execute(context)), index, schema);
      });
    }

    // The next rows of one search: mostly all of them.
    static Result<BatchStep> next_batch(BatchStreamPtr rows, int32_t index, const ArrowSchemaPtr& schema) {
      std::vector<RecordBatch> batches;
      size_t bytes = 0;
      while (rows && bytes < kMaxFoundBytes) {
        if (auto batch = TRY(rows->next())) {
          bytes += sliced_size(*batch);
          batches.push_back(std::move(*batch));
        } else {
          rows = nullptr;
        }
      }
      if (batches.empty()) return make_empty(schema);
      RecordBatch batch = TRY(concat(batches[0].schema, batches));
      batch.columns.push_back(make_fixed(int32(), std::vector<int32_t>(batch.num_rows, index)));
      batch.schema = schema;
      if (!rows) return batch;
      return BatchStep(std::move(batch), [rows = std::move(rows), index, schema]() mutable {
        return next_batch(std::move(rows), index, schema);
      });
    }

    ArrowSchemaPtr schema;
    std::vector<PlanNodePtr> searches;
    TaskContext context;
    size_t at = 0;
  };

  std::vector<PlanNodePtr> searches_;
  ArrowSchemaPtr schema_;
};

// The time limit of a search, which starts with the first call of run().
class TimeLimit {
 public:
  explicit TimeLimit(std::optional<std::chrono::nanoseconds> limit) : limit_(limit) {}

  // Cancels the work when the time has passed.
  template <class Work>
  std::invoke_result_t<Work> run(Work&& work) {
    if (!limit_) return work();
    if (!stop_) stop_ = Stop::within(*limit_);
    if (is_over()) return fail(kTimeIsUp, text());
    CancellationScope under({Stop::current().asked, std::min(Stop::current().deadline, stop_->deadline)});
    auto result = work();
    if (!result && is_over()) return fail(kTimeIsUp, text());
    return result;
  }

 private:
  bool is_over() const { return std::chrono::steady_clock::now() >= stop_->deadline; }
  std::string text() const {
    return fmt::format("Query timeout after {} ms",
                       std::chrono::duration_cast<std::chrono::milliseconds>(*limit_).count());
  }

  std::optional<std::chrono::nanoseconds> limit_;
  std::optional<Stop> stop_;
};

// Executes a plan under a time limit, from the first call of next() on.
class LimitedStream final : public BatchStream {
 public:
  LimitedStream(PlanNodePtr plan, std::chrono::nanoseconds timeout) : plan_(std::move(plan)), limit_(timeout) {}
  const ArrowSchemaPtr& schema() const override { return plan_->schema(); }

  Result<std::optional<RecordBatch>> next() override {
    if (ended_) return std::nullopt;
    auto batch = limit_.run([&]() -> Result<std::optional<RecordBatch>> {
      if (!stream_) stream_ = TRY(run_plan(*plan_, query_context()));
      return stream_->next();
    });
    ended_ = !batch || !*batch;
    if (ended_) stream_ = nullptr;
    return batch;
  }

 private:
  PlanNodePtr plan_;
  TimeLimit limit_;
  BatchStreamPtr stream_;
  bool ended_ = false;
};

bool is_hybrid(const SearchRequest& request) { return !request.query_vectors.empty() && request.text_query; }

// Splits a hybrid search into its vector search and its text search.
Result<std::pair<SearchRequest, SearchRequest>> split(const SearchRequest& request) {
  if (request.query_vectors.size() > 1) return fail(kInvalidInput, "a hybrid search has one query vector");
  SearchRequest vectors = request, texts = request;
  vectors.text_query.reset();
  texts.query_vectors.clear();
  for (SearchRequest* search : {&vectors, &texts}) {
    search->with_row_id = true;
    search->offset = 0;  // applied after ranking
    uint64_t limit = request.limit.value_or(10);
    search->limit = limit > UINT64_MAX - request.offset ? UINT64_MAX : limit + request.offset;
  }
  return std::pair(std::move(vectors), std::move(texts));
}

Result<RecordBatch> search_both(const Dataset& dataset, const SearchRequest& request) {
  auto [vectors, texts] = TRY(split(request));
  auto find = [&](const SearchRequest& one) -> Result<RecordBatch> {
    auto stream = TRY(run_plan(*TRY(plan_search(dataset, one)), query_context()));
    auto batches = TRY(collect(*stream));
    return batches.empty() ? make_empty(stream->schema()) : concat(stream->schema(), batches);
  };
  Task<RecordBatch> matching(jobs(), [&] { return find(texts); });
  RecordBatch by_vector = TRY(find(vectors));
  RecordBatch by_text = TRY(matching.wait());
  HybridOptions options{request.normalization, request.reranker, vectors.limit, request.with_row_id};
  RecordBatch ranked = TRY(rank_together(query_text(*request.text_query), by_vector, by_text, options));
  size_t skipped = std::min<uint64_t>(request.offset, ranked.num_rows);
  return ranked.slice(skipped, ranked.num_rows - skipped);
}

}  // namespace

size_t SearchResult::num_rows() const {
  size_t sum = 0;
  for (const RecordBatch& batch : batches) sum += batch.num_rows;
  return sum;
}

Result<SearchRequest> embed_query(const Schema& schema, SearchRequest request,
                                  const EmbeddingFunctionRegistry& functions) {
  if (!request.text_to_embed) return request;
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
  auto function = TRY(functions.get(embeddings[0].function));
  request.query_vectors.push_back(TRY(embed_text(*request.text_to_embed, source ? source->type() : utf8(), *function)));
  request.vector_column = embeddings[0].column();
  request.text_to_embed.reset();
  return request;
}

Result<PlanNodePtr> plan_search(const Dataset& dataset, const SearchRequest& given) {
  SearchRequest request = given;
  Scanner scanner{TRY(describe_blobs(dataset))};
  const Schema& schema = *scanner.dataset.schema();
  scanner.columns = request.columns;
  scanner.computed_columns = request.computed_columns;
  if (request.filter) scanner.filter = *request.filter;
  scanner.text = request.text_query;
  scanner.text_limit = request.text_limit;
  scanner.wand_factor = request.wand_factor;
  scanner.filter_first = request.prefilter;
  scanner.offset = request.offset;
  scanner.limit = request.limit;
  scanner.with_row_id = request.with_row_id;
  scanner.batch_size = request.batch_size;
  auto& queries = request.query_vectors;
  if (queries.empty()) return scanner.plan();

  if (!request.vector_column) request.vector_column = TRY(find_vector_column(schema, queries[0].size()));
  auto type = TRY(vector_type(schema, *request.vector_column));
  if (type.in_lists && queries.size() > 1) {
    for (const auto& query : queries)
      if (query.size() != type.dimension)
        return fail(kInvalidInput, fmt::format("query vectors of {} and {} items", type.dimension, query.size()));
    std::vector<float> all;
    for (const auto& query : queries) all.insert(all.end(), query.begin(), query.end());
    queries = {std::move(all)};
  }
  std::vector<PlanNodePtr> searches;
  for (auto& query : queries) {
    scanner.nearest = TRY(nearest_query(type, request, std::move(query)));
    searches.push_back(TRY(scanner.plan()));
  }
  if (searches.size() == 1) return std::move(searches[0]);
  return std::make_shared<const SearchEach>(std::move(searches));
}

Result<BatchStreamPtr> start_search(const Dataset& dataset, const SearchRequest& request) {
  if (is_hybrid(request)) {
    auto ranked = TRY(TimeLimit(request.timeout).run([&] { return search_both(dataset, request); }));
    return stream_of(ranked.schema, {ranked});
  }
  PlanNodePtr plan = TRY(plan_search(dataset, request));
  if (!request.timeout) return run_plan(*plan, query_context());
  return std::make_unique<LimitedStream>(std::move(plan), *request.timeout);
}

Result<std::string> explain_plan(const Dataset& dataset, const SearchRequest& request) {
  if (!is_hybrid(request)) return describe_plan(*TRY(plan_search(dataset, request)));
  auto [vectors, texts] = TRY(split(request));
  return TRY(explain_plan(dataset, vectors)) + TRY(explain_plan(dataset, texts));
}

Result<std::string> analyze_plan(const Dataset& dataset, const SearchRequest& request) {
  if (!is_hybrid(request)) return platform::analyze_plan(*TRY(plan_search(dataset, request)), query_context());
  auto [vectors, texts] = TRY(split(request));
  return TRY(analyze_plan(dataset, vectors)) + TRY(analyze_plan(dataset, texts));
}

}  // namespace tamber::db
