#include "tamber/read/find.h"

#include <fmt/format.h>

#include "tamber-core/projection.h"
#include "tamber/dataset/index.h"
#include "tamber/dataset/row_ids.h"
#include "tamber/read/conditions.h"

namespace tamber {
namespace {

using Kind = Expression::Kind;

// Testing so few candidates is faster than looking up another index.
constexpr uint64_t kFewRows = 256;

// Descends through AND, OR and NOT, and looks up simple conditions in the indexes.
class Finder {
 public:
  Finder(const Dataset& dataset, IndexList records, uint64_t max_rows, const TaskContext& context)
      : dataset_(dataset), records_(std::move(records)), max_rows_(max_rows), context_(context) {}

  // The rows for which a condition may have the `wanted` value. nullopt if the indexes can't exclude any row.
  Result<std::optional<CandidateRows>> find(const ExpressionPtr& condition, bool wanted) {
    const Expression& e = *condition;
    switch (e.kind) {
      case Kind::Not: return find(e.args[0], !wanted);
      case Kind::IsTrue:
      case Kind::IsFalse:
        // Rows where the operand is null would match, too, and find() can't look for those.
        if (wanted == e.negated) return std::nullopt;
        return find(e.args[0], e.kind == Kind::IsTrue);
      case Kind::And:
      case Kind::Or: return (e.kind == Kind::And) == wanted ? all(e.args, wanted) : any(e.args, wanted);
      default:
        if (auto named = TRY(named_rows(e, wanted))) return named;
        return run(lookups(condition, wanted));
    }
  }

 private:
  struct Lookup {
    const TableIndex* index;
    IndexQuery query;
  };
  using Lookups = std::vector<Lookup>;  // the union of their results

  Result<std::optional<CandidateRows>> all(std::span<const ExpressionPtr> conditions, bool wanted) {
    std::optional<CandidateRows> candidates;
    bool tested = false;  // some conditions must be tested for each candidate
    auto add = [&](std::optional<CandidateRows> more) {
      if (!more) {
        tested = true;
      } else if (!candidates) {
        candidates = std::move(more);
      } else {
        candidates->rows &= more->rows;
        candidates->exact &= more->exact;
      }
    };
    auto few = [&] { return candidates && candidates->rows.size().value_or(UINT64_MAX) <= kFewRows; };

    // Simple conditions first, the most selective one in front. Two bounds of one column become one range.
    std::vector<Lookups> single;
    std::vector<ExpressionPtr> rest;
    for (const ExpressionPtr& condition : conditions) {
      Lookups simple = lookups(condition, wanted);
      if (simple.empty())
        rest.push_back(condition);
      else if (simple.size() != 1 || !join_range(single, simple[0]))
        single.push_back(std::move(simple));
    }
    std::ranges::stable_sort(single, {}, [](const Lookups& one) { return selectivity(one); });
    for (const Lookups& one : single) few() ? add(std::nullopt) : add(TRY(run(one)));
    for (const ExpressionPtr& condition : rest) few() ? add(std::nullopt) : add(TRY(find(condition, wanted)));
    if (candidates && tested) candidates->exact = {};
    return candidates;
  }

  Result<std::optional<CandidateRows>> any(std::span<const ExpressionPtr> conditions, bool wanted) {
    std::optional<CandidateRows> candidates;
    for (const ExpressionPtr& condition : conditions)
      if (!unite(candidates, TRY(find(condition, wanted)))) return std::nullopt;
    return candidates;
  }

  // Conditions that list the rows themselves: _rowid = …, _rowid IN (…), and the same for _rowaddr.
  Result<std::optional<CandidateRows>> named_rows(const Expression& e, bool wanted) const {
    bool equal = e.kind == Kind::Binary && e.op == Operator::Equal;
    if ((!equal && e.kind != Kind::In) || e.negated == wanted || e.args[0]->kind != Kind::Column) return std::nullopt;
    if (e.args[0]->name != kRowId && e.args[0]->name != kRowAddress) return std::nullopt;
    std::vector<uint64_t> names;
    for (const ExpressionPtr& value : std::span(e.args).subspan(1)) {
      if (value->kind != Kind::Literal || value->value->type->id != TypeId::UInt64) return std::nullopt;
      if (value->value->is_valid(0)) names.push_back(value->value->as<uint64_t>()[0]);
    }
    CandidateRows candidates{RowIdTreeMap(names), {}};
    if (e.args[0]->name == kRowId)
      if (auto ids = TRY(load_row_ids(dataset_))) candidates.rows = ids->addresses_of(candidates.rows);
    for (const Fragment& fragment : *dataset_.manifest()->fragments)
      candidates.exact.insert(static_cast<uint32_t>(fragment.id));
    return candidates;
  }

