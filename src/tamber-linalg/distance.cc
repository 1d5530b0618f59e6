/*
 * Compares one prepared query vector with many stored ones, using a separate kernel for each
 * combination of metric, element type and way of adding. `QueryVector::make` chooses two function
 * pointers: one converts and stores the query's items, with a norm for cosine, and the other
 * computes distances. Later calls go straight through these pointers, and `for_vector` reuses them
 * for another vector without choosing again. Regrouping the additions in a kernel changes the last
 * bits of its results, so the grouping is part of what the code promises, except in the kernels
 * for `Fast`.
 */
#include "tamber-linalg/distance.h"

#include <immintrin.h>

#include <cmath>

#include "platform/arrow/float16.h"
#include "platform/base/unicode.h"

namespace tamber {
namespace {

// -- Numbers, as many as a register holds -----------------------------------------------------------------------------

// The type in which elements are computed.
template <class Element>
struct Computed {
  using Number = float;
  using Register = __m256;
};
template <>
struct Computed<double> {
  using Number = double;
  using Register = __m256d;
};
template <class Element>
using Number = typename Computed<Element>::Number;
template <class Element>
using Register = typename Computed<Element>::Register;

inline __m256 load(const float* from) { return _mm256_loadu_ps(from); }
inline __m256d load(const double* from) { return _mm256_loadu_pd(from); }
// Widens eight half floats, 16 bytes, to floats; this conversion is exact.
inline __m256 load(const Float16* from) {
  return _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
}
// Reads exactly 8 bytes, so loading the last eight items does not reach past the vector.
inline __m256 load(const int8_t* from) {
  return _mm256_cvtepi32_ps(_mm256_cvtepi8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(from))));
}

// ((0 + 4) + (2 + 6)) + ((1 + 5) + (3 + 7))
inline float sum(__m256 lanes) {
  __m128 halves = _mm256_castps256_ps128(lanes) + _mm256_extractf128_ps(lanes, 1);
  __m128 pairs = halves + _mm_movehl_ps(halves, halves);
  return pairs[0] + pairs[1];
}

// -- Sums over many lanes, which are added up from left to right ------------------------------------------------------

struct SquaredDifference {
  // `of` gives one term by itself, for plain numbers and whole registers alike, so the loops and
  // their remainders can share it. `add` folds the term into a sum with a fused multiply-add,
  // whose result can differ in the last bits.
  template <class T>
  static T of(T x, T y) {
    T difference = x - y;
    return difference * difference;
  }
  static __m256 add(__m256 x, __m256 y, __m256 sum) { return _mm256_fmadd_ps(x - y, x - y, sum); }
};

struct Product {
  template <class T>
  static T of(T x, T y) {
    return x * y;
  }
  static __m256 add(__m256 x, __m256 y, __m256 sum) { return _mm256_fmadd_ps(x, y, sum); }
};

// The number of SIMD registers that each sum is spread over.
template <class Term, class Element>
constexpr size_t kRegisters = std::is_same_v<Term, Product>&& std::is_same_v<Element, Float16> ? 4 : 2;

// One vector at a time: the processor overlaps them anyway, and memory bandwidth halves when several rows are read side
// by side.
template <class Term, class X, class Element>
inline Number<Element> sum_terms(const X* x, const Element* y, size_t dimension) {
  using Number = Number<Element>;
  // Floats and doubles are spread over two registers, 16 and 8 lanes; products of Float16 use
  // four, 32 lanes. The number of lanes decides which items are added together, so changing it
  // changes results.
  constexpr size_t kWidth = 32 / sizeof(Number), kEach = kRegisters<Term, Element>, kLanes = kWidth * kEach;
  Register<Element> lanes[kEach] = {};
  size_t i = 0;
  for (; i + kLanes <= dimension; i += kLanes)
#pragma GCC unroll 4
    for (size_t j = 0; j < kEach; ++j) lanes[j] += Term::of(load(x + i + j * kWidth), load(y + i + j * kWidth));
  Number total = 0, rest = 0;
  if (i > 0) {
    Number each[kLanes];
    // The lanes are added one by one from the left, not folded in halves as in `sum`; the two
    // orders round differently.
    std::memcpy(each, lanes, sizeof each);
    for (Number lane : each) total += lane;
  }
  // Computes the terms of a full register at once but adds them singly, in the same order as the
  // scalar loop below. Of 30 floats, 16 go through the lanes, 8 through this loop and 6 through
  // the last one.
  for (; i + kWidth <= dimension; i += kWidth) {
    Register<Element> terms = Term::of(load(x + i), load(y + i));
    Number each[kWidth];
    std::memcpy(each, &terms, sizeof each);
    for (Number term : each) rest += term;
  }
  for (; i < dimension; ++i) rest += Term::of(static_cast<Number>(x[i]), static_cast<Number>(y[i]));
  return rest + total;
}

