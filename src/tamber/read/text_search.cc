#include "tamber/read/text_search.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "platform/engine/project.h"
#include "platform/engine/sort.h"
#include "platform/engine/types.h"
#include "platform/engine/union.h"
#include "tamber-core/projection.h"
#include "tamber/read/scan.h"
#include "tamber/read/search.h"

namespace tamber {
namespace {

constexpr std::string_view kNoColumn = "the column must be specified in the query";

struct ScoredRow {
  uint64_t row;
  float score;
};
using Scores = std::vector<ScoredRow>;  // by row, each once

// Merge join of two results. sum(left, right) is the score of rows that both have; the flags say whether to keep the
// others.
template <class Sum>
Scores merge(const Scores& left, const Scores& right, bool keep_left, bool keep_right, Sum&& sum) {
  Scores result;
  result.reserve(keep_right ? left.size() + right.size() : left.size());
  auto a = left.begin(), b = right.begin();
  while (a != left.end() && b != right.end()) {
    if (a->row == b->row) {
      result.push_back({a->row, sum(a->score, b->score)});
      ++a, ++b;
    } else if (a->row < b->row) {
      if (keep_left) result.push_back(*a);
      ++a;
    } else {
      if (keep_right) result.push_back(*b);
      ++b;
    }
  }
  if (keep_left) result.insert(result.end(), a, left.end());
  if (keep_right) result.insert(result.end(), b, right.end());
  return result;
}

const ArrowSchemaPtr& found_schema() {
  static const auto* made = new ArrowSchemaPtr(schema({row_address_field(), score_field()}));
  return *made;
}

// Whether each row has one text, maybe in a dictionary.
bool has_texts(const Field& field) { return is_text(plain_type(field.type())->id); }

PlanNodePtr best_first(PlanNodePtr rows, std::optional<uint64_t> limit) {
  return sort_plan(std::move(rows), {{.column = 1, .descending = true, .nulls_first = false}, {.column = 0}}, limit);
}

Result<PlanNodePtr> select(PlanNodePtr rows, std::vector<std::pair<ExpressionPtr, std::string_view>> wanted) {
  std::vector<NamedExpression> columns;
  for (const auto& [expression, name] : wanted)
    columns.push_back({TRY(bind_expression(expression, *rows->schema())), std::string(name)});
  return project(std::move(rows), std::move(columns));
}

// Combines the scores of several searches, row by row.
class CombineNode final : public PlanNode {
 public:
  using Combine = std::function<Scores(std::span<Scores> score_lists)>;
  CombineNode(std::string text, std::vector<PlanNodePtr> inputs, std::optional<uint64_t> limit, Combine combine)
      : text_(std::move(text)), inputs_(std::move(inputs)), limit_(limit), combine_(std::move(combine)) {}

  std::string describe() const override { return text_; }
  const ArrowSchemaPtr& schema() const override { return found_schema(); }
  std::span<const PlanNodePtr> inputs() const override { return inputs_; }

  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    struct Stream final : BatchStream {
      const ArrowSchemaPtr& schema() const override { return found_schema(); }
      Result<std::optional<RecordBatch>> next() override {
        if (std::exchange(done, true)) return std::nullopt;
        std::vector<Scores> score_lists;
        for (const auto& input : inputs) {
          auto& scores = score_lists.emplace_back();
          auto batches = TRY(collect(*TRY(input->execute(context))));
          size_t count = 0;
          for (const auto& batch : batches) count += batch.num_rows;
          scores.reserve(count);
          for (const auto& batch : batches) {
            auto rows = batch.column<uint64_t>(0);
            auto values = batch.column<float>(1);
            for (size_t i = 0; i < batch.num_rows; ++i) scores.push_back({rows[i], values[i]});
          }
          if (!std::ranges::is_sorted(scores, {}, &ScoredRow::row)) std::ranges::sort(scores, {}, &ScoredRow::row);
        }
        Scores rows = combine(score_lists);
        if (limit) {
          size_t count = std::min<uint64_t>(*limit, rows.size());
          std::ranges::partial_sort(rows, rows.begin() + count, [](const ScoredRow& left, const ScoredRow& right) {
            return left.score != right.score ? left.score > right.score : left.row < right.row;
          });
          rows.resize(count);
        }
        std::vector<uint64_t> addresses;
        std::vector<float> scores;
        for (auto [address, score] : rows) {
          addresses.push_back(address);
          scores.push_back(score);
        }
        return RecordBatch{found_schema(),
                           rows.size(),
                           {make_fixed(uint64(), std::move(addresses)), make_fixed(float32(), std::move(scores))}};
      }
      std::vector<PlanNodePtr> inputs;
      std::optional<uint64_t> limit;
      Combine combine;
      TaskContext context;
      bool done = false;
    };
    auto stream = std::make_unique<Stream>();
    stream->inputs = inputs_;
    stream->limit = limit_;
    stream->combine = combine_;
    stream->context = context;
    return stream;
  }

