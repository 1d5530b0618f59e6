#include "tamber/read/search.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/arrow/compute.h"
#include "tamber-core/projection.h"
#include "tamber-linalg/nearest.h"
#include "tamber-linalg/vector_column.h"
#include "tamber/read/scan.h"

namespace tamber {
namespace {

// Searches all parts of an index, and more partitions of them as long as there are too few rows.
class RankStream final : public BatchStream {
 public:
  RankStream(TableIndex index, RankQuery query, PlanNodePtr allowed, uint64_t max_partitions, CompareRows compare,
             ArrowSchemaPtr schema, TaskContext context)
      : index_(std::move(index)),
        query_(std::move(query)),
        allowed_(std::move(allowed)),
        max_partitions_(max_partitions),
        compare_(std::move(compare)),
        schema_(std::move(schema)),
        context_(std::move(context)) {}
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    if (!begun_) {
      begun_ = true;
      RowSet rows;
      if (allowed_) {
        rows = std::make_shared<const RowIdTreeMap>(TRY(collect_rows(*allowed_, context_)));
        num_allowed_ = *rows->size();
        if (PlanNodePtr few = compare_ ? TRY(compare_(*rows)) : nullptr) {
          found_ = num_allowed_;  // no partition is needed
          stream_ = TRY(few->execute(context_));
          return next();
        }
      }
      for (const IndexPart& part : index_.parts) allowed_in_part_.push_back(part.moves->before(rows));
      TRY(start_search());
    }
    while (stream_) {
      auto batch = TRY(stream_->next());
      if (batch) {
        found_ += batch->num_rows;
        return batch;
      }
      stream_ = nullptr;
      if (choose_more_partitions()) TRY(start_search());
    }
    return std::nullopt;
  }

 private:
  Result<> start_search() {
    std::vector<BatchTasksPtr> parts;
    for (size_t i = 0; i < index_.parts.size(); ++i) {
      const RowMovesPtr& moves = index_.parts[i].moves;
      std::visit([&](auto& query) { query.moves = moves->may_reorder() ? moves : nullptr; }, query_);
      auto tasks = TRY(index_.parts[i].index->rank(query_, allowed_in_part_[i], context_));
      parts.push_back(map_tasks(std::move(tasks),
                                [moves, schema = schema_](RecordBatch batch) { return remap(batch, *moves, schema); }));
    }
    stream_ = run_parallel(schema_, chain_tasks(std::move(parts)));
    return {};
  }

  // Replaces the row addresses or ids in the index by present addresses.
  static Result<RecordBatch> remap(const RecordBatch& ranked, const RowMoves& moves, const ArrowSchemaPtr& schema) {
    std::vector<uint64_t> addresses;
    addresses.reserve(ranked.num_rows);
    // None of them is gone: only live rows were allowed.
    for (uint64_t row : ranked.column<uint64_t>(0)) addresses.push_back(moves.now(row));
    return RecordBatch{schema, ranked.num_rows, {make_fixed(uint64(), std::move(addresses)), ranked.columns[1]}};
  }

  // If a vector search has found too few rows, selects the next partitions: twice as many each time. Returns false if
  // there are enough rows, or no more partitions. With an upper bound for the distance, few rows are no reason to go
  // on, unless the query has a maximum of partitions.
  bool choose_more_partitions() {
    auto* query = std::get_if<VectorQuery>(&query_);
    if (!query || found_ >= std::min(query->count, num_allowed_)) return false;
    if (query->range.upper && max_partitions_ == UINT64_MAX) return false;
    uint64_t all = 0;
    for (const IndexPart& part : index_.parts)
      if (auto* params = std::get_if<VectorParams>(&part.index->info.params))
        all = std::max<uint64_t>(all, params->partitions);
    all = std::min(all, max_partitions_);
    if (query->partitions.end >= all) return false;
    query->partitions = {query->partitions.end,
                         std::min(std::max<uint64_t>(2 * query->partitions.end, 8), max_partitions_)};
    return true;
  }

  TableIndex index_;
  RankQuery query_;
  PlanNodePtr allowed_;
  const uint64_t max_partitions_;
  CompareRows compare_;
  ArrowSchemaPtr schema_;
  TaskContext context_;
  bool begun_ = false;
  std::vector<RowSet> allowed_in_part_;  // the allowed rows, by the addresses or ids that each part has for them
  uint64_t num_allowed_ = UINT64_MAX, found_ = 0;
  BatchStreamPtr stream_;
};

class RankNode final : public PlanNode {
 public:
  RankNode(TableIndex index, RankQuery query, PlanNodePtr allowed, uint64_t max_partitions, CompareRows compare)
      : index_(std::move(index)),
        query_(std::move(query)),
        allowed_(std::move(allowed)),
        max_partitions_(max_partitions),
        compare_(std::move(compare)),
        schema_(platform::schema({row_address_field(), std::holds_alternative<VectorQuery>(query_)
                                                           ? distance_field()
                                                           : field("_score", float32())})) {}
  std::string describe() const override {
    if (const auto* text = std::get_if<TextQuery>(&query_); text && text->is_boolean())
      return fmt::format("BooleanQuery: must={}, should={}, must_not={}", text->must.size(), text->should.size(),
                         text->must_not.size());
    else if (text)
      return (text->slop ? "PhraseQuery: query=" : "MatchQuery: query=") + text->words;
    return "IndexSearch: " + std::string(index_.parts[0].index->info.type);
  }
  const ArrowSchemaPtr& schema() const override { return schema_; }
  std::span<const PlanNodePtr> inputs() const override { return {&allowed_, allowed_ ? size_t(1) : 0}; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    return std::make_unique<RankStream>(index_, query_, allowed_, max_partitions_, compare_, schema_, context);
  }