// -- Singles: sums over the lanes of a few registers ------------------------------------------------------------------

// The products of the last items, which don't fill a register.
template <class Element>
inline float rest_of_products(const float* x, const Element* y, size_t begin, size_t end) {
  float sum = 0;
  for (; begin < end; ++begin) sum += x[begin] * static_cast<float>(y[begin]);
  return sum;
}

template <class Element>
inline float dot_product(const float* x, const Element* y, size_t dimension) {
  __m256 even = {}, odd = {}, remaining = {};
  size_t i = 0;
  // Each step multiplies eight registers and adds the even and the odd ones as two separate trees.
  // Of 100 items, 64 are handled here, 32 go to `remaining` and 4 to `rest_of_products`.
  for (; i + 64 <= dimension; i += 64) {
    auto product = [&](size_t j) { return load(x + i + j * 8) * load(y + i + j * 8); };
    even += (product(0) + product(2)) + (product(4) + product(6));
    odd += (product(1) + product(3)) + (product(5) + product(7));
  }
  for (; i + 8 <= dimension; i += 8) remaining += load(x + i) * load(y + i);
  return rest_of_products(x, y, i, dimension) + (sum(even + odd) + sum(remaining));
}

// Uses fused multiply-add, which rounds once.
template <class Element>
inline float cosine_distance(const float* x, float norm, const Element* y, size_t dimension) {
  // The first two sums take alternate registers of the main loop, the third takes a single
  // register left over. After that at most 7 items remain.
  __m256 products[3] = {}, squares[3] = {};
  auto add = [&](size_t i, size_t to) {
    __m256 part = load(y + i);
    products[to] = _mm256_fmadd_ps(load(x + i), part, products[to]);
    squares[to] = _mm256_fmadd_ps(part, part, squares[to]);
  };
  size_t i = 0;
  for (; i + 16 <= dimension; i += 16) {
    add(i, 0);
    add(i + 8, 1);
  }
  if (i + 8 <= dimension) {
    add(i, 2);
    i += 8;
  }
  float rest = 0;
  // Counts with its own variable, since `i` must still mark the start of the remainder for
  // `rest_of_products` below.
  for (size_t j = i; j < dimension; ++j) rest += static_cast<float>(y[j]) * static_cast<float>(y[j]);
  rest = std::sqrt(rest);  // squared again below: this rounding is part of the defined result
  float length = rest * rest + (sum(squares[0] + squares[1]) + sum(squares[2]));
  float product = rest_of_products(x, y, i, dimension) + (sum(products[0] + products[1]) + sum(products[2]));
  // Divides by one norm after the other, whereas `cosine` divides by their product for the other
  // element types; the rounding differs. If either vector is all zeros, this is 0 / 0, hence NaN.
  return 1 - product / norm / std::sqrt(length);
}

// The shorter order of additions for vectors that fill one or two registers.
template <class Term, class X, class Element>
inline float sum_registers(const X* x, const Element* y, size_t dimension) {
  // The dimension must be 8 or 16: anything other than 8 is read as two registers.
  __m256 lanes = Term::of(load(x), load(y));
  return sum(dimension == 8 ? lanes : lanes + Term::of(load(x + 8), load(y + 8)));
}

