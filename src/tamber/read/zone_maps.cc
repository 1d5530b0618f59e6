#include "tamber/read/zone_maps.h"

#include <cmath>
#include <functional>

#include "platform/base/log.h"
#include "tamber-index/scalar/order.h"
#include "tamber/read/conditions.h"

namespace tamber {
namespace {

using Kind = Expression::Kind;

// One bit per batch, set if it may have matching rows. An absent bitmap means all batches.
using Batches = Bitmap;

Batches either(const Batches& left, const Batches& right) {
  if (!left.present() || !right.present()) return {};
  return combine_bits(left, right, std::bit_or());
}

bool is_nan(const Array& value) {
  if (value.type->id == TypeId::Float32) return std::isnan(value.as<float>()[0]);
  return value.type->id == TypeId::Float64 && std::isnan(value.as<double>()[0]);
}

class BatchFinder {
 public:
  BatchFinder(const Schema& schema, const FragmentStatistics& statistics) : schema_(schema), statistics_(statistics) {}

  // The batches in which a condition may be true, or false if that is `wanted`.
  Result<Batches> find(const ExpressionPtr& condition, bool wanted) const {
    const Expression& e = *condition;
    switch (e.kind) {
      case Kind::Not: return find(e.args[0], !wanted);
      case Kind::IsTrue:
      case Kind::IsFalse:
        // Rows where the operand is null would match, too, and find() can't look for those.
        if (wanted == e.negated) return Batches();
        return find(e.args[0], e.kind == Kind::IsTrue);
      case Kind::And:
      case Kind::Or: {
        bool all = (e.kind == Kind::And) == wanted;
        Batches batches = TRY(find(e.args[0], wanted));
        for (const ExpressionPtr& other : std::span(e.args).subspan(1)) {
          Batches more = TRY(find(other, wanted));
          batches = all ? bitmap_and(batches, more) : either(batches, more);
        }
        return batches;
      }
      default: break;
    }
    std::optional<Batches> batches;
    for (const ExpressionPtr& alternative : alternatives(condition, wanted)) {
      Batches more = TRY(answer(*alternative));
      batches = batches ? either(*batches, more) : more;
    }
    return batches.value_or(Batches());
  }

 private:
  Result<Batches> answer(const Expression& condition) const {
    const Field* field = field_of(schema_, *condition.args[0]);
    auto entry = field ? statistics_.columns.find(field->id) : statistics_.columns.end();
    if (entry == statistics_.columns.end()) return Batches();
    auto query = order_query(condition, *field->type());
    if (!query) return Batches();
    const Array& column = *entry->second;
    bool texts = is_text(field->type_id()) || is_bytes(field->type_id());
    if (query->kind == IndexQuery::Kind::IsNull) return with_nulls(column, texts);
    if (query->kind == IndexQuery::Kind::In) {
      MinMax bounds = TRY(min_max(*query->values));
      query->range = {bounds.min, bounds.max, true, true};
    }
    return between(column, query->range, texts);
  }

  // Empty texts are read as nulls, but not counted as such. If there is one, it is the minimum.
  Batches with_nulls(const Array& column, bool texts) const {
    BitmapBuilder batches;
    auto nulls = column.children[0]->as<int64_t>();
    const Array& min = *column.children[1];
    for (size_t i = 0; i < nulls.size(); ++i)
      batches.append(nulls[i] != 0 || (texts && (min.is_null(i) || min.text(i).empty())));
    return std::move(batches).finish();
  }

  Result<Batches> between(const Array& column, const IndexQuery::Range& range, bool texts) const {
    const ArrayPtr &min = column.children[1], &max = column.children[2];
    ArrayPtr lower = range.lower, upper = range.upper;
    // Zone maps ignore NaN, which is greater than all numbers.
    if (is_floating(min->type->id) && (!upper || is_nan(*upper))) lower = upper = nullptr;
    // Where a bound is null, no comparison is true.
    auto holds = [&](const ArrayPtr& left, Comparison how, const ArrayPtr& right, bool single_value) -> Result<Bitmap> {
      if (!right) return Bitmap();
      return selected(*TRY(compare(how, {left}, single_value ? Datum::value(right) : Datum{right})).array);
    };
    Bitmap below = TRY(holds(max, range.with_lower ? Comparison::Less : Comparison::LessOrEqual, lower, true));
    Bitmap above = TRY(holds(min, range.with_upper ? Comparison::Greater : Comparison::GreaterOrEqual, upper, true));
    Bitmap wrong = TRY(holds(min, Comparison::Greater, max, false));
    auto nulls = column.children[0]->as<int64_t>();
    BitmapBuilder batches;
    for (size_t i = 0; i < nulls.size(); ++i) {
      // Other writers may store an empty text if there is no maximum.
      bool bounded = !wrong[i] && !(texts && max->is_valid(i) && max->text(i).empty());
      bool outside = bounded && ((below.present() && below[i]) || (above.present() && above[i]));
      bool only_nulls = nulls[i] == statistics_.batch_rows[i];
      batches.append(!outside && !only_nulls);
    }
    return std::move(batches).finish();
  }

  const Schema& schema_;
  const FragmentStatistics& statistics_;
};

Result<std::optional<std::vector<RowRange>>> find(const FileFragment& fragment, const ExpressionPtr& condition) {
  if (!TRY(fragment.dataset().file_format())->has_batches) return std::nullopt;
  const Schema& schema = *fragment.dataset().schema();
  auto paths = referenced_columns(*condition);
  std::erase_if(paths, [&](const ColumnPath& path) { return schema.path_to(path).empty(); });  // _rowid, _rowaddr
  auto statistics = TRY(fragment.statistics(TRY(schema.project(paths))));
  if (statistics.columns.empty()) return std::nullopt;
  Batches batches = TRY(BatchFinder(schema, statistics).find(condition, true));
  if (!batches.present()) return std::nullopt;
  std::vector<RowRange> rows;
  uint64_t end = 0;
  for (size_t i = 0; i < statistics.batch_rows.size(); ++i) {
    uint64_t begin = std::exchange(end, end + statistics.batch_rows[i]);
    if (!batches[i] || begin == end) continue;
    if (!rows.empty() && rows.back().end == begin)
      rows.back().end = end;
    else
      rows.push_back({begin, end});
  }
  return rows;
}

}  // namespace

std::optional<std::vector<RowRange>> prune_by_statistics(const FileFragment& fragment, const ExpressionPtr& condition) {
  auto found = find(fragment, condition);
  if (found) return *std::move(found);
  log_warning(log_target::kZoneMaps, "Reading all batches of fragment {}: {}", fragment.id(), found.error().display());
  return std::nullopt;
}

}  // namespace tamber