 private:
  std::string text_;
  std::vector<PlanNodePtr> inputs_;
  std::optional<uint64_t> limit_;
  Combine combine_;
};

// Plans the nodes of a query. With a limit, a plan returns that many rows, best first; without one, all matches in any
// order, as input of other nodes.
class TextPlanner {
 public:
  TextPlanner(const Dataset& dataset, float wand_factor, ExpressionPtr filter, FragmentList fragments)
      : dataset_(dataset),
        wand_factor_(wand_factor),
        filter_(std::move(filter)),
        fragments_(fragments ? std::move(fragments) : dataset.manifest()->fragments),
        restricted_(fragments_ != dataset.manifest()->fragments) {}

  Result<PlanNodePtr> plan(const FtsQuery& query, std::optional<uint64_t> limit) const {
    if (limit)
      if (auto whole = search_at_once(query)) return search(whole->column, std::move(whole->query), limit, &query);
    return plan_parts(query, limit);
  }

 private:
  Result<PlanNodePtr> plan_parts(const FtsQuery& query, std::optional<uint64_t> limit) const {
    return std::visit([&](const auto& node) { return plan(node, limit); }, query.node);
  }

  static TextQuery text_query(const MatchQuery& query) {
    TextQuery text{
        .words = query.terms, .all = query.all, .prefix = query.prefix_length, .expansions = query.max_expansions};
    if (query.fuzziness) text.max_edits = query.fuzziness;
    return text;
  }

  // A boolean or boost query for one column of texts. Its index can answer it as a whole, and skips documents whose
  // scores are too low.
  struct ColumnQuery {
    std::string column;
    TextQuery query;
  };
  std::optional<ColumnQuery> search_at_once(const FtsQuery& query) const {
    if (!std::holds_alternative<BooleanQuery>(query.node) && !std::holds_alternative<BoostQuery>(query.node)) return {};
    std::set<std::string> columns;
    auto text = convert(query, columns);
    if (!text || columns.size() != 1) return {};
    const Field* field = dataset_.schema()->field(*columns.begin());
    if (!field || !has_texts(*field)) return {};
    return ColumnQuery{*columns.begin(), *std::move(text)};
  }
  static std::optional<TextQuery> convert(const FtsQuery& query, std::set<std::string>& columns) {
    TextQuery result;
    auto add = [&](const std::vector<FtsQuery>& from, std::vector<TextQuery>& into) {
      return std::ranges::all_of(from, [&](const FtsQuery& part) {
        auto converted = convert(part, columns);
        if (converted) into.push_back(*std::move(converted));
        return converted.has_value();
      });
    };
    if (const auto* match = std::get_if<MatchQuery>(&query.node)) {
      columns.insert(match->column.value_or(""));
      result = text_query(*match);
      result.boost = match->boost;
      return result;
    }
    if (const auto* phrase = std::get_if<PhraseQuery>(&query.node)) {
      columns.insert(phrase->column.value_or(""));
      return TextQuery{.words = phrase->terms, .slop = phrase->slop};
    }
    if (const auto* boost = std::get_if<BoostQuery>(&query.node)) {
      TextQuery lowered;
      if (!add({*boost->positive}, result.must) || !add({*boost->negative}, lowered.must)) return {};
      lowered.boost = -boost->negative_boost;
      result.should.push_back(std::move(lowered));
      return result;
    }
    const auto* all = std::get_if<BooleanQuery>(&query.node);
    if (!all || !add(all->must, result.must) || !add(all->should, result.should) ||
        !add(all->must_not, result.must_not) || !result.is_boolean())
      return {};
    return result;
  }