  Result<std::optional<CandidateRows>> run(const Lookups& lookups) {
    std::optional<CandidateRows> candidates;
    for (const auto& [index, query] : lookups) {
      auto rows = TRY(index->find(query, max_rows_, context_));
      if (!rows) return std::nullopt;
      CandidateRows part{*std::move(rows), query.exact ? index->fragments : RoaringBitmap()};
      for (const Fragment& fragment : *dataset_.manifest()->fragments)
        if (auto id = static_cast<uint32_t>(fragment.id); !index->fragments.contains(id)) part.rows.insert_fragment(id);
      unite(candidates, std::move(part));
    }
    return candidates;
  }

  static bool unite(std::optional<CandidateRows>& candidates, std::optional<CandidateRows> more) {
    if (!more) return false;
    if (candidates) {
      candidates->rows |= more->rows;
      candidates->exact &= more->exact;
    } else {
      candidates = std::move(more);
    }
    return true;
  }

  // Adds a bound to an earlier range on the same column that is open on that side. Returns false if there is none.
  static bool join_range(std::vector<Lookups>& earlier, const Lookup& lookup) {
    auto& [index, query] = lookup;
    if (query.kind != IndexQuery::Kind::Range) return false;
    for (Lookups& lookups : earlier) {
      if (lookups.size() != 1 || lookups[0].index != index || lookups[0].query.kind != query.kind) continue;
      IndexQuery::Range &range = lookups[0].query.range, more = query.range;
      if ((range.lower && more.lower) || (range.upper && more.upper)) continue;
      if (more.lower) range.lower = more.lower, range.with_lower = more.with_lower;
      if (more.upper) range.upper = more.upper, range.with_upper = more.with_upper;
      return true;
    }
    return false;
  }

  // A rank by the expected number of rows: the lowest has the fewest.
  static int selectivity(const Lookups& lookups) {
    const IndexQuery& query = lookups[0].query;
    if (lookups.size() > 1) return 4;
    if (query.kind != IndexQuery::Kind::Range) return query.kind == IndexQuery::Kind::IsNull ? 3 : 0;
    return query.range.lower && query.range.upper ? 1 : 2;
  }

  // The index lookups for a condition on one column. Empty if no index can answer it.
  Lookups lookups(const ExpressionPtr& condition, bool wanted) {
    if (condition->kind == Kind::And || condition->kind == Kind::Or || condition->kind == Kind::Not) return {};
    Lookups index_lookups;
    for (const ExpressionPtr& alternative : alternatives(condition, wanted)) {
      const Field* field = field_of(*dataset_.schema(), *alternative->args[0]);
      auto index_lookup = field ? lookup(*alternative, *field) : std::nullopt;
      if (!index_lookup) return {};
      index_lookups.push_back(*std::move(index_lookup));
    }
    return index_lookups;
  }

  std::optional<Lookup> lookup(const Expression& condition, const Field& field) {
    for (const IndexMetadata& record : *records_) {
      if (record.fields != std::vector{field.id}) continue;
      const IndexKind* kind = kind_of(dataset_, record);
      if (!kind || !kind->query) continue;
      auto query = kind->query(condition, *field.type());
      if (!query) continue;
      if (const TableIndex* index = open(record.name)) return Lookup{index, *std::move(query)};
    }
    return std::nullopt;
  }

  // Returns null if the index can't be opened.
  const TableIndex* open(const std::string& name) {
    auto [at, is_new] = open_.try_emplace(name);
    if (is_new) {
      auto opened = open_index(dataset_, name, context_.counters);
      if (opened)
        at->second = *std::move(opened);
      else
        warn_once(dataset_, fmt::format("Searching without the index {}: {}", name, opened.error().display()));
    }
    return at->second ? &*at->second : nullptr;
  }

  const Dataset& dataset_;
  IndexList records_;
  uint64_t max_rows_;
  const TaskContext& context_;
  std::map<std::string, std::optional<TableIndex>> open_;
};

}  // namespace

std::optional<CandidateRows> find_rows(const Dataset& dataset, const ExpressionPtr& filter, uint64_t max_rows,
                                       const TaskContext& context) {
  auto found = Finder(dataset, dataset.indices(), max_rows, context).find(filter, true);
  if (found) return *std::move(found);
  warn_once(dataset, fmt::format("Searching without an index: {}", found.error().display()));
  return std::nullopt;
}

}  // namespace tamber