// Fused multiply-add in any order.
template <class Term, class Element>
inline float sum_fast(const float* x, const Element* y, size_t dimension) {
  __m256 lanes[4] = {};
  size_t i = 0;
  for (; i + 32 <= dimension; i += 32)
#pragma GCC unroll 4
    for (size_t j = 0; j < 4; ++j) lanes[j] = Term::add(load(x + i + j * 8), load(y + i + j * 8), lanes[j]);
  // Up to three registers are left over, and all go to the first sum. That is acceptable only
  // because callers of `Fast` don't depend on the order.
  for (; i + 8 <= dimension; i += 8) lanes[0] = Term::add(load(x + i), load(y + i), lanes[0]);
  float rest = 0;
  for (; i < dimension; ++i) rest += Term::of(x[i], static_cast<float>(y[i]));
  return rest + sum((lanes[0] + lanes[1]) + (lanes[2] + lanes[3]));
}

inline float hamming_distance(const uint8_t* x, const uint8_t* y, size_t size) {
  uint32_t bits = 0;
  size_t i = 0;
  // Takes eight bytes at a time, copied with memcpy because the vectors need not be aligned. The
  // byte order doesn't matter for counting bits: 1100 and 1010 differ in 0110, so 2 bits.
  for (; i + 8 <= size; i += 8) {
    uint64_t left, right;
    std::memcpy(&left, x + i, 8);
    std::memcpy(&right, y + i, 8);
    bits += std::popcount(left ^ right);
  }
  for (; i < size; ++i) bits += std::popcount(static_cast<uint8_t>(x[i] ^ y[i]));
  // A float holds whole numbers exactly up to 2^24, which is enough for vectors of 2 MiB.
  return static_cast<float>(bits);
}

// Element types whose dot and cosine kernels fold the lanes with `sum`, and which have short
// kernels for 8 and 16 items. Float16 and double use `sum_terms` instead.
template <class Element>
constexpr bool kSingles = std::is_same_v<Element, float> || std::is_same_v<Element, int8_t>;

}  // namespace

// -- One function for each distance, element and way to add -----------------------------------------------------------

struct QueryVector::Kernels {
  // Calls `distance` with the start of each row; rows lie `dimension` elements apart without gaps.
  // As a template parameter, `distance` can be inlined into the loop.
  template <class Element, class Distance>
  static void each(const void* vectors, size_t dimension, size_t count, float* distances, Distance distance) {
    auto* rows = static_cast<const Element*>(vectors);
    for (size_t row = 0; row < count; ++row) distances[row] = distance(rows + row * dimension);
  }

  template <class Element>
  static void l2(const void* query, size_t dimension, float, const void* vectors, size_t count, float* distances) {
    // The query was converted by `prepare`, but the rows keep their stored type: for Int8, this
    // compares floats with int8_t.
    auto* x = static_cast<const Number<Element>*>(query);
    each<Element>(vectors, dimension, count, distances,
                  [&](const Element* y) { return static_cast<float>(sum_terms<SquaredDifference>(x, y, dimension)); });
  }

  // Ignores the dimension passed at run time and uses the constant, so `choose` may return this
  // only for a query of exactly that size.
  template <class Element, size_t kDimension>
  static void short_l2(const void* query, size_t, float, const void* vectors, size_t count, float* distances) {
    auto* x = static_cast<const float*>(query);
    each<Element>(vectors, kDimension, count, distances,
                  [&](const Element* y) { return sum_registers<SquaredDifference>(x, y, kDimension); });
  }

  template <class Element>
  static void dot(const void* query, size_t dimension, float, const void* vectors, size_t count, float* distances) {
    auto* x = static_cast<const Number<Element>*>(query);
    each<Element>(vectors, dimension, count, distances, [&](const Element* y) {
      if constexpr (kSingles<Element>)
        return 1 - dot_product(x, y, dimension);
      else
        return 1 - static_cast<float>(sum_terms<Product>(x, y, dimension));
    });
  }

  template <class Element>
  static void fast_l2(const void* query, size_t dimension, float, const void* vectors, size_t count, float* distances) {
    auto* x = static_cast<const float*>(query);
    each<Element>(vectors, dimension, count, distances,
                  [&](const Element* y) { return sum_fast<SquaredDifference>(x, y, dimension); });
  }

