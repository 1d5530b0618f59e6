#include "tamber-index/vector/flat.h"

#include <fmt/format.h>
#include <immintrin.h>

namespace tamber {
namespace {

// How many vectors are on their way from memory while one is compared.
constexpr size_t kAhead = 4;

void fetch(const uint8_t* bytes, size_t size) {
  for (size_t at = 0; at < size; at += 64) _mm_prefetch(reinterpret_cast<const char*>(bytes + at), _MM_HINT_T0);
}

void compare(const QueryVector& query, const Codes& codes, std::span<const uint32_t> which, float* distances) {
  size_t size = query.vector_bytes();
  auto vector = [&](size_t i) { return codes.bytes.data() + which[i] * size; };
  for (size_t i = 0; i < std::min(kAhead, which.size()); ++i) fetch(vector(i), size);
  for (size_t i = 0; i < which.size(); ++i) {
    if (i + kAhead < which.size()) fetch(vector(i + kAhead), size);
    query.distances(vector(i), 1, distances + i);
  }
}

class FlatScorer final : public Scorer {
 public:
  explicit FlatScorer(QueryVector query) : query_(std::move(query)) {}

  void range(const Codes& codes, size_t first, size_t count, float* distances) const override {
    query_.distances(codes.bytes.data() + first * query_.vector_bytes(), count, distances);
  }
  void some(const Codes& codes, std::span<const uint32_t> which, float* distances) const override {
    compare(query_, codes, which, distances);
  }

 private:
  QueryVector query_;
};

class FlatQuantizer final : public Quantizer {
 public:
  FlatQuantizer(DistanceType type, TypePtr item, QueryVector any)
      : type_(type), item_(std::move(item)), any_(std::move(any)) {}

  Result<ScorerPtr> scorer(const Array& vector) const override {
    if (*vector.type != *item_ || vector.length != any_.dimension())
      return fail(kInvalidArgument, fmt::format("a query of {} {} for vectors of {} {}", vector.length,
                                                vector.type->display(), any_.dimension(), item_->display()));
    return std::make_unique<FlatScorer>(TRY(QueryVector::make(type_, vector)));
  }

  void between(const Codes& codes, uint32_t one, std::span<const uint32_t> others, float* distances) const override {
    compare(any_.of_same_kind(codes.bytes.data() + one * any_.vector_bytes()), codes, others, distances);
  }

 private:
  DistanceType type_;
  TypePtr item_;
  QueryVector any_;  // knows how to compare
};

}  // namespace

Result<QuantizerPtr> flat_quantizer(DistanceType type, const TypePtr& item, size_t dimension) {
  auto any = TRY(QueryVector::make(type, *make_nulls(item, dimension)));
  return std::make_shared<FlatQuantizer>(type, item, std::move(any));
}

}  // namespace tamber
