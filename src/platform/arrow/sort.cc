/*
 * Turns a batch and its sort keys into a buffer of 32-bit row positions in sorted order. The first
 * key's values are reduced to 64-bit numbers whose unsigned order agrees with theirs. If these
 * numbers decide everything, a large sort by one key without a limit runs as a bucketed radix
 * sort; otherwise null class, number and position are packed into one 128-bit row, and a
 * comparator over the columns is asked just when the numbers tie. The position is the last
 * tie-breaker, so equal rows keep their order although std::sort isn't stable. A column's least
 * and greatest values come from a plain scan with the same numbers or the same kind of comparator.
 */
#include <array>
#include <atomic>
#include <cmath>

#include "platform/arrow/compute.h"
#include "platform/arrow/number.h"
#include "platform/runtime/parallel.h"
#include "platform/runtime/pool.h"

namespace tamber::platform {
namespace {

constexpr size_t kGrain = 1 << 15;  // rows that are worth another thread

// Normalized key: an unsigned number with the same order as the value.
template <class T>
uint64_t order_key(T value) {
  if constexpr (is_float_value<T>) {
    double wide = static_cast<double>(widened(value));
    if (wide == 0) wide = 0;  // -0.0 becomes 0.0
    // NaNs of any sign or payload become one number, above that of infinity, so they are equal to
    // each other and greater than all else.
    if (std::isnan(wide)) return ~uint64_t(0);
    auto bits = std::bit_cast<uint64_t>(wide);
    // The bits of negative values grow with their magnitude, so they are inverted; positive ones
    // get the top bit to come after them. -2.0, -1.0 and 1.0 begin with 0x3FFF, 0x400F and 0xBFF0.
    return bits >> 63 ? ~bits : bits | uint64_t(1) << 63;
  } else if constexpr (std::is_signed_v<T>) {
    // Flipping the sign bit moves the negative half below the positive one: -1 becomes 0x7FFF...FF
    // and 0 becomes 0x8000...00.
    return static_cast<uint64_t>(static_cast<int64_t>(value)) ^ uint64_t(1) << 63;
  } else {
    return value;
  }
}

// Normalized key prefixes: the beginning of each value as an unsigned number of the same order; undefined for nulls. If
// `exact`, equal numbers mean equal values.
class Prefixes {
 public:
  explicit Prefixes(size_t rows) : numbers_(rows * sizeof(uint64_t)) {}
  uint64_t& operator[](size_t row) { return numbers_.as<uint64_t>()[row]; }

  bool exact = true;

