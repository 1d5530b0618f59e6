#include <cmath>
#include <numeric>

#include "platform/arrow/compute.h"
#include "platform/arrow/number.h"

namespace tamber::platform {
namespace {

// A number whose unsigned order is the order of the values.
template <class T>
uint64_t order_key(T value) {
  if constexpr (is_float_value<T>) {
    double wide = static_cast<double>(widened(value));
    if (wide == 0) wide = 0;  // one zero
    if (std::isnan(wide)) return ~uint64_t(0);
    auto bits = std::bit_cast<uint64_t>(wide);
    return bits >> 63 ? ~bits : bits | uint64_t(1) << 63;
  } else if constexpr (std::is_signed_v<T>) {
    return static_cast<uint64_t>(static_cast<int64_t>(value)) ^ uint64_t(1) << 63;
  } else {
    return value;
  }
}

template <class Row, class Less>
std::vector<uint32_t> sorted(std::vector<Row> rows, std::optional<size_t> limit, Less less) {
  size_t count = std::min(limit.value_or(rows.size()), rows.size());
  if (count < rows.size())
    std::partial_sort(rows.begin(), rows.begin() + count, rows.end(), less);
  else
    std::sort(rows.begin(), rows.end(), less);
  std::vector<uint32_t> result(count);
  for (size_t i = 0; i < count; ++i) {
    if constexpr (std::is_same_v<Row, uint32_t>)
      result[i] = rows[i];
    else
      result[i] = rows[i].second;
  }
  return result;
}

}  // namespace

Result<RowOrder> key_order(const RecordBatch& left, const RecordBatch& right, std::span<const SortKey> keys) {
  struct Part {
    RowOrder order;
    Bitmap left_valid, right_valid;
    SortKey key;
  };
  std::vector<Part> parts;
  for (const SortKey& key : keys) {
    const Array &a = *left.columns[key.column], &b = *right.columns[key.column];
    RowOrder order = a.type->id == TypeId::Null ? [](size_t, size_t) { return 0; } : TRY(row_order(a, b));
    parts.push_back({std::move(order), logical_validity(a), logical_validity(b), key});
  }
  return [parts = std::move(parts)](size_t i, size_t j) {
    for (const Part& part : parts) {
      bool has_left = !part.left_valid.present() || part.left_valid[i];
      bool has_right = !part.right_valid.present() || part.right_valid[j];
      if (has_left != has_right) return has_left == part.key.nulls_first ? 1 : -1;
      int order = has_left ? part.order(i, j) : 0;
      if (order) return part.key.descending ? -order : order;
    }
    return 0;
  };
}

Result<std::vector<uint32_t>> sort_rows(const RecordBatch& batch, std::span<const SortKey> keys,
                                        std::optional<size_t> limit) {
  if (batch.num_rows > UINT32_MAX) return fail(kCompute, "more rows than can be sorted at once");
  // Rows that are equal keep their order, since their positions decide.
  if (keys.size() == 1 && batch.columns[keys[0].column]->null_count() == 0) {
    const Array& column = *batch.columns[keys[0].column];
    std::vector<std::pair<uint64_t, uint32_t>> rows(batch.num_rows);
    bool plain = visit_number(*column.type, [&]<class T>(T) {
      auto values = column.as<T>();
      uint64_t flip = keys[0].descending ? ~uint64_t(0) : 0;
      for (uint32_t i = 0; i < rows.size(); ++i) rows[i] = {order_key(values[i]) ^ flip, i};
    });
    if (plain) return sorted(std::move(rows), limit, std::less<>());
  }
  auto order = TRY(key_order(batch, batch, keys));
  std::vector<uint32_t> rows(batch.num_rows);
  std::iota(rows.begin(), rows.end(), 0);
  return sorted(std::move(rows), limit, [&](uint32_t a, uint32_t b) {
    int compared = order(a, b);
    return compared ? compared < 0 : a < b;
  });
}

Result<MinMax> min_max(const Array& values) {
  std::optional<size_t> least, most;
  auto consider = [&](auto&& order) {
    for (size_t i = 0; i < values.length; ++i) {
      if (values.is_null(i)) continue;
      if (!least) least = most = i;
      if (order(i, *least) < 0) least = i;
      if (order(i, *most) > 0) most = i;
    }
  };
  bool plain = visit_number(*values.type, [&]<class T>(T) {
    auto all = values.as<T>();
    consider([&](size_t a, size_t b) {
      uint64_t x = order_key(all[a]), y = order_key(all[b]);
      return x < y ? -1 : x > y ? 1 : 0;
    });
  });
  if (!plain && values.type->id != TypeId::Null) consider(TRY(row_order(values, values)));
  if (!least) return MinMax{make_nulls(values.type, 1), make_nulls(values.type, 1)};
  return MinMax{values.slice(*least, 1), values.slice(*most, 1)};
}

}  // namespace tamber::platform