  Result<PlanNodePtr> plan(const MatchQuery& query, std::optional<uint64_t> limit) const {
    auto rows = TRY(search(query.column, text_query(query), limit));
    if (query.boost == 1) return rows;
    // Keeps the order, even if a negative factor would reverse it.
    auto boosted = binary(Operator::Multiply, platform::column(std::string(kScore)),
                          literal(make_fixed(float32(), std::vector<float>{query.boost})));
    return select(std::move(rows), {{platform::column(std::string(kRowAddress)), kRowAddress}, {boosted, kScore}});
  }

  Result<PlanNodePtr> plan(const PhraseQuery& query, std::optional<uint64_t> limit) const {
    return search(query.column, {.words = query.terms, .slop = query.slop}, limit);
  }

  Result<PlanNodePtr> plan(const BoostQuery& query, std::optional<uint64_t> limit) const {
    std::vector<PlanNodePtr> inputs;
    inputs.push_back(TRY(plan(*query.positive, std::nullopt)));
    inputs.push_back(TRY(plan(*query.negative, std::nullopt)));
    return combine(fmt::format("BoostQuery: negative_boost={}", query.negative_boost), std::move(inputs), limit,
                   [boost = query.negative_boost](std::span<Scores> score_lists) {
                     return merge(score_lists[0], score_lists[1], true, false,
                                  [&](float positive, float negative) { return positive - boost * negative; });
                   });
  }

  Result<PlanNodePtr> plan(const MultiMatchQuery& query, std::optional<uint64_t> limit) const {
    if (query.match_queries.empty()) return fail(kInvalidInput, "Cannot create MultiMatchQuery with no columns");
    std::vector<PlanNodePtr> inputs;
    for (const auto& match : query.match_queries) inputs.push_back(TRY(plan(match, limit)));
    return combine("MultiMatchQuery", std::move(inputs), limit, [](std::span<Scores> score_lists) {
      Scores result = std::move(score_lists[0]);
      for (const Scores& scores : score_lists.subspan(1))
        result = merge(result, scores, true, true, [](float left, float right) { return std::max(left, right); });
      return result;
    });
  }

  Result<PlanNodePtr> plan(const BooleanQuery& query, std::optional<uint64_t> limit) const {
    std::vector<PlanNodePtr> inputs;
    for (const auto* part : {&query.must, &query.should, &query.must_not})
      for (const auto& node : *part) inputs.push_back(TRY(plan(node, std::nullopt)));
    if (query.must.empty() && query.should.empty())
      return fail(kInvalidInput, "boolean query must have at least one should/must query");
    auto put_together = [must = query.must.size(), should = query.should.size()](std::span<Scores> score_lists) {
      Scores result = std::move(score_lists[0]);
      for (size_t i = 1; i < must + should; ++i)
        result = merge(result, score_lists[i], i >= must, must == 0, std::plus<float>());
      for (const Scores& excluded : score_lists.subspan(must + should)) {
        Scores rest;
        std::ranges::set_difference(result, excluded, std::back_inserter(rest), {}, &ScoredRow::row, &ScoredRow::row);
        result = std::move(rest);
      }
      return result;
    };
    return combine(fmt::format("BooleanQuery: must={}, should={}, must_not={}", query.must.size(), query.should.size(),
                               query.must_not.size()),
                   std::move(inputs), limit, std::move(put_together));
  }

  static PlanNodePtr combine(std::string text, std::vector<PlanNodePtr> inputs, std::optional<uint64_t> limit,
                             CombineNode::Combine how) {
    return std::make_shared<const CombineNode>(std::move(text), std::move(inputs), limit, std::move(how));
  }