 private:
  TableIndex index_;
  RankQuery query_;
  PlanNodePtr allowed_;
  uint64_t max_partitions_;
  CompareRows compare_;
  ArrowSchemaPtr schema_;
};

class DropHolesNode final : public MapNode {
 public:
  using MapNode::MapNode;
  std::string describe() const override { return "DropHoles"; }
  const ArrowSchemaPtr& schema() const override { return input_->schema(); }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [](RecordBatch batch) -> Result<RecordBatch> {
      const Array& vectors = *batch.columns[0];
      size_t dimension = vectors.type->size;
      BitmapBuilder keep(batch.num_rows);
      for (size_t row = 0; row < batch.num_rows; ++row)
        keep.append(!has_holes(*vectors.children[0]->slice(row * dimension, dimension)));
      return filter(batch, std::move(keep).finish());
    };
  }
};

class FirstWithNode final : public PlanNode {
 public:
  FirstWithNode(std::vector<PlanNodePtr> plans, uint64_t count) : plans_(std::move(plans)), count_(count) {}
  std::string describe() const override { return fmt::format("WidenedUntil: rows={}", count_); }
  const ArrowSchemaPtr& schema() const override { return plans_[0]->schema(); }
  std::span<const PlanNodePtr> inputs() const override { return {plans_.data(), 1}; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    struct Stream final : BatchStream {
      const ArrowSchemaPtr& schema() const override { return plans[0]->schema(); }
      Result<std::optional<RecordBatch>> next() override {
        while (!rows) {
          const PlanNode& plan = *plans[tried++];
          auto batches = TRY(collect(*TRY(plan.execute(context))));
          uint64_t found = 0;
          for (const RecordBatch& batch : batches) found += batch.num_rows;
          if (found >= count || tried == plans.size()) rows = stream_of(plan.schema(), std::move(batches));
        }
        return rows->next();
      }
      std::vector<PlanNodePtr> plans;
      uint64_t count;
      TaskContext context;
      size_t tried = 0;
      BatchStreamPtr rows;
    };
    auto stream = std::make_unique<Stream>();
    stream->plans = plans_;
    stream->count = count_;
    stream->context = context;
    return stream;
  }

 private:
  std::vector<PlanNodePtr> plans_;
  uint64_t count_;
};

class DistinctNode final : public PlanNode {
 public:
  explicit DistinctNode(PlanNodePtr input) : input_(std::move(input)) {}
  std::string describe() const override { return "DistinctRows"; }
  const ArrowSchemaPtr& schema() const override {
    static const auto* made = new ArrowSchemaPtr(platform::schema({row_address_field()}));
    return *made;
  }
  std::span<const PlanNodePtr> inputs() const override { return {&input_, 1}; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    struct Stream final : BatchStream {
      const ArrowSchemaPtr& schema() const override { return *columns; }
      Result<std::optional<RecordBatch>> next() override {
        if (!input) return std::nullopt;
        auto addresses = *TRY(collect_rows(*std::exchange(input, nullptr), context)).addresses();
        if (addresses.empty()) return std::nullopt;
        size_t count = addresses.size();
        return RecordBatch{*columns, count, {make_fixed(uint64(), std::move(addresses))}};
      }
      PlanNodePtr input;
      TaskContext context;
      const ArrowSchemaPtr* columns;
    };
    auto stream = std::make_unique<Stream>();
    stream->input = input_;
    stream->context = context;
    stream->columns = &schema();
    return stream;
  }

 private:
  PlanNodePtr input_;
};

}  // namespace

Result<std::optional<TableIndex>> find_vector_index(const Dataset& dataset, std::string_view column,
                                                    std::optional<DistanceType> distance) {
  const Field* field = dataset.schema()->field(column);
  if (!field) return std::nullopt;
  for (const IndexMetadata& record : *dataset.indices()) {
    const IndexKind* kind = kind_of(dataset, record);
    if (!kind || kind->ranks != IndexKind::Ranks::Vectors || record.fields != std::vector{field->id}) continue;
    auto opened = open_index(dataset, record.name);
    // Ignore a damaged index if none of its fragments exists any more.
    if (!opened && record.fragment_bitmap && !record.fragment_bitmap->intersects(fragment_ids(dataset))) continue;
    TableIndex index = TRY(std::move(opened));
    const auto* params = std::get_if<VectorParams>(&index.parts[0].index->info.params);
    if (params && (!distance || *distance == params->distance)) return index;
  }
  return std::nullopt;
}

PlanNodePtr rank_rows(TableIndex index, RankQuery query, PlanNodePtr allowed, uint64_t max_partitions,
                      CompareRows compare) {
  return std::make_shared<const RankNode>(std::move(index), std::move(query), std::move(allowed), max_partitions,
                                          std::move(compare));
}

PlanNodePtr drop_holes(PlanNodePtr rows) { return std::make_shared<const DropHolesNode>(std::move(rows)); }

PlanNodePtr first_with(std::vector<PlanNodePtr> plans, uint64_t count) {
  return plans.size() == 1 ? plans[0] : std::make_shared<const FirstWithNode>(std::move(plans), count);
}

PlanNodePtr distinct_rows(PlanNodePtr rows) { return std::make_shared<const DistinctNode>(std::move(rows)); }

}  // namespace tamber