 private:
  MutableBuffer numbers_;
};

// Texts often share a prefix, such as "https://", so the numbers are taken from what follows it.
Result<Prefixes> text_prefixes(const Array& values) {
  Prefixes result(values.length);
  // Any valid text will do as the candidate, as the shared prefix can't be longer than it. If all
  // rows are null, there is nothing to number.
  std::optional<std::string_view> first;
  for (size_t i = 0; i < values.length && !first; ++i)
    if (values.is_valid(i)) first = values.text(i);
  if (!first) return result;
  std::atomic<size_t> shared = first->size(), longest = 0;
  TRY(parallel_for(values.length, kGrain, [&](size_t begin, size_t end) -> Result<> {
    // Starts from what other threads have already narrowed the prefix to, which spares comparing
    // bytes that are out anyway.
    size_t same = shared, most = 0;
    for (size_t i = begin; i < end; ++i) {
      if (values.is_null(i)) continue;
      std::string_view text = values.text(i);
      most = std::max(most, text.size());
      same = std::min(same, text.size());
      if (std::memcmp(text.data(), first->data(), same) != 0)
        same = std::mismatch(text.begin(), text.begin() + same, first->begin()).first - text.begin();
    }
    // An atomic minimum: a failed exchange reloads `seen`, so the loop ends when `same` is stored
    // or another thread has stored something as small. The next loop is the maximum.
    for (size_t seen = shared; same < seen && !shared.compare_exchange_weak(seen, same);) {
    }
    for (size_t seen = longest; most > seen && !longest.compare_exchange_weak(seen, most);) {
    }
    return {};
  }));
  // If seven bytes are enough, the last byte has the length, which tells "a" from "a\0".
  result.exact = longest - shared < 8;
  // This needs the final prefix length, so it can't be merged with the first pass.
  TRY(parallel_for(values.length, kGrain, [&](size_t begin, size_t end) -> Result<> {
    for (size_t i = begin; i < end; ++i) {
      if (values.is_null(i)) continue;
      std::string_view rest = values.text(i).substr(shared);
      uint64_t bytes = 0;
      if (!rest.empty()) std::memcpy(&bytes, rest.data(), std::min<size_t>(rest.size(), 8));
      // The byte swap puts the first character into the highest byte (on a little-endian machine),
      // so numbers compare like bytes. For "id/12" and "id/7", "id/" is cut off and the numbers
      // are 0x3132000000000002 and 0x3700000000000001.
      result[i] = __builtin_bswap64(bytes) | (result.exact ? rest.size() : 0);
    }
    return {};
  }));
  return result;
}

Result<Prefixes> prefixes(const Array& values) {
  switch (layout_of(*values.type)) {
    case Layout::Bytes32:
    case Layout::Bytes64: return text_prefixes(values);
    case Layout::Bits: {
      Prefixes result(values.length);
      for (size_t i = 0; i < values.length; ++i) result[i] = values.bits[i];
      return result;
    }
    case Layout::Dictionary: {
      // Each dictionary entry is numbered once and rows copy the number of their entry. Null rows
      // are skipped because their key needn't be a valid index.
      Prefixes entries = TRY(prefixes(*values.dictionary)), result(values.length);
      result.exact = entries.exact;
      visit_width(*byte_width(*values.type), [&]<class T>(T) {
        auto keys = values.as<T>();
        for (size_t i = 0; i < values.length; ++i)
          if (values.is_valid(i)) result[i] = entries[keys[i]];
        return true;
      });
      return result;
    }
    default: {
      Prefixes result(values.length);
      Result<> done;
      // visit_number's result tells whether the type is a plain number, so an error of the
      // parallel loop has to leave through `done`.
      result.exact = visit_number(*values.type, [&]<class T>(T) {
        done = parallel_for(values.length, kGrain, [&, numbers = values.as<T>()](size_t begin, size_t end) -> Result<> {
          for (size_t i = begin; i < end; ++i) result[i] = order_key(numbers[i]);
          return {};
        });
      });
      TRY(std::move(done));
      // Without a number for the type, all rows tie at 0 and the comparator decides everything.
      if (!result.exact) std::fill_n(&result[0], values.length, 0);
      return result;
    }
  }
}

// A row as a number: whether the first key is null, the beginning of its value, and the row's position, which keeps
// equal rows in their order.
using Row = unsigned __int128;
// Cuts off all but the low 32 bits, where sort_rows puts the position.
uint32_t position(Row row) { return static_cast<uint32_t>(row); }

// Parallel sample sort: splitters distribute the rows to buckets, which are sorted in parallel. The result is in one of
// the two arrays.
template <class Less>
Result<std::span<Row>> sample_sort(std::span<Row> rows, MutableBuffer& other, const Less& less) {
  // At most 256 buckets, so that a bucket's index fits into the one byte kept per row.
  const size_t buckets = std::min<size_t>(4 * compute_width(), 256), parts = buckets;
  if (rows.size() < 2 * kGrain || compute_width() == 1) {
    std::sort(rows.begin(), rows.end(), less);
    return rows;
  }
  constexpr size_t kSamples = 32;  // of each bucket
  std::vector<Row> splitters(buckets * kSamples);
  for (size_t i = 0; i < splitters.size(); ++i) splitters[i] = rows[i * rows.size() / splitters.size()];
  std::sort(splitters.begin(), splitters.end(), less);
  // Reads at i * 32 and writes at i - 1, so no sample is overwritten before it is read.
  for (size_t i = 1; i < buckets; ++i) splitters[i - 1] = splitters[i * kSamples];
  splitters.resize(buckets - 1);

  MutableBuffer bucket(rows.size());
  std::vector<std::vector<size_t>> places(parts, std::vector<size_t>(buckets));
  auto part = [&](size_t i) { return i * rows.size() / parts; };
  TRY(parallel_for(parts, 1, [&](size_t begin, size_t end) -> Result<> {
    for (size_t p = begin; p < end; ++p)
      for (size_t i = part(p); i < part(p + 1); ++i) {
        // The number of splitters not greater than the row, from 0 to buckets - 1.
        auto at = std::upper_bound(splitters.begin(), splitters.end(), rows[i], less) - splitters.begin();
        bucket.data()[i] = static_cast<uint8_t>(at);
        ++places[p][at];
      }
    return {};
  }));
  std::vector<size_t> starts;
  size_t sum = 0;
  for (size_t b = 0; b < buckets; ++b) {
    starts.push_back(sum);
    // Turns counts into first output positions, by bucket and then by part, so that the parts
    // write to separate places without locks. Counts of {2, 1} and {1, 3} in two parts become {0,
    // 3} and {2, 4}, and `starts` becomes 0, 3, 7.
    for (auto& of_part : places) sum += std::exchange(of_part[b], sum);
  }
  starts.push_back(sum);
  other.resize(rows.size_bytes());
  std::span<Row> dealt(other.as<Row>(), rows.size());
  TRY(parallel_for(parts, 1, [&](size_t begin, size_t end) -> Result<> {
    // The ranges must be the same as in the counting pass, or the places wouldn't match the rows.
    for (size_t p = begin; p < end; ++p)
      for (size_t i = part(p); i < part(p + 1); ++i) dealt[places[p][bucket.data()[i]]++] = rows[i];
    return {};
  }));
  TRY(parallel_for(buckets, 1, [&](size_t begin, size_t end) -> Result<> {
    // Sorts all buckets of the range in one go, which is right because they are adjacent and
    // already in order. The extra last start serves as the end.
    std::sort(dealt.begin() + starts[begin], dealt.begin() + starts[end], less);
    return {};
  }));
  return dealt;
}

// A row's position with its normalized key.
template <class Number>
struct [[gnu::packed]] Numbered {
  Number number;
  uint32_t position;
};

// Radix sort by one byte at a time, from the lowest. Skips bytes that are equal in all rows. The result is in one of
// the two arrays.
template <class Number>
std::span<Numbered<Number>> radix_sort(std::span<Numbered<Number>> rows, std::span<Numbered<Number>> other) {
  Number differing = 0;
  for (auto row : rows) differing |= row.number ^ rows[0].number;
  // Ends after the highest differing byte. If `differing` is 0x010000FF, only the passes for
  // shifts 0 and 24 run. It stays 0 for an empty span, whose first row is thus not touched.
  for (size_t shift = 0; shift < 8 * sizeof(Number) && differing >> shift; shift += 8) {
    if ((differing >> shift) % 256 == 0) continue;
    std::array<size_t, 256> places = {};
    for (auto row : rows) ++places[row.number >> shift & 255];
    size_t sum = 0;
    for (size_t& place : places) sum += std::exchange(place, sum);
    // Goes through the rows in order, so each pass keeps the order of the lower bytes, and rows
    // with equal numbers stay as they came.
    for (auto row : rows) other[places[row.number >> shift & 255]++] = row;
    std::swap(rows, other);
  }
  return rows;
}

// Parallel sort of many rows by exact normalized keys. Splitters distribute the rows to buckets, which are radix-sorted
// in parallel; nulls have a bucket of their own.
Result<Buffer> sort_by_number(Prefixes numbers, const Bitmap& valid, size_t rows, SortKey key) {
  // With the null bucket there are at most 251, which still fits into a byte.
  const size_t buckets = std::min<size_t>(4 * compute_width(), 250), parts = buckets;
  // Inverting the number reverses the order but leaves equal rows in their original one, which
  // reversing the output would not.
  auto number = [&](size_t i) { return key.descending ? ~numbers[i] : numbers[i]; };
  auto is_null = [&](size_t i) { return valid.present() && !valid[i]; };
  std::vector<uint64_t> samples, splitters;
  for (size_t i = 0; i < 32 * buckets; ++i)
    if (size_t row = i * rows / (32 * buckets); !is_null(row)) samples.push_back(number(row));
  std::ranges::sort(samples);
  // If all samples are null, there are no splitters and all values share one bucket, which is
  // slower but still correct.
  for (size_t i = 1; i < buckets && !samples.empty(); ++i) splitters.push_back(samples[i * samples.size() / buckets]);

  struct Part {
    std::vector<size_t> places;  // next output position for each bucket
    uint64_t least = UINT64_MAX, most = 0;
  };
  std::vector<Part> all(parts);
  MutableBuffer bucket_of(rows);
  const size_t null_bucket = key.nulls_first ? 0 : buckets;
  auto begin_of = [&](size_t part) { return part * rows / parts; };
  TRY(parallel_for(parts, 1, [&](size_t begin, size_t end) -> Result<> {
    for (size_t p = begin; p < end; ++p) {
      Part part{std::vector<size_t>(buckets + 1)};
      for (size_t i = begin_of(p); i < begin_of(p + 1); ++i) {
        size_t bucket = null_bucket;
        if (!is_null(i)) {
          uint64_t value = number(i);
          part.least = std::min(part.least, value);
          part.most = std::max(part.most, value);
          // Equal values land in the same bucket. If nulls come first, they hold bucket 0 and the
          // others move up by one.
          bucket = std::ranges::upper_bound(splitters, value) - splitters.begin() + key.nulls_first;
        }
        bucket_of.data()[i] = static_cast<uint8_t>(bucket);
        ++part.places[bucket];
      }
      all[p] = std::move(part);
    }
    return {};
  }));
  std::vector<size_t> starts;
  size_t sum = 0;
  for (size_t b = 0; b <= buckets; ++b) {
    starts.push_back(sum);
    for (Part& part : all) sum += std::exchange(part.places[b], sum);
  }
  starts.push_back(sum);
  // If all rows are null, least is UINT64_MAX and most is 0; their difference wraps to 1, which
  // selects the narrow numbers below.
  uint64_t least = std::ranges::min(all, {}, &Part::least).least, most = std::ranges::max(all, {}, &Part::most).most;

  MutableBuffer result(rows * sizeof(uint32_t));
  auto sort = [&]<class Number>(Number) -> Result<> {
    using Row = Numbered<Number>;
    MutableBuffer dealt(rows * sizeof(Row));
    TRY(parallel_for(parts, 1, [&](size_t begin, size_t end) -> Result<> {
      for (size_t p = begin; p < end; ++p)
        for (size_t i = begin_of(p); i < begin_of(p + 1); ++i)
          dealt.as<Row>()[all[p].places[bucket_of.data()[i]]++] = {static_cast<Number>(number(i) - least),
                                                                   static_cast<uint32_t>(i)};
      return {};
    }));
    return parallel_for(buckets + 1, 1, [&](size_t begin, size_t end) -> Result<> {
      for (size_t b = begin; b < end; ++b) {
        std::span<Row> bucket(dealt.as<Row>() + starts[b], starts[b + 1] - starts[b]);
        MutableBuffer other(bucket.size_bytes());
        // Nulls were dealt in row order and have no usable number, so they stay as they are.
        if (b != null_bucket) bucket = radix_sort(bucket, std::span(other.as<Row>(), bucket.size()));
        std::ranges::transform(bucket, result.as<uint32_t>() + starts[b], [](Row row) { return row.position; });
      }
      return {};
    });
  };
  TRY(most - least <= UINT32_MAX ? sort(uint32_t()) : sort(uint64_t()));
  return std::move(result).freeze();
}

template <class Less>
Result<Buffer> sorted(std::span<Row> rows, std::optional<size_t> limit, const Less& less) {
  if (limit && *limit < rows.size()) {
    // Moves the first `limit` rows to the front, so only they need sorting. As positions break
    // ties, it is the earlier of equal rows that make the cut.
    std::nth_element(rows.begin(), rows.begin() + *limit, rows.end(), less);
    rows = rows.first(*limit);
  }
  MutableBuffer other;
  rows = TRY(sample_sort(rows, other, less));
  MutableBuffer result(rows.size() * sizeof(uint32_t));
  std::ranges::transform(rows, result.as<uint32_t>(), position);
  return std::move(result).freeze();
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
      // Null placement doesn't depend on `descending`. If only the left row is null and nulls come
      // first, the result is -1; two nulls tie and the next key decides.
      if (has_left != has_right) return has_left == part.key.nulls_first ? 1 : -1;
      int order = has_left ? part.order(i, j) : 0;
      if (order) return part.key.descending ? -order : order;
    }
    return 0;
  };
}