  // Searches one column: by its index, and by a scan of the unindexed fragments. A scan can only
  // score single matches and phrases, so `parts` is the original form of a boolean query.
  Result<PlanNodePtr> search(const std::optional<std::string>& column, TextQuery query, std::optional<uint64_t> limit,
                             const FtsQuery* parts = nullptr) const {
    if (!column) return fail(kInvalidInput, std::string(kNoColumn));
    auto index = TRY(find_text_index(dataset_, *column));
    if (!index) return fail(kInvalidInput, fmt::format("Column {} has no inverted index", *column));
    query.count = limit.value_or(UINT64_MAX);
    query.wand_factor = wand_factor_;
    query.one_text = has_texts(*dataset_.schema()->field(*column));

    auto covered = std::make_shared<std::vector<Fragment>>(), missing = std::make_shared<std::vector<Fragment>>();
    for (const Fragment& fragment : *fragments_)
      (index->fragments.contains(static_cast<uint32_t>(fragment.id)) ? covered : missing)->push_back(fragment);
    const IndexPtr open = index->parts[0].index;
    std::vector<PlanNodePtr> sources;
    if (!covered->empty() || missing->empty()) {
      PlanNodePtr allowed;
      if (filter_ || restricted_)
        allowed = TRY(scan({.projection = std::make_shared<const Schema>(),
                            .fragments = std::move(covered),
                            .with_row_address = true}));
      sources.push_back(rank_rows(*std::move(index), query, std::move(allowed)));
    }
    if (!missing->empty() && parts) {
      sources.push_back(TRY(TextPlanner(dataset_, wand_factor_, filter_, missing).plan_parts(*parts, std::nullopt)));
    } else if (!missing->empty()) {
      auto texts = std::make_shared<const Schema>(TRY(dataset_.schema()->project({*column})));
      auto address = platform::column(std::string(kRowAddress));
      auto rows = TRY(scan({.projection = texts, .fragments = std::move(missing), .with_row_address = true}));
      rows = TRY(select(std::move(rows),
                        {{column_path(dataset_.schema()->exact_path(*column)), *column}, {address, kRowAddress}}));
      rows = TRY(open->score(query, std::move(rows)));
      sources.push_back(
          TRY(select(std::move(rows), {{address, kRowAddress}, {platform::column(std::string(kScore)), kScore}})));
    }
    PlanNodePtr rows = union_all(std::move(sources));
    return limit ? best_first(std::move(rows), *limit < UINT64_MAX ? limit : std::nullopt) : rows;
  }

  Result<PlanNodePtr> scan(ScanOptions options) const {
    return filter_ ? scan_where(dataset_, std::move(options), filter_) : scan_fragments(dataset_, std::move(options));
  }

  const Dataset& dataset_;
  float wand_factor_;
  ExpressionPtr filter_;
  FragmentList fragments_;
  bool restricted_;
};

}  // namespace

bool has_missing_column(const FtsQuery& query) {
  struct Look {
    bool operator()(const MatchQuery& match) const { return !match.column; }
    bool operator()(const PhraseQuery& phrase) const { return !phrase.column; }
    bool operator()(const BoostQuery& boost) const {
      return has_missing_column(*boost.positive) || has_missing_column(*boost.negative);
    }
    bool operator()(const MultiMatchQuery& all) const { return std::ranges::any_of(all.match_queries, *this); }
    bool operator()(const BooleanQuery& all) const {
      return std::ranges::any_of(all.must, has_missing_column) || std::ranges::any_of(all.should, has_missing_column) ||
             std::ranges::any_of(all.must_not, has_missing_column);
    }
  };
  return std::visit(Look(), query.node);
}