  template <class Element>
  static void fast_dot(const void* query, size_t dimension, float, const void* vectors, size_t count,
                       float* distances) {
    auto* x = static_cast<const float*>(query);
    each<Element>(vectors, dimension, count, distances,
                  [&](const Element* y) { return 1 - sum_fast<Product>(x, y, dimension); });
  }

  template <class Element>
  static void cosine(const void* query, size_t dimension, float norm, const void* vectors, size_t count,
                     float* distances) {
    auto* x = static_cast<const Number<Element>*>(query);
    each<Element>(vectors, dimension, count, distances, [&](const Element* y) {
      if constexpr (kSingles<Element>) return cosine_distance(x, norm, y, dimension);
      auto product = static_cast<float>(sum_terms<Product>(x, y, dimension));
      // The rows come without norms, so each one's squared length is summed here as well. For
      // doubles, both sums are rounded to float before the root and the division.
      return 1 - product / (norm * std::sqrt(static_cast<float>(sum_terms<Product>(y, y, dimension))));
    });
  }

  // Only the row's length uses the short order of additions; the query's norm comes from
  // `prepare`, which sums with `sum_terms`.
  template <class Element, size_t kDimension>
  static void short_cosine(const void* query, size_t, float norm, const void* vectors, size_t count, float* distances) {
    auto* x = static_cast<const float*>(query);
    each<Element>(vectors, kDimension, count, distances, [&](const Element* y) {
      return 1 - sum_registers<Product>(x, y, kDimension) / norm / std::sqrt(sum_registers<Product>(y, y, kDimension));
    });
  }

  static void hamming(const void* query, size_t size, float, const void* vectors, size_t count, float* distances) {
    // For Hamming the dimension is a number of bytes, not of bits.
    auto* x = static_cast<const uint8_t*>(query);
    each<uint8_t>(vectors, size, count, distances, [&](const uint8_t* y) { return hamming_distance(x, y, size); });
  }

  template <class Element>
  static Compare choose(DistanceType type, size_t dimension, SummationOrder sums) {
    // The short kernels are checked first and apply only to `Rows`: a Float32 query of 8 items
    // with L2 gets `short_l2`, but with `Pairs` it gets `l2`. Dot has no short kernel.
    if constexpr (kSingles<Element>) {
      bool short_8 = sums == SummationOrder::Rows && dimension == 8,
           short_16 = sums == SummationOrder::Rows && dimension == 16;
      if (type == DistanceType::L2 && short_8) return short_l2<Element, 8>;
      if (type == DistanceType::L2 && short_16) return short_l2<Element, 16>;
      if (type == DistanceType::Cosine && short_8) return short_cosine<Element, 8>;
      if (type == DistanceType::Cosine && short_16) return short_cosine<Element, 16>;
    }
    // `Fast` has its own kernels just for L2 and dot on elements computed as floats. Cosine and
    // doubles fall through to the ordinary ones below.
    if constexpr (std::is_same_v<Number<Element>, float>) {
      if (sums == SummationOrder::Fast && type == DistanceType::L2) return fast_l2<Element>;
      if (sums == SummationOrder::Fast && type == DistanceType::Dot) return fast_dot<Element>;
    }
    if (type == DistanceType::L2) return l2<Element>;
    return type == DistanceType::Cosine ? cosine<Element> : dot<Element>;
  }

  // Converts and stores the vector's items. Only the cosine distance needs the norm.
  template <class Element, bool kWithNorm>
  static void prepare(QueryVector& query, Buffer values) {
    using Number = Number<Element>;
    auto* elements = reinterpret_cast<const Element*>(values.data());
    size_t dimension = query.dimension_;
    // Norms of Float16 vectors are summed in more lanes than others.
    if constexpr (kWithNorm && std::is_same_v<Element, Float16>)
      query.norm_ = std::sqrt(sum_terms<Product>(elements, elements, dimension));
    // Items already in the computed type are used in place, so the buffer is taken over without a
    // copy. Float16 and Int8 items are converted into a new buffer.
    if constexpr (std::is_same_v<Element, Number>)
      query.values_ = std::move(values);
    else
      query.values_ = Buffer::adopt(std::vector<Number>(elements, elements + dimension));
    // Reads from `query.values_`, since `values` may have been moved from by now. The norm of
    // doubles is rounded to float only after the root.
    if constexpr (kWithNorm && !std::is_same_v<Element, Float16>) {
      auto* wide = reinterpret_cast<const Number*>(query.values_.data());
      query.norm_ = static_cast<float>(std::sqrt(sum_terms<Product>(wide, wide, dimension)));
    }
  }