Result<Buffer> sort_rows(const RecordBatch& batch, std::span<const SortKey> keys, std::optional<size_t> limit) {
  // Positions have 32 bits, both in the packed rows and in the result.
  if (batch.num_rows > UINT32_MAX) return fail(kCompute, "more rows than can be sorted at once");
  if (keys.empty()) return fail(kCompute, "there is nothing to sort by");
  const SortKey& first = keys[0];
  const Array& column = *batch.columns[first.column];
  Prefixes values = TRY(prefixes(column));
  Bitmap valid = logical_validity(column);
  if (values.exact && keys.size() == 1 && !limit && batch.num_rows >= 2 * kGrain)
    return sort_by_number(std::move(values), valid, batch.num_rows, first);
  MutableBuffer unsorted(batch.num_rows * sizeof(Row));
  std::span<Row> rows(unsorted.as<Row>(), batch.num_rows);
  TRY(parallel_for(rows.size(), kGrain, [&](size_t begin, size_t end) -> Result<> {
    for (size_t i = begin; i < end; ++i) {
      // Nulls are 0 or 2, all else is 1.
      bool null = column.type->id == TypeId::Null || (valid.present() && !valid[i]);
      // The number of a null is undefined; 0 makes all nulls tie, so that later keys or the
      // position decide. An unsigned 7 in row 5 is packed as 1 << 96 | 7 << 32 | 5.
      uint64_t value = null ? 0 : first.descending ? ~values[i] : values[i];
      rows[i] = Row(null ? (first.nulls_first ? 0 : 2) : 1) << 96 | Row(value) << 32 | i;
    }
    return {};
  }));
  if (values.exact && keys.size() == 1) return sorted(rows, limit, std::less<>());
  // A tie of exact numbers settles the first key, so it is left out; otherwise it has to be
  // compared again in full.
  auto order = TRY(key_order(batch, batch, values.exact ? keys.subspan(1) : keys));
  return sorted(rows, limit, [&](Row left, Row right) {
    // Differing upper bits decide alone, so the order of the numbers must agree with row_order's,
    // or the comparison would contradict itself.
    if (left >> 32 != right >> 32) return left < right;
    int compared = order(position(left), position(right));
    return compared ? compared < 0 : left < right;
  });
}

Result<MinMax> min_max(const Array& values) {
  std::optional<size_t> least, most;
  auto consider = [&](auto&& order) {
    for (size_t i = 0; i < values.length; ++i) {
      if (values.is_null(i)) continue;
      if (!least) least = most = i;
      // Strict comparisons keep the earliest of equal rows. NaN has the greatest number, so a
      // column of floats that has one reports it as the greatest value.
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
  // An empty or all-null column gives one null for each of the two.
  if (!least) return MinMax{make_nulls(values.type, 1), make_nulls(values.type, 1)};
  return MinMax{values.slice(*least, 1), values.slice(*most, 1)};
}

}  // namespace tamber::platform