Result<FtsQuery> fill_columns(const FtsQuery& query, std::span<const std::string> columns) {
  if (!has_missing_column(query)) return query;
  if (columns.empty())
    return fail(kInvalidInput,
                "Cannot perform full text search unless an INVERTED index has been created on at least one column");
  struct Fill {
    std::span<const std::string> columns;

    Result<FtsQuery> operator()(MatchQuery match) const {
      if (columns.size() == 1) {
        match.column = columns[0];
        return FtsQuery{std::move(match)};
      }
      // The other settings of the match are dropped.
      MultiMatchQuery all;
      for (const auto& column : columns) all.match_queries.push_back({.column = column, .terms = match.terms});
      return FtsQuery{std::move(all)};
    }
    Result<FtsQuery> operator()(PhraseQuery phrase) const {
      if (columns.size() > 1) return fail(kInvalidInput, std::string(kNoColumn));
      phrase.column = columns[0];
      return FtsQuery{std::move(phrase)};
    }
    Result<FtsQuery> operator()(BoostQuery boost) const {
      boost.positive = std::make_shared<const FtsQuery>(TRY(fill_columns(*boost.positive, columns)));
      boost.negative = std::make_shared<const FtsQuery>(TRY(fill_columns(*boost.negative, columns)));
      return FtsQuery{std::move(boost)};
    }
    Result<FtsQuery> operator()(MultiMatchQuery all) const {
      for (auto& match : all.match_queries) {
        if (match.column) continue;
        if (columns.size() > 1) return fail(kInvalidInput, std::string(kNoColumn));
        match.column = columns[0];
      }
      return FtsQuery{std::move(all)};
    }
    Result<FtsQuery> operator()(BooleanQuery all) const {
      for (auto* part : {&all.must, &all.should, &all.must_not})
        for (auto& node : *part) node = TRY(fill_columns(node, columns));
      return FtsQuery{std::move(all)};
    }
  };
  return std::visit(Fill{columns}, query.node);
}

// Whether all boost queries have both of their parts, which are pointers.
static bool is_complete(const FtsQuery& query) {
  if (const auto* boost = std::get_if<BoostQuery>(&query.node))
    return boost->positive && boost->negative && is_complete(*boost->positive) && is_complete(*boost->negative);
  if (const auto* all = std::get_if<BooleanQuery>(&query.node))
    return std::ranges::all_of(all->must, is_complete) && std::ranges::all_of(all->should, is_complete) &&
           std::ranges::all_of(all->must_not, is_complete);
  return true;
}

std::string query_text(const FtsQuery& query) {
  struct Text {
    std::string operator()(const MatchQuery& match) const { return match.terms; }
    std::string operator()(const PhraseQuery& phrase) const { return '"' + phrase.terms + '"'; }
    std::string operator()(const BoostQuery& boost) const { return query_text(*boost.positive); }
    std::string operator()(const MultiMatchQuery& all) const {
      return all.match_queries.empty() ? "" : all.match_queries[0].terms;
    }
    std::string operator()(const BooleanQuery&) const { return {}; }
  };
  return std::visit(Text(), query.node);
}

const ArrowFieldPtr& score_field() {
  static const auto* made = new ArrowFieldPtr(field(std::string(kScore), float32()));
  return *made;
}

Result<std::optional<TableIndex>> find_text_index(const Dataset& dataset, std::string_view column) {
  const Field* field = dataset.schema()->field(column);
  if (!field) return fail(kInvalidInput, fmt::format("Column {} not found", column));
  for (const IndexMetadata& record : *dataset.indices()) {
    const IndexKind* kind = kind_of(dataset, record);
    if (!kind || kind->ranks != IndexKind::Ranks::Texts || record.fields != std::vector{field->id}) continue;
    TableIndex index = TRY(open_index(dataset, record.name));
    // Scores of different parts are not comparable, so use only the first part. Other rows are scored by a scan.
    if (index.parts.size() > 1) {
      index.parts.resize(1);
      index.fragments = {};
      for (const auto& [fragment, rows] : index.parts[0].moves->live()->fragments()) index.fragments.insert(fragment);
    }
    return index;
  }
  return std::nullopt;
}

Result<PlanNodePtr> search_texts(const Dataset& dataset, const FtsQuery& query, std::optional<uint64_t> limit,
                                 const ExpressionPtr& filter, const FragmentList& fragments, float wand_factor) {
  if (!is_complete(query)) return fail(kInvalidInput, "a boost query needs a positive and a negative query");
  std::vector<std::string> columns;
  if (has_missing_column(query))
    for (const Field& field : dataset.schema()->fields) {
      auto type = field.type();
      if (type->id == TypeId::List || type->id == TypeId::LargeList) type = type->item()->type;
      if (is_text(plain_type(type)->id) && TRY(find_text_index(dataset, field.name))) columns.push_back(field.name);
    }
  return TextPlanner(dataset, wand_factor, filter, fragments)
      .plan(TRY(fill_columns(query, columns)), limit.value_or(UINT64_MAX));
}

}  // namespace tamber