  template <class Element>
  static void set_up(QueryVector& query, DistanceType type, SummationOrder sums) {
    query.prepare_ = type == DistanceType::Cosine ? prepare<Element, true> : prepare<Element, false>;
    query.compare_ = choose<Element>(type, query.dimension_, sums);
  }
};

Result<QueryVector> QueryVector::make(DistanceType type, const Array& values, SummationOrder sums) {
  QueryVector query;
  query.dimension_ = values.length;
  // A type without a byte width counts as 0 here; it is rejected by the checks below.
  query.vector_bytes_ = values.length * byte_width(*values.type).value_or(0);
  if (values.length == 0) return fail(kInvalidArgument, "a query vector must have items");
  TypeId element = values.type->id;
  // Metric and element type must agree: UInt8 is accepted only for Hamming, and Hamming accepts
  // nothing else.
  bool bytes = type == DistanceType::Hamming;
  if (bytes && element == TypeId::UInt8) {
    query.prepare_ = [](QueryVector& query, Buffer values) { query.values_ = std::move(values); };
    query.compare_ = Kernels::hamming;
  } else if (!bytes && element == TypeId::Float16) {
    Kernels::set_up<Float16>(query, type, sums);
  } else if (!bytes && element == TypeId::Float32) {
    Kernels::set_up<float>(query, type, sums);
  } else if (!bytes && element == TypeId::Float64) {
    Kernels::set_up<double>(query, type, sums);
  } else if (!bytes && element == TypeId::Int8) {
    Kernels::set_up<int8_t>(query, type, sums);
  } else if (type == DistanceType::L2) {
    // Both the error code and the text depend on the metric: L2 fails with kCompute, the others
    // with kInvalidArgument, and for cosine the text has no colon.
    return fail(kCompute, "Unsupported data type: " + values.type->display());
  } else {
    const char* colon = type == DistanceType::Cosine ? "" : ":";
    return fail(kInvalidArgument, std::string("Unsupported data type") + colon + " " + values.type->display());
  }
  // Comes last because `prepare` reads `dimension_`, and because `prepare_` is set only for
  // supported combinations.
  query.prepare_(query, values.values);
  return query;
}

QueryVector QueryVector::for_vector(const void* vector) const {
  // Not a copy of *this: copying would change the reference count of its buffer, on which many threads would contend.
  QueryVector query;
  query.dimension_ = dimension_;
  query.vector_bytes_ = vector_bytes_;
  query.compare_ = compare_;
  query.prepare_ = prepare_;
  // The buffer is given no owner, so it merely points at the caller's items. For cosine this also
  // computes the new vector's norm, so the norm of *this is not carried over.
  prepare_(query, Buffer(nullptr, vector, vector_bytes_));
  return query;
}

std::string_view to_text(DistanceType type) {
  // Indexed by the enum's value, so the texts must stay in the order of the enumerators: Dot is 2
  // and gives "dot".
  static constexpr std::string_view kTexts[] = {"l2", "cosine", "dot", "hamming"};
  return kTexts[static_cast<size_t>(type)];
}

Result<DistanceType> parse_distance_type(std::string_view text) {
  std::string lower = to_lower(text);
  if (lower == "euclidean") return DistanceType::L2;
  // Compares with `to_text`, so each text that function returns is parsed back to the same type.
  // The error quotes the text as it was given, not in lower case.
  for (auto type : {DistanceType::L2, DistanceType::Cosine, DistanceType::Dot, DistanceType::Hamming})
    if (lower == to_text(type)) return type;
  return fail(kInvalidArgument, "Metric type '" + std::string(text) + "' is not supported");
}

}  // namespace tamber
